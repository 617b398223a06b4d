/*
 * Checks how receipts and their voids reach the back office, against a test store and a cloud
 * whose answers each test chooses. The tests store sales, run the retry passes and then compare
 * the request bodies with the status and attempts kept in the receipts table. Most of them swap
 * cloud.reply between passes, so one receipt lives through several answers, and the order of the
 * passes matters.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { utcStamp } from '@zoltpos/pos-core/time'
import { storeSale } from '@zoltpos/receipt/testing'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, refused, testCloud, unreachable } from '../line/testing'
import { retryPendingReceipts } from './receipt-upload'
import { pushReceiptVoid, retryPendingVoids } from './receipt-voids'

/**
 * Both token and url are needed: a 200 that lacks either is kept as a failure.
 */
const uploaded = accepted({ ok: true, token: 't', url: 'https://r' })

function open(reply: () => CloudAnswer = () => uploaded) {
  const cloud = testCloud(reply)
  const till = testTill(openTestStore(), { cloud })
  // Dated a minute back, because a pass that isn't immediate skips receipts of the last ten
  // seconds.
  const sell = (id: string, order = {}, receipt = {}) =>
    storeSale(till.db, {
      at: till.clock.now() - 60_000,
      order: { id: `order-${id}`, ...order },
      lines: [{ id: `line-${id}`, product_name: 'Soup', unit_price: 5 }],
      receipt: { id, total: 5, ...receipt },
    })
  const state = (id: string) =>
    till.db
      .prepare('SELECT cloud_status AS status, cloud_attempts AS tries FROM receipts WHERE id = ?')
      .get(id)
  const sent = () => cloud.asked.map((ask) => ask.body as Record<string, unknown>)
  return { till, cloud, sell, state, sent }
}

test('only answers use up attempts: a receipt rests after five refusals, and wakes when asked at once', async () => {
  const { till, cloud, sell, state } = open()
  sell('r1')
  // Three of these five count: the two 500s and the 200 without a token and url. No network and
  // the fenced 503 leave the attempts alone, hence tries: 3.
  const answers = [
    refused(500),
    refused(500),
    accepted({ ok: true }),
    unreachable,
    refused(503, 'home_fenced: x'),
  ]
  for (const answer of answers) {
    cloud.reply = () => answer
    await retryPendingReceipts(till, false)
  }
  expect(state('r1')).toEqual({ status: 'pending', tries: 3 })
  cloud.reply = () => refused(422)
  // The first two refusals bring the attempts from 3 to 5, which makes the receipt failed. The
  // third pass finds nothing to send, so the count stays at 5.
  for (const _ of [4, 5, 6]) await retryPendingReceipts(till, false)
  expect(state('r1')).toEqual({ status: 'failed', tries: 5 })

  cloud.reply = () => uploaded
  expect(await retryPendingReceipts(till, false)).toEqual({ tried: 0, ok: 0 })
  // The immediate pass first sets failed receipts back to pending with 0 attempts; the upload that
  // follows is counted as 1.
  expect(await retryPendingReceipts(till, true)).toEqual({ tried: 1, ok: 1 })
  expect(state('r1')).toEqual({ status: 'uploaded', tries: 1 })
})

test('only the receipts of the last seconds wait, not those that a wrong clock dated ahead', async () => {
  const { till, sell, sent } = open()
  const createdAt = (ms: number) => ({ created_at: utcStamp(till.clock.now() + ms) })
  // Five seconds old falls inside the ten-second window and waits. A day ahead lies outside it and
  // is sent.
  sell('now', {}, createdAt(-5_000))
  sell('tomorrow', {}, createdAt(86_400_000))
  await retryPendingReceipts(till, false)
  expect(sent()).toMatchObject([{ local_receipt_id: 'tomorrow' }])
})

test('a batch ends where the network does', async () => {
  const { till, cloud, sell, state } = open()
  for (const id of ['r1', 'r2', 'r3', 'r4']) sell(id)
  // The request being answered is already in cloud.asked, so r1 and r2 succeed and r3, the third,
  // gets no answer. r4 is never asked, and r3 loses no attempt.
  cloud.reply = () => (cloud.asked.length < 3 ? uploaded : unreachable)
  expect(await retryPendingReceipts(till, false)).toEqual({ tried: 3, ok: 2 })
  expect(state('r3')).toEqual({ status: 'pending', tries: 0 })
  expect(cloud.asked).toHaveLength(3)
})

test('guests and redeemed points are told once for an order, with its first receipt', async () => {
  const { till, sell, sent } = open()
  till.db.write((tx) => {
    tx.prepare("INSERT INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT INTO tables (id, room_id, name) VALUES ('t4', 'room', '4')").run()
  })
  // Two sales and a refund share this order. r1 tells the 2 guests and 100 points, r2 tells
  // neither, and the refund has no service either.
  const order = { id: 'o1', type: 'takeaway', table_id: 't4', guests: 2, loyalty_redeemed: 100 }
  sell('r1', order)
  sell('r2', order)
  sell('r3', order, { refund_of: 'r1' })
  await retryPendingReceipts(till, false)
  const told = sent().map(({ guests, loyalty_redeem, service, is_refund }) => [
    guests,
    loyalty_redeem,
    service,
    is_refund,
  ])
  expect(told).toEqual([
    [2, 100, 'takeaway', false],
    [null, undefined, 'takeaway', false],
    [null, undefined, null, true],
  ])
  // The points belong to the receipt that told them first, so sending r1 again must repeat the 100
  // and not drop them.
  till.db.write((tx) => tx.prepare("UPDATE receipts SET cloud_status = 'pending' WHERE id = 'r1'").run())
  await retryPendingReceipts(till, false)
  expect(sent().at(-1)).toMatchObject({ local_receipt_id: 'r1', loyalty_redeem: 100 })
})

test('a void of a receipt that never arrived sends the receipt again, then the void', async () => {
  const { till, cloud, sell, state, sent } = open(() => accepted({ ok: true, found: false }))
  // The till believes that the receipt was uploaded, while the cloud answers found: false to its
  // void.
  sell('r1', {}, { voided: 1, cloud_status: 'uploaded', cloud_attempts: 1 })
  expect(await pushReceiptVoid(till, 'r1', 'mistake')).toEqual({ ok: false })
  expect(state('r1')).toEqual({ status: 'pending', tries: 0 })
  // The receipt is pending again, and a void waits only for an uploaded receipt.
  expect(await retryPendingVoids(till)).toEqual({ tried: 0, ok: 0 })

  cloud.reply = () => uploaded
  await retryPendingReceipts(till, false)
  expect(sent().at(-1)).toMatchObject({ voided: true })
  // The new upload makes the void due. This answer has no found field, which counts as known, so
  // the void is done and the next pass has nothing to try.
  expect(await retryPendingVoids(till)).toEqual({ tried: 1, ok: 1 })
  expect(await retryPendingVoids(till)).toEqual({ tried: 0, ok: 0 })
})

test('a gift card on a split bill is told as it was priced, also when a discounted sale is handed over later', async () => {
  const { till, sell, sent } = open()
  // The part carries the price after a discount, 2.25. Half a unit of the item at 5 is settled, so
  // the card must be told at 2.50.
  const part = { order_item_id: 'line-r1', product_name: 'Gift card', qty: 1, unit_price: 2.25, vat_rate: 0 }
  const settled = { qty: { 'line-r1': 0.5 } }
  sell('r1', {}, { split_lines: JSON.stringify([part]), settled: JSON.stringify(settled) })
  till.db.write((tx) => tx.prepare("UPDATE order_items SET gift_card_code = '29000000000001'").run())
  await retryPendingReceipts(till, false)
  expect(sent()[0]).toMatchObject({ items: [{ gift_card_code: '29000000000001', unit_price: 2.5 }] })
})
