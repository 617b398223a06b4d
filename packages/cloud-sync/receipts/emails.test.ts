/*
 * Checks what becomes of a receipt e-mail after each kind of answer, first when it is sent
 * directly and then when the outbox is flushed. Most of it runs against a scripted cloud whose
 * reply is swapped between passes; the last test uses a simulated back office, because only that
 * can show whether a repeated message was recognised.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { startConnected } from '../../../tools/back-office/testing'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { getOutboundPending } from '../send/pending'
import { emailQueue, sendOrQueueReceiptEmail } from './emails'

const email = (name: string) => ({ to: `${name}@shop.example`, pdf_base64: 'JVBERi0=' })
const start = (answer: CloudAnswer) => {
  const cloud = testCloud(() => answer)
  return { cloud, till: testTill(openTestStore(), { cloud }) }
}

// The last column is how many messages wait afterwards. 404 and 429 both match the pattern for
// refusals, but 429 is exempted first and so gets queued. A 422 with the reason 'not_now' matches
// no refusal pattern and waits too. An accepted answer whose body says `ok: false` has to count as
// a refusal.
test.each<[string, CloudAnswer, object, number]>([
  ['sent', accepted({ ok: true }), { ok: true, delivered: true, queued: false }, 0],
  ['taken', accepted({ ok: true, delivered: false }), { ok: true, delivered: false, queued: true }, 0],
  ['a bad address', refused(400, 'invalid_email'), { ok: false, reason: 'invalid_email' }, 0],
  ['the same, politely', accepted({ ok: false, reason: 'invalid_email' }), { ok: false }, 0],
  ['nobody there for it', refused(404), { ok: false, reason: 'http_404' }, 0],
  ['too many', refused(429), { ok: true, queued: true, delivered: false, reason: 'http_429' }, 1],
  ['a refusal that may pass', refused(422, 'not_now'), { ok: true, queued: true, reason: 'not_now' }, 1],
  ['another server', refused(421), { ok: true, queued: true }, 1],
  ['no line', unreachable, { ok: true, queued: true, reason: 'network_error' }, 1],
  ['half an answer', accepted(null), { ok: true, queued: true, reason: 'network_error' }, 1],
])('a receipt by e-mail: %s', async (_, answer, expected, waiting) => {
  const { till } = start(answer)
  expect(await sendOrQueueReceiptEmail(till, 'r1', email('ana'))).toMatchObject(expected)
  expect(getOutboundPending(till.db).emails).toBe(waiting)
})

test('what waits goes out whole and in order; a dead line counts as no try, and twelve failures rest for an hour', async () => {
  const { till, cloud } = start(unreachable)
  for (const name of ['ana', 'bad', 'cleo']) await sendOrQueueReceiptEmail(till, name, email(name))
  const rows = () => till.db.prepare('SELECT receipt_id, attempts FROM email_outbox ORDER BY rowid').all()
  await emailQueue.send(till, false)
  // Three direct attempts and one from the queue: the pass stops at the first message that meets a
  // dead line, so the other two aren't asked for.
  expect(cloud.asked).toHaveLength(4)
  expect(rows()).toMatchObject([{ attempts: 0 }, { attempts: 0 }, { attempts: 0 }])

  cloud.reply = ({ body }) => {
    const { to } = body as ReturnType<typeof email>
    return to.startsWith('ana')
      ? accepted({ ok: true })
      : refused(to.startsWith('bad') ? 400 : 500, to.startsWith('bad') ? 'invalid_email' : 'down')
  }
  // The first pass removes ana, who is accepted, and bad, whose address is refused. Only cleo's
  // 500 counts as a try: twelve passes bring it to 12, and the last two skip it because its latest
  // failure is less than an hour old.
  for (let pass = 0; pass < 14; pass++) await emailQueue.send(till, false)
  expect(rows()).toEqual([{ receipt_id: 'cleo', attempts: 12 }])

  const sent: unknown[] = []
  cloud.reply = ({ body }) => {
    sent.push(body)
    return accepted({ ok: true })
  }
  await emailQueue.send(till, false)
  expect(sent).toEqual([])
  // One second more than the hour, so the last failure falls outside the resting time and cleo is
  // due again without `immediate`.
  await till.clock.advance(3_601_000)
  await emailQueue.send(till, false)
  expect([sent, rows()]).toEqual([[email('cleo')], []])
})

test('a message whose answer got lost goes again, and the customer gets it once', async () => {
  const { office, till } = await startConnected()
  office.fault({ path: '/api/pos/receipts/email', line: 'drop', times: 1 })
  expect(await sendOrQueueReceiptEmail(till, 'r1', email('ana'))).toMatchObject({ queued: true })
  // The row kept the id of the first request, so this one carries the same Idempotency-Key, and
  // the office ends up with a single entry for the two requests.
  await emailQueue.send(till, false)
  expect(getOutboundPending(till.db).emails).toBe(0)
  expect(Object.keys(office.shop.received).filter((key) => key.startsWith('email:'))).toHaveLength(1)
})
