import { appendFileSync } from 'node:fs'
import { createStore, type Store, type Tx } from '@zoltpos/local-db/store'
import { finishWhatWasCutShort } from '@zoltpos/sale-flow/cut-short'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { receiptChannels } from './channels'

type Counter = ReturnType<typeof receiptChannels>

/** What somebody does at the till, always in the same words. */
const ACTS = {
  sale: (counter: Counter) =>
    counter['db:receipts:create']({
      order_id: 'o1',
      total: 10,
      payment_id: 'dialog-1',
      payments: [{ media: 'gift_card', amount: 10, hold_id: 'hold-0001', code: 'GC1' }],
    }),
  refund: (counter: Counter) =>
    counter['db:receipts:refund']({
      number: 1,
      year: 2027,
      method: 'cash',
      items: [{ order_item_id: 'sold-1', qty: 1 }],
    }),
  correction: (counter: Counter) =>
    counter['db:receipts:correct-payment']({ receiptId: 'r1', payments: [{ media: 'card', amount: 20 }] }),
  void: async (counter: Counter) => counter['db:receipts:void']('r1', 'wrong table', null),
}

export type Act = keyof typeof ACTS

/**
 * Starts a till on a database file and does one thing. `step` is called before each write, and before and after a fiscal
 * device signs.
 */
export async function startAndAct(act: Act, file: string, signed: string, step = () => {}) {
  const database = new Database(file)
  const sign = async <T>(answer: T) => {
    step()
    // The device's own memory: what it signed stays signed.
    appendFileSync(signed, 'document\n')
    step()
    return answer
  }
  const { belgian, italian } = noFiscalDevices
  const till = testTill(counted(createStore(database), step), {
    fiscal: {
      belgian: { ...belgian, signPaymentCorrection: () => sign({ footer: [], qr: null }) },
      italian: {
        ...italian,
        signSale: () => sign({ fiscalReceiptNumber: 1, zRepNumber: 1, serial: 'ABC' }),
        refund: () => sign({ ok: true }),
      },
    },
  })
  finishWhatWasCutShort(till)
  const answer = await ACTS[act](receiptChannels(till))
  // Its answer may get lost on the way to the screen; a refund that stands is looked up before the next one.
  if (act === 'sale') step()
  database.close()
  return answer
}

function counted(store: Store, step: () => void): Store {
  const countedTx = (tx: Tx): Tx => ({
    ...tx,
    prepare: <R>(sql: string) => {
      const command = tx.prepare<R>(sql)
      if (/^\s*CREATE/.test(sql)) return command
      return {
        ...command,
        run(...values) {
          step()
          return command.run(...values)
        },
      }
    },
  })
  return { ...store, write: (work) => store.write((tx) => work(countedTx(tx))) }
}

// As a process of its own it dies at the given step, as if the power had gone.
const [, , command, act = '', file = '', signed = '', diesAt = ''] = process.argv
if (command === 'act-and-die') {
  let steps = 0
  await startAndAct(act as Act, file, signed, () => {
    steps++
    if (steps === Number(diesAt)) process.kill(process.pid, 'SIGKILL')
  })
}
