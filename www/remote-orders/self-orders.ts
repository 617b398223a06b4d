/*
 * Keeps the board of orders that guests placed from their tables and carries out the staff's
 * answer to them. Accepting reprices the lines, saves an intake entry, puts it into an order at
 * the till and then tells the source; the saved entry lets a later attempt continue where one
 * stopped. Loading the board repeats messages that the source hasn't confirmed and filters out
 * orders that are dealt with.
 */
import type { SelfOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { intakeKey } from '@zoltpos/pos-core/intake'
import { injectOrder, staffId, tellIntakeFailed, tillHooks } from '../intake/inject-order'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiError } from '../state/dialogs'
import { intakeEntryState, newIntakeEntry } from '../state/intake'
import { answerAgain, createBoard, entryOf, forgetStale } from './board'
import { repricedLines } from './repriced'

/** What the staff changed before they accepted it. */
type SelfOrderEdit = Pick<SelfOrder, 'items'> & { note: string }

const { t } = translator
/**
 * Kept in memory for as long as the page lives, so a rejected order stays off the board even if
 * the source still lists it.
 */
const rejected = new Set<string>()

const validated = (id: string) => api.invoke('selforder:resolve', id, 'validate')

export const selfBoard = createBoard<SelfOrder>(async () => {
  const answer = await api.invoke('selforder:pending')
  // Null tells a failed request apart from an empty list.
  if (!answer?.ok) return null
  const { orders } = answer
  for (const { id } of orders) {
    const entry = entryOf('self', id)
    // The order has gone to the kitchen but its source hasn't confirmed hearing so. It is told
    // again without waiting, so a slow answer doesn't hold up the board.
    if (entry?.fired && !entry.resolved) void answerAgain('self', id, () => validated(id))
  }
  await forgetStale('self', orders)
  return orders.filter(({ id }) => !rejected.has(id) && intakeEntryState(entryOf('self', id)) !== 'hide')
})

/** Into the table's open order, or a new one. Answers whether the order has left the board. */
export async function validateSelfOrder(order: SelfOrder, edit?: SelfOrderEdit): Promise<boolean> {
  let taken = false
  await selfBoard.act(order.id, async () => {
    const { id, table_id, table_name } = order
    const origin = { source: 'self' } as const
    try {
      // A saved entry goes before the edit: after an interrupted attempt the same items must
      // continue, not a second version of them.
      const entry = entryOf('self', id) ?? (await newEntry(id, edit ?? { ...order, note: order.note ?? '' }))
      // Unknown products or an empty order end here; the order stays on the board and the caller
      // gets false.
      if (!entry?.items.length) return
      const hooks = tillHooks(intakeKey('self', id), origin)
      // Saved before anything reaches the till, so an attempt that breaks off later leaves an
      // entry to resume from.
      await hooks.save(entry)
      await injectOrder(entry, {
        ...hooks,
        ...(table_id && {
          findExistingOrder: () => api.invoke('db:tables:take-over', table_id),
        }),
        async createOrder({ note }, newId) {
          const created = await api.createOrder({
            id: newId,
            type: table_id ? 'dine-in' : 'counter',
            table_id: table_id || null,
            table_label: table_name && `${t('selforder.table')} ${table_name}`,
            staff_id: staffId(),
            guests: 1,
            price_list: 1,
            notes: note || null,
            origin,
          })
          return created.id
        },
        resolve: async () => (await validated(id))?.ok === true,
      })
      selfBoard.remove(id)
      taken = true
    } catch (error) {
      console.error('[selforder]', error)
      tellIntakeFailed(error, t('selforder.validate_failed'))
    }
  })
  return taken
}

async function newEntry(id: string, { items: lines, note }: SelfOrderEdit) {
  // Uses price list 1, the same that `createOrder` gives to a new order.
  const { items, missing } = await repricedLines(lines, 1)
  // One unknown product stops the whole order, and the returned undefined tells the caller that
  // there is no entry.
  if (missing.length) return void uiError(t('selforder.unknown_products', { names: missing.join(', ') }))
  return newIntakeEntry({ source: 'self', id, items, note, resolveAction: 'validate' })
}

export const rejectSelfOrder = ({ id }: SelfOrder) =>
  selfBoard.act(id, async () => {
    // An order whose acceptance has begun may already be in the kitchen, so it can't be rejected
    // any more.
    if (entryOf('self', id)) return
    const answer = await api.invoke('selforder:resolve', id, 'reject').catch(() => null)
    if (!answer?.ok) {
      // A refusal that gives a reason is shown as taken elsewhere; no answer, or one without a
      // reason, as a plain failure.
      const isElsewhere = answer && 'reason' in answer
      return void uiError(t(isElsewhere ? 'tables.taken_elsewhere' : 'selforder.reject_failed'))
    }
    rejected.add(id)
    selfBoard.remove(id)
  })
