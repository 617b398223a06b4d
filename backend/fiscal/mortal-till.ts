import { belgianModule } from '@zoltpos/fdm/module'
import { italianPrinter } from '@zoltpos/fiscal-printers/door'
import { createStore } from '@zoltpos/local-db/store'
import { transferTable } from '@zoltpos/pos-services/tables/move'
import { clockIn } from '@zoltpos/pos-services/timeclock/clock'
import { finishWhatWasCutShort } from '@zoltpos/sale-flow/cut-short'
import { giveBackSurplus } from '@zoltpos/sale-flow/give-back'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { receiptChannels } from '../receipts/channels'

const DEVICES = {
  belgian: (till: TestTill) => ({
    belgian: belgianModule({
      ...till,
      app: { version: '1.0.0', packaged: true, clockProblem: () => null },
    }),
  }),
  italian: (till: TestTill) => ({ italian: italianPrinter(till) }),
}
export type Device = keyof typeof DEVICES

/** Starts a till on a database file. `step` is called before each transaction. */
export function startMortalTill(device: Device, file: string, step = () => {}) {
  const database = new Database(file)
  const store = createStore(database)
  const till = testTill({
    ...store,
    write(work) {
      step()
      return store.write(work)
    },
  })
  till.fiscal = { ...noFiscalDevices, ...DEVICES[device](till) }
  finishWhatWasCutShort(till)
  const receipts = receiptChannels(till)
  /** The guests of a table pay their soup, which the kitchen has not been told of. */
  const pay = (order_id: string) =>
    receipts['db:receipts:create']({
      order_id,
      payment_id: order_id,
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
      move: () => transferTable(till, 't4', 't5', 'ada'),
      clock: () => clockIn(till, 'ada'),
      'give-back': () => giveBackSurplus(till, 'o4', { staff_id: 'ada' }),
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

export type Act = keyof ReturnType<typeof startMortalTill>['act']

// As a process of its own it dies at the given step, as if the power had gone.
const [, , command, device = '', act = '', file = '', diesAt = ''] = process.argv
if (command === 'act-and-die') {
  let steps = 0
  const till = startMortalTill(device as Device, file, () => {
    steps++
    if (steps === Number(diesAt)) process.kill(process.pid, 'SIGKILL')
  })
  await till.act[act as Act]()
}
