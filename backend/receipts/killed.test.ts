import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Tx } from '@zoltpos/local-db/store'
import Database from 'better-sqlite3-multiple-ciphers'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startAndSell } from './mortal-till'
import { openCounter } from './testing'

const folder = mkdtempSync(join(tmpdir(), 'zolt-killed-'))
// Inside the project, so that the script finds the native modules.
const script = join(import.meta.dirname, '../../node_modules/.cache/zoltpos/mortal-till.mjs')

beforeAll(async () => {
  mkdirSync(join(script, '..'), { recursive: true })
  await build({
    entryPoints: [join(import.meta.dirname, 'mortal-till.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3-multiple-ciphers', 'bcrypt', 'pdfkit', 'pngjs', 'qrcode'],
    logLevel: 'error',
  })
  const { order, till } = openCounter()
  till.settings.set('rt.enabled', '1')
  order('o1')
  // Outside of any transaction, as SQLite wants it.
  ;(till.db as unknown as Tx).prepare('VACUUM INTO ?').run(join(folder, 'shop.db'))
})
afterAll(() => rmSync(folder, { recursive: true }))

function newShop(name: string) {
  const files = { database: join(folder, `${name}.db`), printed: join(folder, `${name}.printed`) }
  copyFileSync(join(folder, 'shop.db'), files.database)
  writeFileSync(files.printed, '')
  return files
}

type Files = ReturnType<typeof newShop>

/** Sells in a process of its own that dies at the step; answers the signal that ended it. */
const sellAndDie = ({ database, printed }: Files, diesAt: number) =>
  new Promise((done) => {
    const args = [script, 'sell-and-die', database, printed, String(diesAt)]
    execFile(process.execPath, args, (error, _stdout, stderr) => done(error?.signal ?? (stderr || 'alive')))
  })

function look({ database, printed }: Files) {
  const db = new Database(database, { readonly: true })
  const value = (sql: string) => db.prepare(sql).pluck().get()
  const sale = {
    receipts: value('SELECT group_concat(receipt_number) FROM receipts'),
    payments: value('SELECT COUNT(*) FROM receipt_payments'),
    documents: value('SELECT COUNT(*) FROM fiscal_documents'),
    links: value('SELECT COUNT(*) FROM integrity_receipts'),
    holds: value('SELECT COUNT(*) FROM giftcard_hold_outbox'),
    paid: value('SELECT paid_amount FROM orders'),
    stock: value("SELECT qty FROM inventory WHERE product_id = 'pizza'"),
    unfinished: value('SELECT COUNT(*) FROM signed_sales'),
  }
  const reported = value("SELECT COUNT(*) FROM activity_log WHERE action = 'receipt.write_failed'")
  db.close()
  return { sale, printed: readFileSync(printed, 'utf8').split('\n').length - 1, reported }
}

test('wherever a till dies during a sale, the sale is there once after its next start', async () => {
  const alive = newShop('alive')
  let steps = 0
  await startAndSell(alive.database, alive.printed, () => void steps++)
  const whole = {
    receipts: '1',
    payments: 1,
    documents: 1,
    links: 1,
    holds: 1,
    paid: 10,
    stock: 49,
    unfinished: 0,
  }
  expect(look(alive)).toEqual({ sale: whole, printed: 1, reported: 0 })

  const unsure: number[] = []
  const die = async (diesAt: number) => {
    const shop = newShop(`dies-${diesAt}`)
    expect(await sellAndDie(shop, diesAt)).toBe('SIGKILL')
    // The screen asks again with the same words.
    const answer = await startAndSell(shop.database, shop.printed)
    expect(answer).toMatchObject({ receipt_number: 1, fiscal_status: 'success', rt: { serial: 'ABC' } })
    const { sale, printed, reported } = look(shop)
    expect({ diesAt, ...sale }).toEqual({ diesAt, ...whole })
    if (reported) unsure.push(diesAt)
    else expect({ diesAt, printed }).toEqual({ diesAt, printed: 1 })
  }
  const waiting = Array.from({ length: steps }, (_, at) => at + 1)
  while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))

  // Only while the printer was at work can nobody know what it did: then the activity log tells the back office.
  expect(unsure.length).toBeGreaterThan(0)
  expect(unsure.length).toBeLessThan(5)
}, 60_000)
