/*
 * Kills a till at every step of a sale, refund, correction and void, starts it again with the same
 * request, and compares its books with those of a run that was left alone. Shops are copies of
 * database files prepared once in a temporary folder, so no run sees another's changes. For each
 * act, an uninterrupted run in this process first counts the steps and gives the expected books.
 * Then a child process dies at each of those steps, and a second start in this process has to
 * finish the work.
 */
import { execFile } from 'node:child_process'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bundle } from '@zoltpos/local-db/file/fixtures'
import { storeSale } from '@zoltpos/receipt/testing'
import Database from 'better-sqlite3-multiple-ciphers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Act, startAndAct } from './mortal-till'
import { openCounter } from './testing'

const folder = mkdtempSync(join(tmpdir(), 'zolt-killed-'))
let script: string

beforeAll(() => {
  // The child runs under plain Node, so the TypeScript has to be bundled into a script first.
  script = bundle('backend/receipts/mortal-till.ts')

  const open = openCounter()
  open.till.settings.set('rt.enabled', '1')
  open.order('o1')
  open.saveAs(join(folder, 'open.db'))

  const sold = openCounter()
  storeSale(sold.till.db, {
    at: sold.till.clock.now(),
    order: { id: 'o1', status: 'closed', inventory_applied: 1, inventory_applied_lines: '{"pizza":2}' },
    lines: [{ id: 'sold-1', product_id: 'pizza', product_name: 'Pizza', qty: 2, unit_price: 10 }],
    receipt: { id: 'r1', total: 20, amount_cash: 20, cloud_status: 'uploaded' },
    payments: [{ media: 'cash', amount: 20 }],
  })
  sold.saveAs(join(folder, 'sold.db'))
  // Set after sold.db was saved, so the two files hold the same sale and differ in this setting
  // alone: void starts without it, refund and correction with it.
  sold.till.settings.set('rt.enabled', '1')
  sold.saveAs(join(folder, 'signed.db'))
})
afterAll(() => rmSync(folder, { recursive: true }))

const SHOPS: Record<Act, string> = {
  sale: 'open.db',
  refund: 'signed.db',
  correction: 'signed.db',
  void: 'sold.db',
}

function newShop(act: Act, name: string) {
  const files = {
    database: join(folder, `${act}-${name}.db`),
    signed: join(folder, `${act}-${name}.signed`),
  }
  copyFileSync(join(folder, SHOPS[act]), files.database)
  // The file has to exist even if no device signs, because look reads it in any case.
  writeFileSync(files.signed, '')
  return files
}

type Files = ReturnType<typeof newShop>

/** Acts in a process of its own that dies at the step; answers the signal that ended it. */
const actAndDie = (act: Act, { database, signed }: Files, diesAt: number) =>
  new Promise((done) => {
    const args = [script, 'act-and-die', act, database, signed, String(diesAt)]
    // Resolves in every case: with the signal's name if one ended the child, else with what it
    // wrote to stderr, else with 'alive'. A child that outlives its step therefore fails the
    // comparison with SIGKILL.
    execFile(process.execPath, args, (error, _stdout, stderr) => done(error?.signal ?? (stderr || 'alive')))
  })

/**
 * What must match the uninterrupted run. Write failures are left out of `told`, since a till
 * killed around a signature may add one; look counts them apart. Without rows group_concat gives
 * null, hence `receipts: null` after a void.
 */
const IN_BOOKS = {
  receipts: 'SELECT group_concat(CAST(total AS INTEGER)) FROM receipts WHERE voided = 0',
  payments: "SELECT group_concat(media || ' ' || CAST(amount AS INTEGER)) FROM receipt_payments",
  documents: 'SELECT COUNT(*) FROM fiscal_documents',
  links: 'SELECT COUNT(*) FROM integrity_receipts',
  holds: 'SELECT COUNT(*) FROM giftcard_hold_outbox',
  paid: 'SELECT paid_amount FROM orders',
  stock: "SELECT qty FROM inventory WHERE product_id = 'pizza'",
  corrections: 'SELECT COUNT(*) FROM receipt_payment_corrections',
  told: "SELECT group_concat(action) FROM activity_log WHERE action <> 'receipt.write_failed'",
}

/**
 * Each signature adds one line ending in a newline, so the pieces after splitting are one more
 * than the signatures: an empty file gives 1 - 1 = 0.
 */
function look({ database, signed }: Files) {
  const db = new Database(database, { readonly: true })
  const value = (sql: string) => db.prepare(sql).pluck().get()
  const books = Object.fromEntries(Object.entries(IN_BOOKS).map(([name, sql]) => [name, value(sql)]))
  const reported = value("SELECT COUNT(*) FROM activity_log WHERE action = 'receipt.write_failed'")
  db.close()
  return { books, signed: readFileSync(signed, 'utf8').split('\n').length - 1, reported }
}

// Pizza stock starts at 50: selling one leaves 49, refunding one gives 51, and voiding the sale of
// two gives 52.
test.each<[Act, object, object]>([
  [
    'sale',
    { receipt_number: 1, fiscal_status: 'success', rt: { serial: 'ABC' } },
    { receipts: '10', payments: 'gift_card 10', documents: 1, links: 1, holds: 1, paid: 10, stock: 49 },
  ],
  ['refund', { ok: true, total: -10 }, { receipts: '20,-10', payments: 'cash 20,cash -10', stock: 51 }],
  ['correction', {}, { receipts: '20', payments: 'card 20', corrections: 1 }],
  ['void', {}, { receipts: null, stock: 52, told: 'receipt.void' }],
])(
  'wherever a till dies during a %s, it is there once after its next start',
  async (act, answer, expected) => {
    const alive = newShop(act, 'alive')
    let steps = 0
    await startAndAct(act, alive.database, alive.signed, () => void steps++)
    const whole = look(alive)
    expect(whole.books).toMatchObject(expected)

    const unsure: number[] = []
    const die = async (diesAt: number) => {
      const shop = newShop(act, `dies-${diesAt}`)
      expect(await actAndDie(act, shop, diesAt)).toBe('SIGKILL')
      // The screen asks again with the same words.
      expect(await startAndAct(act, shop.database, shop.signed)).toMatchObject(answer)
      const { books, signed, reported } = look(shop)
      // The step stands on both sides so that a failed comparison shows where the till died.
      expect({ diesAt, ...books }).toEqual({ diesAt, ...whole.books })
      if (reported) unsure.push(diesAt)
      else expect({ diesAt, signed }).toEqual({ diesAt, signed: whole.signed })
    }
    // Steps count from 1, because the child raises its counter before comparing it.
    const waiting = Array.from({ length: steps }, (_, at) => at + 1)
    // Takes four steps off the list at a time, which limits how many child processes run at once.
    while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))

    // Only while a device was at work can nobody know what it did: then the activity log tells the back office.
    expect(unsure.length > 0).toBe(whole.signed > 0)
    // Without this bound a till that reported doubt at every step of a signed act would pass the
    // check above.
    expect(unsure.length).toBeLessThan(5)
  },
)
