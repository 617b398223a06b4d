import { appendFileSync } from 'node:fs'
import { createStore, type Store, type Tx } from '@zoltpos/local-db/store'
import { finishSignedSales } from '@zoltpos/sale-flow/create-receipt'
import { noFiscalDevices } from '@zoltpos/till/fiscal'
import { testTill } from '@zoltpos/till/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { receiptChannels } from './channels'

/**
 * Starts a till on a database file and sells its order. `step` is called before each write, and before and after the
 * printer prints.
 */
export async function startAndSell(file: string, printed: string, step = () => {}) {
  const database = new Database(file)
  const printer = {
    ...noFiscalDevices.italian,
    async signSale() {
      step()
      // The printer's own memory: what it printed stays printed.
      appendFileSync(printed, 'document\n')
      step()
      return { fiscalReceiptNumber: 1, zRepNumber: 1, serial: 'ABC' }
    },
  }
  const till = testTill(counted(createStore(database), step), {
    fiscal: { ...noFiscalDevices, italian: printer },
  })
  finishSignedSales(till)
  const answer = await receiptChannels(till)['db:receipts:create']({
    order_id: 'o1',
    total: 10,
    payments: [{ media: 'gift_card', amount: 10, hold_id: 'hold-0001', code: 'GC1' }],
  })
  step()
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
const [, , command, file = '', printed = '', diesAt = ''] = process.argv
if (command === 'sell-and-die') {
  let steps = 0
  await startAndSell(file, printed, () => {
    steps++
    if (steps === Number(diesAt)) process.kill(process.pid, 'SIGKILL')
  })
}
