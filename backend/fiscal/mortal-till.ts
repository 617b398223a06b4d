import { belgianModule } from '@zoltpos/fdm/module'
import { createStore } from '@zoltpos/local-db/store'
import { finishWhatWasSigned } from '@zoltpos/sale-flow/cut-short'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { receiptChannels } from '../receipts/channels'

/** Starts a Belgian till on a database file. `step` is called before each transaction. */
export function startBelgianTill(file: string, step = () => {}) {
  const database = new Database(file)
  const store = createStore(database)
  const till = testTill({
    ...store,
    write(work) {
      step()
      return store.write(work)
    },
  })
  const app = { version: '1.0.0', packaged: true, clockProblem: () => null }
  till.fiscal = { ...noFiscalDevices, belgian: belgianModule({ ...till, app }) }
  finishWhatWasSigned(till)
  const { 'db:receipts:create': create } = receiptChannels(till)
  return {
    till,
    /** The guests of a table pay their soup, which the kitchen has not been told of. */
    pay: (order_id: string) =>
      create({ order_id, total: 10, staff_id: 'ada', payments: [{ media: 'cash', amount: 10 }] }),
    close: () => database.close(),
  }
}

// As a process of its own it dies at the given step, as if the power had gone.
const [, , command, file = '', diesAt = ''] = process.argv
if (command === 'pay-and-die') {
  let steps = 0
  await startBelgianTill(file, () => {
    steps++
    if (steps === Number(diesAt)) process.kill(process.pid, 'SIGKILL')
  }).pay('o1')
}
