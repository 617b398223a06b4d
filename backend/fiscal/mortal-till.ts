import { belgianModule } from '@zoltpos/fdm/module'
import { createStore } from '@zoltpos/local-db/store'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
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
  const receipts = receiptChannels(till)
  /** The guests of a table pay their soup, which the kitchen has not been told of. */
  const pay = (order_id: string) =>
    receipts['db:receipts:create']({
      order_id,
      total: 10,
      staff_id: 'ada',
      payments: [{ media: 'cash', amount: 10 }],
    })
  return {
    till,
    pay,
    /** What somebody does at the till, always in the same words. */
    act: {
      sale: () => pay('o1'),
      movement: () => receipts['db:cash:add']({ type: 'in', amount: 50, staffId: 'ada' }),
      clock: () => clockIn(till, 'ada'),
      correction: () =>
        receipts['db:receipts:correct-payment']({
          receiptId: till.db.prepare<{ id: string }>("SELECT id FROM receipts WHERE order_id = 'o1'").get()!
            .id,
          payments: [{ media: 'card', amount: 10 }],
          staffId: 'ada',
        }),
    },
    close: () => database.close(),
  }
}

export type Act = keyof ReturnType<typeof startBelgianTill>['act']

// As a process of its own it dies at the given step, as if the power had gone.
const [, , command, act = '', file = '', diesAt = ''] = process.argv
if (command === 'act-and-die') {
  let steps = 0
  const till = startBelgianTill(file, () => {
    steps++
    if (steps === Number(diesAt)) process.kill(process.pid, 'SIGKILL')
  })
  await till.act[act as Act]()
}
