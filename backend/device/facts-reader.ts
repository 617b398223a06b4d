import { FAMILIES, type FactFamily } from '@zoltpos/cloud-sync/shop/machine-facts'
import si from 'systeminformation'

// A process of its own that reads one family of facts and ends, at the latest with the till.
process.once('disconnect', () => process.exit())

const read = (name: (typeof FAMILIES)[FactFamily][number]) => Promise.resolve(si[name]()).catch(() => null)

const names = FAMILIES[process.argv[2] as FactFamily]
const facts = await Promise.all(names.map(async (name) => [name, await read(name)]))
process.send?.(Object.fromEntries(facts), () => process.disconnect())
