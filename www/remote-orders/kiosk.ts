/*
 * Takes paid kiosk orders into the till and feeds the board that lists them. A read of the board
 * drops what the journal knows as finished and, with automatic taking on, starts at most one
 * takeover. A takeover saves a journal entry, runs it through `injectOrder` and adds a record of
 * the payment, from which the order is later rung up. The entry is what ties the steps together: a
 * second attempt finds it and goes on with it.
 */
import type { KioskLine, KioskOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { type IntakeEntry, type IntakeItem, intakeKey, type ToRingUp } from '@zoltpos/pos-core/intake'
import { toCents } from '@zoltpos/pos-core/money'
import {
  injectOrder,
  isForRest,
  staffId,
  TakenElsewhere,
  tellIntakeFailed,
  tillHooks,
} from '../intake/inject-order'
import { useCartStore } from '../register/cart/cart'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { newIntakeEntry } from '../state/intake'
import { createBoard, entryOf, forgetStale } from './board'

const AUTO_KEY = 'zoltpos-kiosk-auto'
const { t } = translator

/** A menu is one line; what was added to a dish stands under it. */
export function buildKioskLines(lines: readonly KioskLine[]): IntakeItem[] {
  // The result is flat, and an addon points to its dish by index, so the list must not be sorted
  // or thinned out later. A first line of 2 burgers with 1 cheese each becomes the burger with qty
  // 2 at index 0 and the cheese with qty 2 and parent 0.
  const items: IntakeItem[] = []
  for (const line of lines) {
    const { name, qty, unit_price, vat_rate, combo_id, components, variant_id, variant_name, removed } = line
    // Written this way round it also skips NaN, which `qty <= 0` would let through. A skipped dish
    // takes its addons with it.
    if (!(qty > 0)) continue
    // The components go into the note only; the menu's own price and VAT rate stand for the whole.
    if (combo_id) {
      const note = components.join(', ')
      items.push({ product_id: '', combo_id, name, qty, unit_price, vat_rate, ...(note && { note }) })
      continue
    }
    // Read before the push, when the length equals the index that the dish is about to get.
    const parent = items.length
    items.push({
      product_id: line.product_id,
      name: variant_name ? `${name} · ${variant_name}` : name,
      qty,
      unit_price,
      vat_rate,
      variant_id,
      variant_name,
      ...(removed.length && { note: t('kiosk.without', { names: removed.join(', ') }) }),
    })
    for (const addon of line.addons) {
      if (!(addon.qty > 0)) continue
      const { product_id, name, unit_price, vat_rate } = addon
      items.push({ product_id, name, qty: addon.qty * qty, unit_price, vat_rate, parent })
    }
  }
  return items
}

export const isMismatch = ({ amount_mismatch, items, paid_amount }: KioskOrder) => {
  const sum = buildKioskLines(items).reduce((total, { qty, unit_price }) => total + qty * unit_price, 0)
  // The sum is rounded to cents first, so that float noise such as 0.1 + 0.2 isn't taken for a
  // difference. The limit lies just under one cent: 12.50 against 12.49 is reported, although the
  // subtraction gives slightly less than 0.01.
  return !!amount_mismatch || Math.abs(Math.round(sum * 100) / 100 - paid_amount) > 0.009
}

/** Paid orders that were taken over and wait for their receipt, the oldest first. */
export const toRingUp = (entries: Record<string, IntakeEntry>): ToRingUp[] =>
  Object.values(entries)
    .flatMap(({ toRingUp }) => toRingUp ?? [])
    .toSorted((a, b) => a.at - b.at)

/**
 * Kept in this browser's storage. Anything but '1' is off, also when nothing was ever stored.
 */
export const isAutoTake = () => localStorage.getItem(AUTO_KEY) === '1'

export function setAutoTake(on: boolean) {
  localStorage.setItem(AUTO_KEY, on ? '1' : '0')
  void kioskBoard.load()
}

/** What another till cooks may still be listed: taken by itself, it would be tried again with every read. */
const cookedElsewhere = new Set<string>()

export const kioskBoard = createBoard<KioskOrder>(async () => {
  const answer = await api.invoke('kiosk:pending')
  // Null keeps a failed read apart from an empty list, which would mean that no order is waiting.
  if (!answer?.ok) return null
  const { orders } = answer
  await forgetStale('kiosk', orders)
  const open = orders.filter(({ id }) => {
    const entry = entryOf('kiosk', id)
    // It takes both to leave the list. An order that was fired but not resolved stays on it, so
    // that it can be resumed.
    return !(entry?.fired && entry.resolved)
  })
  // Only an order without an entry is taken by itself: one that was tried before is left to a
  // person, as is one flagged for its amount. The timer lets this read return its list before the
  // takeover starts.
  const next =
    isAutoTake() &&
    open.find(
      ({ id, amount_mismatch }) => !entryOf('kiosk', id) && !amount_mismatch && !cookedElsewhere.has(id),
    )
  // Each take is followed by a read, which finds the next one.
  if (next) setTimeout(() => void takeKioskOrder(next, true))
  return open
})

export const trackerNote = (tracker: string | null | undefined) =>
  tracker ? t('kiosk.tracker_note', { n: tracker }) : ''

export const takeKioskOrder = (order: KioskOrder, byItself = false) =>
  kioskBoard.act(order.id, async () => {
    const { id, order_number, tracker, service, kiosk_number, payment } = order
    const origin = { source: 'kiosk', kiosk: String(kiosk_number ?? '') } as const
    const hooks = tillHooks(intakeKey('kiosk', id), origin)
    // A resumed order keeps the lines and the note of its first attempt; they are built from the
    // kiosk's data only when there is no entry yet.
    const entry =
      entryOf('kiosk', id) ??
      newIntakeEntry({
        source: 'kiosk',
        id,
        items: buildKioskLines(order.items),
        note: [t('kiosk.order_note', { number: order_number }), trackerNote(tracker)]
          .filter(Boolean)
          .join(' · '),
        resolveAction: 'ack',
      })
    // Saved before anything is created. If the steps below fail, the next attempt finds the entry,
    // and automatic taking passes the order over.
    await hooks.save(entry)
    try {
      const done = await injectOrder(entry, {
        ...hooks,
        async createOrder({ note }, newId) {
          const created = await api.createOrder({
            id: newId,
            type: service === 'takeaway' ? 'takeaway' : 'counter',
            staff_id: staffId(),
            guests: 1,
            price_list: 1,
            customer_name: t('kiosk.customer', { number: order_number }),
            notes: note || null,
            origin,
            paid_by_card: isForRest(newId) ? null : cardOf(order),
          })
          return created.id
        },
        // A missing answer counts as not acknowledged, just like a refusal.
        resolve: async () => (await api.invoke('kiosk:ack', id))?.ok === true,
      })
      // `at` keeps the time of an earlier record, so resuming an order doesn't send it to the end
      // of the list, which is sorted by that time.
      const record: ToRingUp = {
        number: order_number,
        tracker,
        service,
        paid: order.paid_amount,
        card: payment.card_label,
        cardType: payment.card_type,
        kiosk: order.kiosk_name ?? '',
        localOrderId: done.localOrderId!,
        at: done.toRingUp?.at ?? Date.now(),
      }
      // The record is saved whether or not the kiosk side was reached, so the order can be rung up
      // in either case. Only its card waits for `resolved`.
      await hooks.save({ ...done, toRingUp: record })
      if (done.resolved) kioskBoard.remove(id)
    } catch (error) {
      console.error('[kiosk]', error)
      // Has to come before the check below, which reads the set: an automatic attempt on an order
      // taken elsewhere then stays silent, while a click on the card is still answered with a
      // message. Other failures are told in both cases.
      if (error instanceof TakenElsewhere) cookedElsewhere.add(id)
      if (!(byItself && cookedElsewhere.has(id))) tellIntakeFailed(error, t('kiosk.take_failed'))
    }
  })

/** The kiosk's terminal has charged the card: the payment takes that, and asks for no second one. */
const cardOf = ({ paid_amount, payment: { card_label, card_type } }: KioskOrder) => ({
  cents: toCents(paid_amount),
  cardLabel: [t('kiosk.media'), card_label].filter(Boolean).join(' · ').slice(0, 40),
  cardType: card_type ?? undefined,
})

/**
 * The cart is pointed at the order before the page changes, so that the payment page finds it
 * there when it opens.
 */
export function ringUpKioskOrder(go: (path: string) => void, taken: ToRingUp) {
  useCartStore.getState().setOrder(taken.localOrderId)
  go('/pos?pay=1')
}
