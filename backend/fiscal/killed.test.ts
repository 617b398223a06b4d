/*
 * Kills a till before each of its transactions in turn, or while the fiscal module signs, then
 * starts it again on the same file and checks that the till's records agree with the module's log.
 * An unharmed run first counts the transactions through the `step` callback, and that count sets
 * the range of deaths. Every death gets its own module and its own copy of the base file. The
 * restarted till may have to serve another guest before anybody repeats what was cut short, so
 * most cases are played in both orders.
 */
import type { ChildProcess } from 'node:child_process'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { errandsOf } from '@zoltpos/local-db/errands'
import Database from 'better-sqlite3-multiple-ciphers'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type DemoFdm, startFdm } from '../../tools/fdm/module'
import { openCounter } from '../receipts/testing'
import { mortalProcesses } from './mortal-process'
import { startMortalTill } from './mortal-till'
import { belgianSide, CASHIER, connectToFdm } from './testing'

let mortal: ReturnType<typeof mortalProcesses>
const fileOf = (name: string) => join(mortal.folder, `${name}.db`)

beforeAll(() => {
  mortal = mortalProcesses('belgian')
  const counter = openCounter()
  const { run, order } = counter
  run("UPDATE merchant_tax_profile SET country = 'BE'")
  run('UPDATE staff SET insz = ? WHERE id = ?', CASHIER.insz, CASHIER.id)
  // This order sits at a table, which the test with moving guests needs: it goes from t4 to t5.
  order('o1', [{}], { table_id: 't4' })
  order('o2', [{ product_id: 'beer', unit_price: 10, vat_rate: 21 }])
  order('o3', [{ product_id: 'bag', unit_price: 10, vat_rate: 21 }])
  // 30 is prepaid by card, and the give-back test expects 20 of it to be returned in cash.
  order('o4', [{}], { prepaid_lines: '[{"id":"card-1","media":"card","amount":30}]' })
  counter.saveAs(fileOf('base'))
})
afterAll(() => mortal.close())

async function newShop(name: string, onSigned?: () => void) {
  const file = fileOf(name)
  copyFileSync(fileOf('base'), file)
  const fdm = await startFdm({ onSigned })
  const { till, close } = startMortalTill('belgian', file)
  connectToFdm(belgianSide(till).channels, fdm)
  // The file is closed before it is handed out, as the till that uses it next may run in another
  // process.
  close()
  return { file, fdm }
}

interface Books {
  journal: string | null
  receipts: string | null
  unpaid: number
}

/** What the module has signed, what the till has noted of it, and what there are receipts for. */
function look(file: string, fdm: DemoFdm) {
  const db = new Database(file, { readonly: true })
  // The journal joins ticket number and operation in the order of the module's counter, such as "1
  // SALE,2 SALE". An unpaid sale is one without a receipt that neither refers to another event nor
  // is referred to by one, so a sale that was reversed doesn't count.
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
  // The module's side has the same shape, so one comparison covers everything. Its numbers come
  // from the position in the log, so a gap, a repeat or a swap in the till's ticket numbers shows
  // up as a difference. Nothing may stay unpaid, hence the fixed 0.
  return {
    books,
    module: {
      journal: fdm.log.map(({ operation }, at) => `${at + 1} ${operation}`).join(),
      receipts: sales.reduce((sum, { input }) => sum + (input.transaction?.transactionTotal ?? 0), 0),
      unpaid: 0,
    },
  }
}

/**
 * With o1 the interrupted order itself is paid again; with o2 another guest comes first, and the
 * till has to finish o1 without being asked.
 */
async function comeBack(file: string, fdm: DemoFdm, next: 'o1' | 'o2') {
  const { till, pay, close } = startMortalTill('belgian', file)
  expect(await pay(next)).toMatchObject({ fiscal_status: 'success' })
  // The till finishes by itself what it was doing.
  await vi.waitFor(() => expect(errandsOf(till.db, 'sale').filter(({ record }) => !record)).toEqual([]))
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
    // Counting begins with the start of the till, as it does in the child process, so step 3 here
    // is step 3 there too.
    const till = startMortalTill('belgian', alive.file, () => void steps++)
    expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
    till.close()
    await alive.fdm.close()
    // Without this a till that reported no steps would leave the loop below empty, and the test
    // would pass untried.
    expect(steps).toBeGreaterThan(5)

    const die = async (diesAt: number) => {
      const { file, fdm } = await newShop(`${next}-${diesAt}`)
      // A child that finished its sale would exit without a signal, so this proves that the step
      // was reached.
      expect(await mortal.actAndDie('sale', file, diesAt).signal).toBe('SIGKILL')
      await comeBack(file, fdm, next)
    }
    // A death at step k leaves the k - 1 earlier transactions in the file.
    const waiting = Array.from({ length: steps }, (_, at) => at + 1)
    while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))
  },
)

test.each([1, 2])(
  'a till that dies while the module signs its event %i gets the answer later',
  async (event) => {
    // The module needs its callback before the child exists, so the variable is filled in later.
    let child: ChildProcess | undefined
    let signed = 0
    const { file, fdm } = await newShop(`signing-${event}`, () => {
      signed++
      if (signed === event) child?.kill('SIGKILL')
    })
    // Steps are counted from 1, so 0 never matches and only the callback can kill this child.
    const paying = mortal.actAndDie('sale', file, 0)
    child = paying.child
    expect(await paying.signal).toBe('SIGKILL')
    await comeBack(file, fdm, 'o2')
  },
)

/**
 * For each act, the operation that the module logs and the query that counts the till's own
 * records. A clock period counts only once it is marked as signed.
 */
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
      const till = startMortalTill('belgian', shop.file)
      // The correction looks up the receipt of o1, so that order has to be paid before the till is
      // killed.
      expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
      till.close()
      return shop
    }
    const alive = await start('alive')
    let steps = 0
    const till = startMortalTill('belgian', alive.file, () => void steps++)
    expect(await till.act[act]()).toMatchObject({ ok: true })
    till.close()
    await alive.fdm.close()

    const outcomes = new Set<number>()
    const die = async (diesAt: number, isAskedAgain: boolean) => {
      const { file, fdm } = await start(`${diesAt}-${isAskedAgain}`)
      expect(await mortal.actAndDie(act, file, diesAt).signal).toBe('SIGKILL')
      const { till, pay, act: acts, close } = startMortalTill('belgian', file)
      expect(await pay('o2')).toMatchObject({ fiscal_status: 'success' })
      if (isAskedAgain) expect(await acts[act]()).toMatchObject({ ok: true })
      await vi.waitFor(() => expect(errandsOf(till.db, act).filter(({ record }) => !record)).toEqual([]))
      const signed = fdm.log.filter((event) => event.operation === operation).length
      const { n } = till.db.prepare<{ n: number }>(records).get()!
      // `diesAt` is on both sides only so that a failure names the step at which the till died.
      expect({ diesAt, n }).toEqual({ diesAt, n: signed })
      // Asked again, the act must be there exactly once, whether the first attempt had reached the
      // module or not.
      if (isAskedAgain) expect({ diesAt, n }).toEqual({ diesAt, n: 1 })
      else outcomes.add(n)
      close()
      await fdm.close()
    }
    for (let at = 1; at <= steps; at++) await Promise.all([die(at, false), die(at, true)])
    // Early deaths leave no record and later ones leave one. Requiring both shows that the deaths
    // fell on either side of the signature.
    expect([...outcomes].sort()).toEqual([0, 1])
  },
)

test('wherever a till dies while money goes back to a guest, it is still owed, or has left the drawer', async () => {
  const alive = await newShop('give-back-alive')
  let steps = 0
  const till = startMortalTill('belgian', alive.file, () => void steps++)
  expect(await till.act['give-back']()).toMatchObject({ cash: 20 })
  till.close()
  await alive.fdm.close()

  const outcomes = new Set<string>()
  const die = async (diesAt: number, isNextFirst: boolean) => {
    const { file, fdm } = await newShop(`give-back-${diesAt}-${isNextFirst}`)
    expect(await mortal.actAndDie('give-back', file, diesAt).signal).toBe('SIGKILL')
    const { till, pay, act, close } = startMortalTill('belgian', file)
    if (isNextFirst) expect(await pay('o2')).toMatchObject({ fiscal_status: 'success' })
    expect(await act['give-back']()).toMatchObject({ ok: true, cash: 20 })
    expect(await pay('o3')).toMatchObject({ fiscal_status: 'success' })
    const moved = fdm.log.flatMap(({ operation, input }) =>
      operation === 'MONEY_IN_OUT' ? input.financials!.map(({ amount }) => amount) : [],
    )
    // The till has one movement of 20, even where the module has signed three events for it.
    expect(till.db.prepare('SELECT type, amount FROM cash_movements').all()).toEqual([
      { type: 'out', amount: 20 },
    ])
    outcomes.add(moved.join())
    close()
    await fdm.close()
  }
  for (let at = 1; at <= steps; at++) await Promise.all([die(at, false), die(at, true)])
  // Either the first signature counts, or it is taken back and signed anew: -20 + 20 - 20 is again
  // -20, so the module's sum matches the drawer in both cases.
  expect([...outcomes].sort()).toEqual(['-20', '-20,20,-20'])
})

test('wherever a till dies while guests move, the module knows them where they sit', async () => {
  const alive = await newShop('move-alive')
  let steps = 0
  const till = startMortalTill('belgian', alive.file, () => void steps++)
  expect(await till.act.move()).toMatchObject({ ok: true })
  till.close()
  await alive.fdm.close()

  const seen = new Set<string | null>()
  const die = async (diesAt: number) => {
    const { file, fdm } = await newShop(`move-${diesAt}`)
    expect(await mortal.actAndDie('move', file, diesAt).signal).toBe('SIGKILL')
    const { till, pay, close } = startMortalTill('belgian', file)
    // No errand may be left at all here, recorded or not, before the tables are compared.
    await vi.waitFor(() => expect(errandsOf(till.db, 'move')).toEqual([]))
    expect(await pay('o2')).toMatchObject({ fiscal_status: 'success' })
    const sits = till.db.prepare<{ name: string }>(
      "SELECT name FROM tables WHERE id = (SELECT table_id FROM orders WHERE id = 'o1')",
    )
    const moved = fdm.log.flatMap(({ input }) => input.transfer?.to ?? [])
    const { name } = sits.get()!
    // The last transfer that the module signed decides where it knows the guests. Without one they
    // are still at 4, where the order began.
    expect({ diesAt, at: moved.at(-1)?.costCenter.id ?? '4' }).toEqual({ diesAt, at: name })
    seen.add(name)
    close()
    await fdm.close()
  }
  await Promise.all(Array.from({ length: steps }, (_, at) => die(at + 1)))
  // Some deaths must leave the guests at 4 and others at 5, or only one side of the move would
  // have been tried.
  expect([...seen].sort()).toEqual(['4', '5'])
})
