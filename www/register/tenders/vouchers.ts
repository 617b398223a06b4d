import { endOfCode } from '@zoltpos/pos-core/cart-lines'
import { r2 } from '@zoltpos/pos-core/money'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import type { TextKey } from '../../shell/i18n/keys'
import { playScanSound } from '../../shell/i18n/sounds'
import { translator } from '../../shell/i18n/translator'
import { oneAtATime } from '../../shell/turns'
import { addLine } from '../cart/adding'
import { currentBill } from '../cart/bill'
import { type NewCartLine, useCartStore } from '../cart/cart'
import { persistAllNewItems, saveSoon } from '../cart/saving'
import { openDialog } from '../dialogs/open'
import { tell } from '../message'
import { sale } from '../sale'
import { usePosScreenStore } from '../screen'
import { askCloud } from '../special/ask-cloud'

// Credit notes, deposits and gift cards that somebody scans. What they are worth, the back office says.

const OFFLINE = ['net', 'no_pos_token']

/** Nobody has judged it: it may be good. */
const isUnheard = (reason: string | null) =>
  reason === null || OFFLINE.includes(reason) || /^http_5/.test(reason)

/** `reason` is null when nobody answered. */
export function refusalText(reason: string | null, otherwise: TextKey): string {
  if (reason === 'training') return translator.t('fiscal_errors.FDM_TRAINING')
  return translator.t(isUnheard(reason) ? 'cloud_check.offline' : otherwise)
}

/** Money that comes off the bill as a line of its own. */
const creditLine = (
  line: Pick<NewCartLine, 'product_name' | 'unit_price' | 'bottles' | 'credit_note'>,
  qty = 1,
) =>
  addLine({
    ...line,
    qty,
    vat_rate: 0,
    course: usePosScreenStore.getState().defaultCourse,
  })

/** Takes a credit note, up to what is left to pay. True: its line is on the bill. */
async function redeemCreditVoucher(code: string, available: number, left: number): Promise<boolean> {
  const done = await redeemOnce(code, available, left)
  if (done === 'busy') tell('err', translator.t('pos.avoir.already_applied'), 2500)
  return done === true
}

const redeemOnce = oneAtATime(async (typed: string, available: number, left: number): Promise<boolean> => {
  const { t } = translator
  const code = typed.trim().toUpperCase()
  // With nothing left on it, it is reserved: by this ticket or by another.
  if (sale.redeemedCodes.has(code) || available <= 0) {
    tell('err', t('pos.avoir.already_applied'), 2500)
    return false
  }
  const amount = r2(Math.min(available, left))
  if (amount <= 0) {
    tell('err', t('pos.avoir.nothing_due'), 2500)
    return false
  }
  const refusal = await askCloud(take(code, amount))
  if (refusal !== 'taken') {
    tell('err', refusalText(refusal, 'pos.avoir.redeem_failed'), 3000)
    return false
  }
  sale.redeemedCodes.add(code)
  const title = t('pos.avoir.bon_title')
  const credit_note = endOfCode(code)
  creditLine({ product_name: `${title} ${credit_note}`, unit_price: -amount, credit_note })
  playScanSound()
  tell('ok', `${title} −${formatMoney(amount)}`, 3000)
  return true
}, 'busy' as const)

/** Reserves the money on the order, or takes it at once where the back office can't reserve. Answers a refusal's reason. */
async function take(code: string, amount: number): Promise<'taken' | string> {
  await persistAllNewItems()
  const { orderId } = useCartStore.getState()
  if (orderId) {
    const held = await api.giftCardHoldCloud({ code, amount })
    if (held.ok) {
      const hold = { hold_id: held.hold_id, code, amount }
      const added = await api.giftCardOrderHoldAdd(orderId, hold).catch(() => null)
      if (added?.ok) return 'taken'
      // Without an order nobody would ever take the money, or let go of it.
      void api.giftCardReleaseQueue([held.hold_id]).catch(() => {})
      return 'order_gone'
    }
    if (held.reason !== 'holds_unavailable') return held.reason
  }
  const redeemed = await api.giftCardRedeemCloud({ code, amount })
  if (!redeemed.ok) return redeemed.reason
  sale.voucherRedeemIds.add(redeemed.request_id)
  return 'taken'
}

export async function redeemDepositVoucher(code: string): Promise<boolean> {
  const answer = await askCloud(api.invoke('vidange:redeem', code, true))
  const subject = code.trim()
  const sayTaken = () => tell('err', translator.t('pos.avoir.already_applied'), 2500)
  if (answer?.ok ? sale.redeemedCodes.has(subject) : answer?.reason === 'already_applied') {
    sayTaken()
    return false
  }
  if (!answer?.ok) {
    const message = answer && 'message' in answer ? answer.message : undefined
    tell('err', message || refusalText(answer && (answer.reason ?? ''), 'pos.vidange_invalid'), 2500)
    return false
  }
  // Whatever sign the back office gives it: it is the customer's money.
  const amount = Math.abs(Number(answer.amount) || 0)
  const line = creditLine({ product_name: 'VIDANGE', unit_price: -amount, bottles: 'voucher' })
  sale.redeemedCodes.add(subject)
  // Until the order has its line, the same voucher is still to be had: the page may go now.
  void persistAllNewItems()
    .catch(() => {})
    .then(() => api.invoke('vouchers:booked', subject, line))
    .then((answer) => {
      if (answer?.ok !== false) return
      useCartStore.getState().takeOff(line)
      saveSoon()
      sayTaken()
    })
    .catch((error) => console.error('[pos] deposit voucher:', error))
  playScanSound()
  tell('ok', translator.t('pos.vidange_toast', { amount: `−${formatMoney(amount)}` }), 1500)
  return true
}

/** Bottles that come back, while deposits are taken. */
export async function takeBottles(ean: string, qty: number): Promise<void> {
  const deposit = await askCloud(api.invoke('vidange:deposit', ean))
  const price = deposit?.ok ? Math.abs(deposit.deposit_price) : 0
  if (!deposit?.ok) return tell('err', refusalText(deposit?.reason ?? null, 'pos.vidange.no_deposit'), 2500)
  if (price === 0) return tell('err', translator.t('pos.vidange.no_deposit'), 1600)
  const product_name = `VIDANGE ${deposit.name}`.trim()
  creditLine({ product_name, unit_price: -price, bottles: 'returned' }, qty)
  playScanSound()
  tell('ok', translator.t('pos.vidange_toast', { amount: `−${formatMoney(r2(price * qty))}` }), 1600)
}

/** A gift card or a credit note that was scanned at the register. */
export async function takeScannedCard(code: string): Promise<void> {
  const { t } = translator
  const card = await askCloud(api.giftCardLookupCloud(code))
  if (!card?.ok) return tell('err', t('cloud_check.offline'), 3000)
  if (!card.found) return tell('err', t('pos.gift_card_unknown', { code }), 3000)
  const isEmpty = !useCartStore.getState().items.length
  if (card.kind === 'credit') {
    if (card.voided || card.expired) return tell('err', t('pos.avoir.expired'), 3000)
    if (isEmpty) return tell('err', t('pos.avoir.empty_cart'), 2500)
    await redeemCreditVoucher(code, card.available, currentBill().dueAfterPrepaid)
    return
  }
  if (card.voided) return tell('err', t('pos.gift_card_not_found'), 3000)
  if (card.expired) return tell('err', t('pos.gift_card_expired'), 3000)
  if (!isEmpty) return openDialog('giftCardPayment', { code })
  playScanSound()
  tell('ok', t('pos.gift_card_scan_balance', { code, amount: formatMoney(card.available) }), 4000)
}

/** A voucher typed or scanned in the payment, which still asks for `left`. "told": the cashier knows why it isn't taken. */
export async function scanVoucherForPayment(media: 'avoir' | 'vidange', code: string, left: number) {
  if (media === 'vidange') return /^vd/i.test(code) && ((await redeemDepositVoucher(code)) || 'told')
  if (!/^\d{4,40}$/.test(code)) return false
  const card = await askCloud(api.giftCardLookupCloud(code))
  if (!card?.ok) {
    tell('err', translator.t('cloud_check.offline'), 3000)
    return 'told'
  }
  if (!card.found || card.kind !== 'credit' || card.voided || card.expired) return false
  return (await redeemCreditVoucher(code, card.available, left)) || 'told'
}
