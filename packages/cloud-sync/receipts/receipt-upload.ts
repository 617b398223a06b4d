import type { Db, Tx } from '@zoltpos/local-db/store'
import { ageMs } from '@zoltpos/pos-core/age'
import { fieldsOf, textOf, webAddressOf } from '@zoltpos/pos-core/fields'
import { utcStamp } from '@zoltpos/pos-core/time'
import { type ReceiptRow, SOLD_TO } from '@zoltpos/receipt/receipt-row'
import type { ReceiptTicket } from '@zoltpos/receipt/receipt-ticket'
import { inTurn, perTill } from '@zoltpos/runtime/memory'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { deliver, deliverEach } from '../line/delivery'
import { countOf, type Queue } from '../line/queue'
import { isOutOfReach, isPermanentRejection } from '../line/refusals'
import { ensureCustomerOnCloud, tellBalance } from '../people/customers'
import { notePointsAnswered, notePointsLeaving } from '../people/points-told'
import { receiptUploadRecord, ticketFor, type UploadRecord } from './receipt-record'

type UploadTill = Pick<Till, 'db' | 'settings' | 'clock' | 'fiscal' | 'log' | 'cloud'>

/** Counted attempts before a receipt rests as "failed" until the next hour. */
const MAX_ATTEMPTS = 5
const REQUEUE_MS = 60 * 60_000

type UploadAnswer = { ok: true; token: string; url: string } | Refusal
type Refusal = Extract<CloudAnswer, { ok: false }>

export async function uploadReceipt(
  till: Pick<Till, 'db' | 'cloud' | 'log'>,
  record: object,
  leaving?: () => void,
): Promise<UploadAnswer> {
  const answer = await deliver(till, { path: '/api/pos/receipts/upload', body: record, leaving })
  const { status, json } = answer
  const published = fieldsOf(json)
  const token = textOf(published.token)
  const url = webAddressOf(published.url)
  if (answer.ok && token && url) return { ok: true, token, url }
  if (status > 0 && status < 500) {
    const told = (JSON.stringify(json) ?? '').slice(0, 300)
    till.log.warn(`[cloud] upload scontrino RIFIUTATO (HTTP ${status}): ${told}`)
  }
  return answer.ok ? { ok: false, status, reason: 'no_url' } : answer
}

interface Sending {
  /** In place of the receipt's own lines. */
  items?: UploadRecord['items']
  /** The paper as a PDF: sent afterwards, so that nobody waits for it. */
  renderPdf?: (ticket: ReceiptTicket | null) => Promise<Buffer>
}

/** Sends a receipt that was just written and keeps what the back office answers. Never fails. */
export async function uploadReceiptAsync(
  till: UploadTill,
  receiptId: string,
  { items, renderPdf }: Sending = {},
): Promise<void> {
  try {
    const sent = await sendInTurn(till, receiptId, { items })
    if (sent?.answer.ok && renderPdf) void sendPdf(till, sent.record, () => renderPdf(sent.ticket))
  } catch (error) {
    till.log.error('[cloud] receipt upload failed:', error)
  }
}

/** Null when it no longer waits: a pass may meet a receipt whose first way takes long. */
const sendInTurn = (till: UploadTill, receiptId: string, { items }: Pick<Sending, 'items'> = {}) =>
  inTurn(till, `upload of ${receiptId}`, async () => {
    const receipt = till.db
      .prepare<{ customer_id: string | null }>(
        `SELECT ${SOLD_TO} AS customer_id FROM receipts r
         JOIN orders o ON o.id = r.order_id WHERE r.id = ? AND r.cloud_status = 'pending'`,
      )
      .get(receiptId)
    if (!receipt) return null
    const { customer_id } = receipt
    await ensureCustomerOnCloud(till, customer_id)
    const ticket = ticketFor(till, receiptId)
    const record = { ...receiptUploadRecord(till, receiptId, ticket), ...(items && { items }) }
    const sellsCards = record.items.some((line) => line.gift_card_code)
    const noteLeaving = () =>
      till.db.write((tx) => {
        if (sellsCards) noteCardSale(tx, receiptId)
        if (customer_id) notePointsLeaving(tx, receiptId)
      })
    const answer = await uploadReceipt(till, record, noteLeaving)
    till.db.write((tx) => {
      noteUpload(tx, receiptId, answer)
      notePointsAnswered(tx, receiptId, customer_id, answer)
    })
    if (answer.ok && customer_id) tellBalance(till, customer_id)
    return { answer, record, ticket }
  })

async function sendPdf(till: UploadTill, record: UploadRecord, renderPdf: () => Promise<Buffer>) {
  try {
    const pdf_base64 = (await renderPdf()).toString('base64')
    // The receipt may have been voided since; its paper must not bring it back.
    const now = till.db
      .prepare<{ voided: number }>('SELECT voided FROM receipts WHERE id = ?')
      .get(record.local_receipt_id)
    await uploadReceipt(till, { ...record, voided: now?.voided === 1, pdf_base64 })
  } catch (error) {
    till.log.warn('[cloud] receipt PDF:', error)
  }
}

const noteCardSale = (tx: Tx, receiptId: string) =>
  tx.prepare('INSERT OR IGNORE INTO card_sales_sent (receipt_id) VALUES (?)').run(receiptId)

/** Whether the back office has a receipt that sold gift cards; "maybe" when it was sent and nobody has answered. */
export function isUploaded(db: Db, { id, cloud_status }: ReceiptRow): boolean | 'maybe' {
  if (cloud_status === 'uploaded') return true
  return db.prepare('SELECT 1 FROM card_sales_sent WHERE receipt_id = ?').get(id) ? 'maybe' : false
}

function noteUpload(tx: Tx, receiptId: string, answer: UploadAnswer) {
  if (answer.ok || isPermanentRejection(answer))
    tx.prepare('DELETE FROM card_sales_sent WHERE receipt_id = ?').run(receiptId)
  if (!answer.ok) return noteReceiptFailure(tx, receiptId, answer)
  tx.prepare(
    `UPDATE receipts SET cloud_token = ?, cloud_url = ?, cloud_status = 'uploaded',
       cloud_uploaded_at = datetime('now'), cloud_attempts = cloud_attempts + 1
     WHERE id = ?`,
  ).run(answer.token, answer.url, receiptId)
}

/** A network that is down never uses up a receipt's attempts. */
function noteReceiptFailure(tx: Tx, receiptId: string, answer: Refusal) {
  const counted = isOutOfReach(answer) ? 0 : 1
  tx.prepare(
    `UPDATE receipts SET cloud_attempts = cloud_attempts + ?,
       cloud_status = CASE WHEN cloud_attempts + ? >= ${MAX_ATTEMPTS} THEN 'failed' ELSE 'pending' END
     WHERE id = ?`,
  ).run(counted, counted, receiptId)
}

const requeued = perTill<{ at: number | null }>(() => ({ at: null }))

/** One pass over what could not be uploaded at the sale, oldest first. */
export async function retryPendingReceipts(
  till: UploadTill,
  immediate: boolean,
): Promise<{ tried: number; ok: number }> {
  const { db, cloud, clock } = till
  if (!cloud.token()) return { tried: 0, ok: 0 }
  const now = clock.now()
  const memory = requeued(till)
  memory.at ??= now
  if (immediate || ageMs(memory.at, now) >= REQUEUE_MS) {
    memory.at = now
    db.write((tx) =>
      tx
        .prepare(
          "UPDATE receipts SET cloud_status = 'pending', cloud_attempts = 0 WHERE cloud_status = 'failed'",
        )
        .run(),
    )
  }
  // A receipt of the last seconds is still on its first way. One that is dated ahead was written by a wrong clock.
  const waiting = db
    .prepare<{ id: string }>(
      `SELECT id FROM receipts
       WHERE cloud_status = 'pending' AND cloud_attempts < ${MAX_ATTEMPTS}
         AND (? OR created_at NOT BETWEEN ? AND ?)
       ORDER BY created_at, rowid`,
    )
    .all(Number(immediate), utcStamp(now - 10_000), utcStamp(now))
  return deliverEach(till, waiting, async ({ id }) => (await sendInTurn(till, id))?.answer ?? null)
}

const pending = countOf('receipts', "cloud_status = 'pending'")
const failed = countOf('receipts', "cloud_status = 'failed'")

export const receiptQueue: Queue = {
  name: 'receipts',
  outbox: 'receipts',
  send: retryPendingReceipts,
  // Each half has an index of its own; asked for together, every receipt ever made would be read.
  waiting: (db, among) => pending(db, among) + failed(db, among),
}
