import { parentPort, workerData } from 'node:worker_threads'
import { FAMILIES, type FactFamily } from '@zoltpos/cloud-sync/shop/machine-facts'
import si from 'systeminformation'

// One thread that reads one family of facts and ends: some of them wait for programs of the system, and the till
// would wait with them.
const read = (name: (typeof FAMILIES)[FactFamily][number]) => Promise.resolve(si[name]()).catch(() => null)

const names = FAMILIES[workerData as FactFamily]
const facts = await Promise.all(names.map(async (name) => [name, await read(name)]))
parentPort?.postMessage(Object.fromEntries(facts))
