/*
 * Drives a till against the back office from the tools folder and checks what still waits on one
 * side and what arrived on the other. The hook gives each test its own pair. A test puts rows in
 * the till's database, runs passes with flushOutbound or a drain, and bends the office's behaviour
 * with office.fault, whose return value takes the fault away again. Counting requests as well as
 * stored rows is what tells a repeated send from a double booking.
 */
import { logActivity } from '@zoltpos/local-db/activity'
import { storeSale } from '@zoltpos/receipt/testing'
import type { TestTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import type { BackOffice } from '../../../tools/back-office/back-office'
import { startConnected } from '../../../tools/back-office/testing'
import { type CashMovement, queueCashMovement } from '../receipts/cancellations'
import { uploadReceiptAsync } from '../receipts/receipt-upload'
import { drainAllOutboxes, flushOutbound, startOutbound } from './outbound'
import { getOutboundPending } from './pending'

let office: BackOffice
let till: TestTill
beforeEach(async () => {
  ;({ office, till } = await startConnected())
})

/**
 * The number n in the details is what the batch test later reads back to check the order.
 */
const act = (times: number) => {
  for (let n = 0; n < times; n++) logActivity(till, { action: 'drawer.open', details: { n } })
}
const move = (movement: CashMovement) =>
  till.db.write((tx) => queueCashMovement(tx, movement, till.clock.now()))
/**
 * Also counts requests whose answer was cut on the way back, so it shows what reached the office
 * and not what the till knows of.
 */
const posted = (path: string) =>
  office.requests.filter((request) => request.method === 'POST' && request.path === path)

test('what happened without network goes out when the network is back', async () => {
  const back = office.fault({ line: 'drop' })
  await till.cloud.checkNetwork()
  const stop = startOutbound(till)
  move({ id: 'm1', type: 'in', amount: 50 })
  await flushOutbound(till, true)
  expect(getOutboundPending(till.db)).toMatchObject({ cancellations: 1, total: 1 })

  back()
  await till.cloud.checkNetwork()
  // The pass that empties the queue is started by startOutbound's network listener, which hands
  // its promise to nobody, so the test has to poll.
  await vi.waitFor(() => expect(getOutboundPending(till.db).total).toBe(0))
  stop()
  expect(office.shop.received['cash movement:m1']).toMatchObject({ amount: 50 })
})

test('an answer that got lost makes the till send again, and the back office counts it once', async () => {
  office.fault({ path: '/api/pos/activity', line: 'cut', times: 1 })
  act(1)
  await flushOutbound(till, false)
  // The events arrived the first time, but without an answer the till keeps them waiting and this
  // pass posts them again.
  await flushOutbound(till, false)
  expect(posted('/api/pos/activity')).toHaveLength(2)
  expect(Object.keys(office.shop.received)).toHaveLength(1)
})

test('a receipt whose answer got lost is the same one when it is sent again, and a later void reaches it', async () => {
  const line = { product_name: 'Tiramisù', qty: 2, unit_price: 5.5 }
  const { receiptId } = storeSale(till.db, { at: till.clock.now(), lines: [line], receipt: { total: 11 } })
  office.fault({ path: '/api/pos/receipts/upload', line: 'drop', times: 1 })
  await flushOutbound(till, true)
  // Read after the first pass: the receipt is stored although its answer was lost. The same token
  // must turn up in cloud_url below, or the second upload would have made another receipt.
  const { token } = office.shop.receipts[receiptId]!
  await flushOutbound(till, true)
  till.db.write((tx) => tx.prepare('UPDATE receipts SET voided = 1').run())
  await flushOutbound(till, true)
  expect(till.db.prepare('SELECT cloud_status, cloud_url, cloud_void_status FROM receipts').get()).toEqual({
    cloud_status: 'uploaded',
    cloud_url: `${office.url}/r/${token}`,
    cloud_void_status: 'done',
  })
  expect(office.shop.receipts[receiptId]).toMatchObject({ total: 11, items: [line], voided: true })
})

test('a back office too slow for its health check still gets everything, and once', async () => {
  office.fault({ path: '/api/health', line: 'drop' })
  await till.cloud.checkNetwork()
  office.fault({ delayMs: 1_600, path: '/api/pos' })
  const { receiptId } = storeSale(till.db, { at: till.clock.now(), receipt: { total: 11 } })
  // Not awaited, so the pass below meets a receipt that is already on its way. It must not post it
  // a second time, hence the single request at the end.
  const onItsWay = uploadReceiptAsync(till, receiptId)
  await flushOutbound(till, true)
  await onItsWay
  expect(getOutboundPending(till.db).total).toBe(0)
  expect(posted('/api/pos/receipts/upload')).toHaveLength(1)
})

test('a device that has got the address, and has a record for every question, takes nothing', async () => {
  // Stands in for something that answers 200 to everything. The status alone must not count as
  // delivery, otherwise both rows would be lost here.
  const back = office.fault({ status: 200, json: { status: 'idle' } })
  act(1)
  move({ id: 'm1', type: 'in', amount: 50 })
  await flushOutbound(till, true)
  expect(getOutboundPending(till.db)).toMatchObject({ activity: 1, cancellations: 1 })
  back()
  await flushOutbound(till, true)
  expect(getOutboundPending(till.db).total).toBe(0)
})

test('a long offline day goes out in batches within one pass, in the order in which it went', async () => {
  act(250)
  await flushOutbound(till, false)
  const batches = posted('/api/pos/activity').map(({ body }) =>
    (body as { events: { details: { n: number } }[] }).events.map(({ details }) => details.n),
  )
  expect(batches.map((acts) => acts.length)).toEqual([100, 100, 50])
  expect(batches.flat()).toEqual(Array.from({ length: 250 }, (_, n) => n))
})

test('what is written during a pass goes out in the next one, which is awaited too', async () => {
  act(1)
  const passes = [flushOutbound(till, false)]
  office.fault({ path: '/api/pos/activity', delayMs: 50, times: 1 })
  // Activity comes after cancellations in QUEUES, so once this request is seen the running pass
  // has already gone by the queue that m2 joins. The delayed answer keeps that pass open
  // meanwhile.
  await vi.waitFor(() => expect(posted('/api/pos/activity')).toHaveLength(1))
  move({ id: 'm2', type: 'out', amount: 5 })
  // Both calls get the same follow-up pass, and the one `true` is enough to make it immediate.
  passes.push(flushOutbound(till, true), flushOutbound(till, false))
  await Promise.all(passes)
  expect(getOutboundPending(till.db).total).toBe(0)
})

test('a drain ends when nothing moves any more and says what is left', async () => {
  office.fault({ path: '/api/pos/activity', status: 500 })
  act(3)
  // The first cycle leaves 3, which is less than infinity, and the second leaves 3 again, so the
  // drain stops after two of its six cycles.
  expect(await drainAllOutboxes(till)).toMatchObject({ online: true, pending: { activity: 3 }, total: 3 })
  office.fault({ path: '/api/health', status: 503 })
  expect(await drainAllOutboxes(till)).toMatchObject({ online: false, total: 3 })
})
