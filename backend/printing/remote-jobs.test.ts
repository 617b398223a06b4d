/*
 * Tests the polling of print jobs against a simulated back office and a till connected to it. Jobs
 * are queued in the office's shop, and the outcome is read from the resolve requests that it
 * received. The printer keeps every ticket, unlike a single last one, so that a second printing
 * would show.
 */
import { onPaper, storeSale } from '@zoltpos/receipt/testing'
import { closedPrinter, type PrintAnswer } from '@zoltpos/till/printer'
import { beforeEach, expect, test } from 'vitest'
import type { BackOffice } from '../../tools/back-office/back-office'
import { startConnected } from '../../tools/back-office/testing'
import { followBackOffice } from './devices'
import { pollRemotePrintJobs } from './remote-jobs'
import { createPrinterService } from './service'

let office: BackOffice
let till: Awaited<ReturnType<typeof startConnected>>['till']
let papers: string[][]
let answer: PrintAnswer

const ask = (id: string, receipt: object) => office.change((shop) => shop.printJobs.push({ id, receipt }))
/**
 * In a path such as /api/pos/print-jobs/j1/resolve the leading slash makes the first piece empty,
 * so the job id is piece 4.
 */
const results = () =>
  office.requests
    .filter(({ path }) => path.endsWith('/resolve'))
    .map(({ path, body }) => [path.split('/')[4], body])

beforeEach(async () => {
  ;({ office, till } = await startConnected())
  papers = []
  answer = { ok: true }
  till.settings.set('ticket.template', '%nb_ticket%\n%basket%\n<cut/>')
  till.printer = {
    ...closedPrinter,
    async print(lines) {
      papers.push(onPaper(lines))
      // Read at the moment of printing, so a test can make the printer fail by assigning another
      // answer beforehand.
      return answer
    },
  }
})

/**
 * The quantity of 0 and the price sent as text are deliberate: the ticket must still show one tart
 * at 4,50.
 */
const tart = { receipt_number: 12, items: [{ name: 'Tarte', qty: 0, unit_price: '4.5' }], total: 4.5 }

test('a receipt of another till comes out as a copy, once, however often the back office asks', async () => {
  ask('j1', tart)
  // The first report of the result fails, so the second poll sends the stored result again without
  // printing. The third adds nothing, which leaves two reports and one ticket.
  office.fault({ path: '/api/pos/print-jobs/j1', status: 503, times: 1 })
  await pollRemotePrintJobs(till)
  await pollRemotePrintJobs(till)
  await pollRemotePrintJobs(till)
  const copy = ['DUPLICATA', '[feed]']
  expect(papers).toEqual([[...copy, '12', 'Tarte | 4,50 EUR', '---', ...copy, '[cut]']])
  expect(results()).toEqual(Array(2).fill(['j1', { ok: true, error: null }]))
})

test('a job that was cut short is not printed again, not even weeks later', async () => {
  // A print that never settles leaves the job's row in its printing state, just as a till that
  // stops halfway would.
  till.printer.print = () => new Promise(() => {})
  ask('j1', tart)
  void pollRemotePrintJobs(till)
  await expect.poll(() => till.db.prepare('SELECT 1 FROM remote_print_jobs').get()).toBeDefined()
  // Well past the seven days for which finished jobs are kept. The unfinished one must survive the
  // clearing, or it would be printed now.
  await till.clock.advance(30 * 24 * 3600_000)
  await pollRemotePrintJobs(till)
  expect(results()).toEqual([['j1', { ok: false, error: 'interrupted' }]])
})

test('the back office chooses the till’s printer', async () => {
  till.printer = createPrinterService(till)
  const config = { type: 'escpos', escpos: { interface: 'usb', address: '/dev/usb/lp0' } }
  office.change((shop) => {
    shop.printerConfig = config
  })
  await followBackOffice(till)
  // The second call meets an unchanged configuration and must not apply it again, hence the single
  // log line.
  await followBackOffice(till)
  expect(till.printer.config()).toEqual(config)
  expect(till.log.lines.filter((line) => line.includes('from backoffice'))).toHaveLength(1)
})

// The first case is voided in the payload alone. The second has only a token, which leads to the
// voided receipt stored below. The third has no token, so that stored receipt plays no part and
// the printer's own reason is reported.
test.each<[string, object, PrintAnswer, string]>([
  ['voided at the back office', { ...tart, voided: '1' }, { ok: true }, 'receipt_voided'],
  ['voided here', { token: 'T1' }, { ok: true }, 'receipt_voided'],
  ['without paper', tart, { ok: false, reason: 'paper_end' }, 'paper_end'],
])('a receipt %s is told as such', async (_name, receipt, printed, error) => {
  storeSale(till.db, { at: till.clock.now(), receipt: { id: 'r1', cloud_token: 'T1', voided: 1 } })
  answer = printed
  ask('j1', receipt)
  await pollRemotePrintJobs(till)
  expect(results()).toEqual([['j1', { ok: false, error }]])
})
