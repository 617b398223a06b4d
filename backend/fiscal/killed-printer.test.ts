/*
 * Kills a till with SIGKILL after each command that the printer hears during one sale, starts it
 * again on the same database file, and compares the documents noted in the receipts with the
 * printer's papers. A first sale without a kill tells how many commands there are, and so how many
 * deaths to try. Each death has a printer and a copy of the base file to itself, so several can
 * run side by side. What the restarted till does is handed in by the test.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { applyItConfig } from '@zoltpos/fiscal-printers/config'
import { errandsOf } from '@zoltpos/local-db/errands'
import { handClock } from '@zoltpos/runtime/clock'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openK3f } from '../../tools/devices/fiscal/testing'
import { openCounter } from '../receipts/testing'
import { mortalProcesses } from './mortal-process'
import { startMortalTill } from './mortal-till'

let mortal: ReturnType<typeof mortalProcesses>
const fileOf = (name: string) => join(mortal.folder, `${name}.db`)

beforeAll(() => {
  mortal = mortalProcesses('italian')
  const counter = openCounter()
  for (const order of ['o1', 'o2']) counter.order(order, [{ vat_rate: 10 }])
  counter.saveAs(fileOf('base'))
})
afterAll(() => mortal.close())

async function newShop(name: string) {
  const printer = await openK3f({ now: handClock().now })
  return { file: newTill(name, printer), printer }
}

function newTill(name: string, { host, port }: { host: string; port: number }) {
  const file = fileOf(name)
  copyFileSync(fileOf('base'), file)
  const { till, close } = startMortalTill('italian', file)
  applyItConfig(till, { rtEnabled: true, protocol: 'custom_k3f', host: `${host}:${port}` })
  // The child process opens this file for itself, so the printer's address has to be stored in it
  // beforehand.
  close()
  return file
}

/** What it waits for by itself passes at once. */
function openTill(file: string) {
  const open = startMortalTill('italian', file)
  const { clock } = open.till
  const { after } = clock
  clock.after = (ms, step) => {
    // The step is registered before the clock moves, so advancing by its own wait reaches it.
    // Waits of 8000 ms or more stay pending.
    const stop = after(ms, step)
    if (ms < 8000) void clock.advance(ms)
    return stop
  }
  return open
}

/** How many commands the printer hears for one sale. */
async function lengthOfSale() {
  const { file, printer } = await newShop('alive')
  const till = startMortalTill('italian', file)
  expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
  till.close()
  return printer.commands.length
}

/** A till dies after each of the commands that its printer hears for a sale. */
async function dieEverywhere(
  name: string,
  goOn: (shop: Awaited<ReturnType<typeof newShop>>) => Promise<void>,
) {
  const die = async (at: number) => {
    const shop = await newShop(`${name}-${at}`)
    const { file, printer } = shop
    const paying = mortal.actAndDie('sale', file)
    // With `at` 3 the kill comes as soon as the third command is noted.
    printer.onChange(() => printer.commands.length === at && paying.child.kill('SIGKILL'))
    await paying.signal
    await goOn(shop)
  }
  // Ten commands would give the deaths 1 to 10, run in groups of 4, 4 and 2.
  const waiting = Array.from({ length: await lengthOfSale() }, (_, at) => at + 1)
  while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))
}

const documentsOf = ({ till }: ReturnType<typeof openTill>) =>
  till.db
    .prepare<{ order_id: string; doc: number }>(
      "SELECT order_id, json_extract(rt_ref, '$.doc') AS doc FROM receipts ORDER BY doc",
    )
    .all()

test.each(['o1', 'o2'])(
  'wherever a till dies while it prints, each sale has one paper and one receipt after %s is paid',
  (next) =>
    dieEverywhere(next, async ({ file, printer }) => {
      const own = openTill(file)
      // With `next` o1 the interrupted order is paid twice here, and must still end with one
      // receipt.
      for (const order of [next, 'o1', 'o2']) await own.pay(order)
      await vi.waitFor(() => expect(errandsOf(own.till.db, 'sale')).toEqual([]))
      const receipts = documentsOf(own)
      own.close()
      expect(receipts.map(({ order_id }) => order_id).sort()).toEqual(['o1', 'o2'])
      expect(receipts.map(({ doc }) => doc)).toEqual(
        printer.papers.filter(({ kind }) => kind === 'sale').map(({ number }) => number),
      )
    }),
)

test('wherever a till dies while it prints, a guest who pays as much at another one keeps his own paper', () =>
  dieEverywhere('shared', async ({ file, printer }) => {
    const other = openTill(newTill(`other-${printer.port}`, printer))
    await other.pay('o2')
    const own = openTill(file)
    // Whoever hears that nobody knows looks at the printer and tries again.
    for (let tries = 0; tries < 2; tries++) await own.pay('o1')
    const documents = [own, other].flatMap(documentsOf).map(({ doc }) => doc)
    for (const till of [own, other]) till.close()
    // Both sales are over 10, so the amount can't tell the papers apart. Had one till taken the
    // other's paper for its own, the set would hold one number.
    expect(new Set(documents).size).toBe(2)
  }))
