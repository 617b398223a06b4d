import { type ChildProcess, execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errandsOf } from '@zoltpos/local-db/errands'
import type { Tx } from '@zoltpos/local-db/store'
import Database from 'better-sqlite3-multiple-ciphers'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type DemoFdm, startFdm } from '../../tools/fdm/module'
import { openCounter } from '../receipts/testing'
import { type Act, startBelgianTill } from './mortal-till'
import { belgianSide, CASHIER, connectToFdm } from './testing'

const folder = mkdtempSync(join(tmpdir(), 'zolt-killed-'))
// Inside the project, so that the script finds the native modules.
const script = join(import.meta.dirname, '../../node_modules/.cache/zoltpos/mortal-belgian-till.mjs')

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
})
afterAll(() => rmSync(folder, { recursive: true }))

const base = join(folder, 'base.db')

beforeAll(() => {
  const { till, run, order } = openCounter()
  run("UPDATE merchant_tax_profile SET country = 'BE'")
  run('UPDATE staff SET insz = ? WHERE id = ?', CASHIER.insz, CASHIER.id)
  order('o1', [{}], { table_id: 't4' })
  order('o2', [{ product_id: 'beer', unit_price: 10, vat_rate: 21 }])
  order('o3', [{ product_id: 'bag', unit_price: 10, vat_rate: 21 }])
  // Outside of any transaction, as SQLite wants it.
  ;(till.db as unknown as Tx).prepare('VACUUM INTO ?').run(base)
})

async function newShop(name: string, onSigned?: () => void) {
  const file = join(folder, `${name}.db`)
  copyFileSync(base, file)
  const fdm = await startFdm({ onSigned })
  const { till, close } = startBelgianTill(file)
  connectToFdm(belgianSide(till).channels, fdm)
  close()
  return { file, fdm }
}

/** Acts in a process of its own that dies before the given transaction. */
function actAndDie(act: Act, file: string, diesAt: number) {
  const child = execFile(process.execPath, [script, 'act-and-die', act, file, String(diesAt)])
  return { child, signal: new Promise((done) => child.on('exit', (_, signal) => done(signal))) }
}

interface Books {
  journal: string | null
  receipts: string | null
  unpaid: number
}

/** What the module has signed, what the till has noted of it, and what there are receipts for. */
function look(file: string, fdm: DemoFdm) {
  const db = new Database(file, { readonly: true })
  const books = db
    .prepare<[], Books>(
      `SELECT
         (SELECT group_concat(pos_ticket_no || ' ' || operation) FROM (SELECT * FROM fdm_events ORDER BY total_counter))
           AS journal,
         (SELECT SUM(total) FROM receipts) AS receipts,
         (SELECT COUNT(*) FROM fdm_events e WHERE operation = 'SALE' AND receipt_id IS NULL AND ref_event_id IS NULL
            AND NOT EXISTS (SELECT 1 FROM fdm_events r WHERE r.ref_event_id = e.id)) AS unpaid`,
    )
    .get()
  db.close()
  const sales = fdm.log.filter(({ operation }) => operation === 'SALE')
  return {
    books,
    module: {
      journal: fdm.log.map(({ operation }, at) => `${at + 1} ${operation}`).join(),
      receipts: sales.reduce((sum, { input }) => sum + (input.transaction?.transactionTotal ?? 0), 0),
      unpaid: 0,
    },
  }
}

async function comeBack(file: string, fdm: DemoFdm, next: 'o1' | 'o2') {
  const { till, pay, close } = startBelgianTill(file)
  expect(await pay(next)).toMatchObject({ fiscal_status: 'success' })
  // The till finishes by itself what it was doing.
  await vi.waitFor(() => expect(errandsOf(till.db, 'sale')).toEqual([]))
  expect(await pay('o3')).toMatchObject({ fiscal_status: 'success' })
  close()
  const { books, module } = look(file, fdm)
  expect(books).toEqual(module)
  await fdm.close()
}

test.each(['o1', 'o2'] as const)(
  'wherever a till dies while it is paid, module, journal and receipts agree after %s is paid',
  async (next) => {
    const alive = await newShop(`${next}-alive`)
    let steps = 0
    const till = startBelgianTill(alive.file, () => void steps++)
    expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
    till.close()
    await alive.fdm.close()
    expect(steps).toBeGreaterThan(5)

    const die = async (diesAt: number) => {
      const { file, fdm } = await newShop(`${next}-${diesAt}`)
      expect(await actAndDie('sale', file, diesAt).signal).toBe('SIGKILL')
      await comeBack(file, fdm, next)
    }
    const waiting = Array.from({ length: steps }, (_, at) => at + 1)
    while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))
  },
  120_000,
)

test.each([1, 2])(
  'a till that dies while the module signs its event %i gets the answer later',
  async (event) => {
    let child: ChildProcess | undefined
    let signed = 0
    const { file, fdm } = await newShop(`signing-${event}`, () => {
      signed++
      if (signed === event) child?.kill('SIGKILL')
    })
    const paying = actAndDie('sale', file, 0)
    child = paying.child
    expect(await paying.signal).toBe('SIGKILL')
    await comeBack(file, fdm, 'o2')
  },
)

const RECORDS = {
  movement: ['MONEY_IN_OUT', 'SELECT COUNT(*) AS n FROM cash_movements'],
  correction: ['PAYMENT_CORRECTION', 'SELECT COUNT(*) AS n FROM receipt_payment_corrections'],
  clock: ['WORK_IN', 'SELECT COUNT(*) AS n FROM time_clock WHERE fdm_in_signed = 1'],
} as const

test.each(['movement', 'correction', 'clock'] as const)(
  'wherever a till dies during a %s, module and till know it once or not at all',
  async (act) => {
    const [operation, records] = RECORDS[act]
    const start = async (name: string) => {
      const shop = await newShop(`${act}-${name}`)
      const till = startBelgianTill(shop.file)
      expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
      till.close()
      return shop
    }
    const alive = await start('alive')
    let steps = 0
    const till = startBelgianTill(alive.file, () => void steps++)
    expect(await till.act[act]()).toMatchObject({ ok: true })
    till.close()
    await alive.fdm.close()

    const outcomes = new Set<number>()
    const die = async (diesAt: number, isAskedAgain: boolean) => {
      const { file, fdm } = await start(`${diesAt}-${isAskedAgain}`)
      expect(await actAndDie(act, file, diesAt).signal).toBe('SIGKILL')
      const { till, pay, act: acts, close } = startBelgianTill(file)
      expect(await pay('o2')).toMatchObject({ fiscal_status: 'success' })
      if (isAskedAgain) expect(await acts[act]()).toMatchObject({ ok: true })
      await vi.waitFor(() => expect(errandsOf(till.db, act).filter(({ record }) => !record)).toEqual([]))
      const signed = fdm.log.filter((event) => event.operation === operation).length
      const { n } = till.db.prepare<{ n: number }>(records).get()!
      expect({ diesAt, n }).toEqual({ diesAt, n: signed })
      if (isAskedAgain) expect({ diesAt, n }).toEqual({ diesAt, n: 1 })
      else outcomes.add(n)
      close()
      await fdm.close()
    }
    for (let at = 1; at <= steps; at++) await Promise.all([die(at, false), die(at, true)])
    expect([...outcomes].sort()).toEqual([0, 1])
  },
  120_000,
)
