/*
 * Builds the till and the bench's helpers, makes a large shop, and prints a row with a verdict for
 * each measurement. Most timings set the till against a bare process on the same database file;
 * the others have a fixed limit. The steps build on each other: the till left over from the start
 * test serves the later ones, and the orders made for it get first a line and then a receipt. That
 * till and the bare server stop before the pull test, which starts a till of its own.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { getDbInfo } from '@zoltpos/local-db/database'
import { build } from 'esbuild'
import { startTill, type TillProcess } from '../../tests/till'
import { buildMain, buildScreens, mainProcess } from '../build'
import { longestHolds, watchHolds } from './holds'
import { loginScriptKb } from './login-script'
import { median, peakMb } from './measure'
import { longestLineWhilePulling } from './pull'
import { makeShop, openShop } from './shop'
import { framesAfterTap } from './tap'

/** Each row: the till against the least that the same machine needs for the same, in the same run. */
await Promise.all([buildMain(), buildScreens()])
await build({
  ...mainProcess,
  entryPoints: {
    bare: 'tools/bench/bare.ts',
    pings: 'tools/bench/pings.ts',
    office: 'tools/bench/office.ts',
  },
  outdir: 'dist/bench',
})

/**
 * The shop is opened once more just to learn the file's path and key, which the bare process
 * needs, and closed before others use it.
 */
const dir = makeShop()
const shop = openShop(dir)
const { dbPath, key } = getDbInfo(shop)!
shop.close()

const bare = (mode: string) =>
  spawn(process.execPath, ['dist/bench/bare.js', mode, dbPath, key!.toString('hex')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
const firstLine = (child: ChildProcess) =>
  new Promise<string>((done) => child.stdout!.once('data', (text) => done(String(text).trim())))

const limit = (what: string, used: number, atMost: number, unit: string) =>
  console.log(
    `${what.padEnd(42)} ${used.toFixed(0).padStart(8)} ${unit} ${''.padStart(21)} (at most ${atMost})  ${used <= atMost ? 'ok' : 'TOO MUCH'}`,
  )

/**
 * Judges by ratio, so a slow machine slows both sides: 3.00 ms against 2.00 ms is 1.50, which
 * still passes a limit of 1.5.
 */
const report = (what: string, till: number, bare: number, atMost: number, unit = 'ms') => {
  const ratio = till / bare
  const verdict = ratio <= atMost ? 'ok' : 'TOO SLOW'
  console.log(
    `${what.padEnd(42)} ${till.toFixed(2).padStart(8)} ${unit} ${bare.toFixed(2).padStart(8)} ${unit}   ${ratio.toFixed(2)} (at most ${atMost})  ${verdict}`,
  )
}

console.log(`${''.padEnd(42)} ${'the till'.padStart(11)} ${'bare'.padStart(11)}`)

let till: TillProcess | undefined
/**
 * Each start is preceded by the end of the till before it, outside the timing. The seventh has
 * nothing after it to end it and stays running as `open`.
 */
const startMs = await median(
  7,
  async () => {
    till = await startTill(dir)
  },
  () => till?.kill(),
)
report('start until the first channel answers', startMs, await median(7, () => firstLine(bare('open'))), 2)

const open = till!
const server = bare('serve')
// Also covers a bench that stops halfway with an error, which would otherwise leave both processes
// behind.
process.on('exit', () => {
  server.kill('SIGKILL')
  open.process.kill('SIGKILL')
})
const port = await firstLine(server)
/**
 * Goes over HTTP and JSON, so the bare figures include a round trip as well.
 */
const ask = async (what: string, call: object = {}) => {
  const answer = await fetch(`http://127.0.0.1:${port}/`, {
    method: 'POST',
    body: JSON.stringify({ what, ...call }),
  })
  return answer.json()
}

const RUNS = 200
/**
 * One order per run, made before the clock starts, so no order grows long while lines are timed.
 */
const orders = await Promise.all(
  Array.from({ length: RUNS }, () => open.call('db:orders:create', { type: 'counter' } as never)),
)
const orderId = (run: number) => (orders[run] as { id: string }).id
const timedLine = (run: number) =>
  open.call('db:order-items:add', {
    order_id: orderId(run),
    product_id: 'p1',
    product_name: 'Article 1',
    qty: 1,
    unit_price: 3,
    vat_rate: 10,
  })
const lineMs = await median(RUNS, timedLine)
const bareLineMs = await median(RUNS, (run) => ask('line', { id: randomUUID(), order: orderId(run) }))
report('adding an order line', lineMs, bareLineMs, 1.5)

const receiptMs = await median(RUNS, (run) =>
  open.call('db:receipts:create', {
    order_id: orderId(run),
    total: 3,
    payments: [{ media: 'cash', amount: 3 }],
  }),
)
/**
 * Numbers from 1,000,000 up stay clear of the 300,000 receipts in the shop and of those the till
 * has just numbered itself.
 */
const bareReceiptMs = await median(RUNS, (run) =>
  ask('receipt', { id: randomUUID(), order: orderId(run), number: 1_000_000 + run }),
)
report('writing a receipt, documents included', receiptMs, bareReceiptMs, 3)

// A list that hasn't changed costs nothing, so one price changes before each.
const listMs = await median(
  15,
  () => open.call('db:products:list'),
  () => open.call('db:products:update', 'p1', { price: Math.random() }),
)
report('listing 20,000 products', listMs, await median(15, () => ask('products')), 1.3)

// The bare minimum is the frame that follows the tap.
report('an article in the cart after the tap', await framesAfterTap(open), 1, 1, 'fr')

const holds = await watchHolds(open)
/**
 * Sorted with the longest first, so one limit on the first covers all kinds.
 */
const [longest] = await longestHolds(open, holds)
holds.end()
limit(`longest hold: ${longest!.name}`, longest!.ms, 50, 'ms')

// Taken after the work above, so that its lists and receipts count towards the peak.
limit('most memory that the main process took', await peakMb(open), 250, 'MB')
limit('script of the login page, compressed', await loginScriptKb(open), 300, 'KB')

// One till at a time has the shop's folder.
server.kill()
await open.kill()
limit('a line while 5,000 articles, 20,000 guests come', await longestLineWhilePulling(dir), 50, 'ms')

// Half a gigabyte.
rmSync(dir, { recursive: true })
// The exit code is 0 whatever the verdicts say; they are there to be read.
process.exit(0)
