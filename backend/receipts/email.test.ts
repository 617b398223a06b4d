/*
 * Checks the receipt e-mail from the channel down to the request that reaches a fake back office.
 * The amounts in the message must agree with the sale, and each refusal must name its reason.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { readPdf } from '@zoltpos/receipt/testing'
import { expect, test } from 'vitest'
import { openCounter, written } from './testing'

const to = 'ana@shop.example'

test('the message says what the ticket says, reductions included, and brings the ticket along', async () => {
  const cloud = testCloud(() => accepted({ ok: true }))
  const { order, pay, receipts } = openCounter({ cloud })
  // Two pizzas at 10 make 20, and 10 percent off takes 2, so the guest pays 18. The deduction
  // lines must show the same steps: 20, then -2.
  order('o1', [{ qty: 2 }], { discount_type: 'percent', discount_value: 10 })
  const { id } = written(await pay('o1', 18))
  expect(await receipts['receipt:email']({ receiptId: id, to, lang: 'en' })).toEqual({
    ok: true,
    delivered: true,
    queued: false,
    pdf_attached: true,
  })
  const { body } = cloud.asked.find(({ path }) => path === '/api/pos/receipts/email')!
  const { pdf_base64, ...email } = body as { pdf_base64: string }
  expect(email).toMatchObject({
    to,
    lang: 'en',
    receipt_number: 1,
    total: 18,
    items: [{ name: 'Pizza', qty: 2, unit_price: 10, line_total: 20 }],
    deduction_lines: [{ amount: 20 }, { amount: -2 }],
  })
  expect(readPdf(Buffer.from(pdf_base64, 'base64')).flat().join(' ')).toContain('Pizza')
})

test('an unknown receipt and a till without back office send nothing', async () => {
  const { receipts, till } = openCounter({ cloud: testCloud() })
  expect(await receipts['receipt:email']({ receiptId: 'none', to })).toMatchObject({
    reason: 'receipt_not_found',
  })
  // The receipt id is still unknown, so this answer also shows that the connection is checked
  // before the receipt.
  till.cloud = { ...till.cloud, token: () => null }
  expect(await receipts['receipt:email']({ receiptId: 'none', to })).toMatchObject({
    reason: 'not_activated',
  })
})
