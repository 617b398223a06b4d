import type { DeliveryLine, DeliveryModifier, DeliveryOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { api } from '../shell/api'

/** As much of a platform's line as an article is found by. */
type Referring = Pick<DeliveryLine, 'name'> & Partial<Pick<DeliveryLine, 'pos_item_id'>>

interface Named {
  id: string
  name: string
}

interface Article extends Named {
  sku?: string | null
  barcode?: string | null
}

const normalizeMatchText = (text: string | null | undefined) => (text ?? '').trim().toLowerCase()

const sameName = (a: { name: string }, b: { name: string }) =>
  normalizeMatchText(a.name) === normalizeMatchText(b.name)

function productByPosItemId<P extends Article>(reference: string | null | undefined, products: P[]) {
  const wanted = normalizeMatchText(reference)
  if (!wanted) return undefined
  return products.find(({ id, sku, barcode }) =>
    [id, sku, barcode].some((code) => normalizeMatchText(code) === wanted),
  )
}

/** The reference counts only with its name, and a name only when a single article has it. */
export function matchDeliveryProduct<P extends Article>(line: Referring, products: P[]): P | undefined {
  const referred = productByPosItemId(line.pos_item_id, products)
  if (referred && sameName(referred, line)) return referred
  const named = products.filter((product) => sameName(product, line))
  return named.length === 1 ? named[0] : undefined
}

export const matchDeliveryCombo = <C extends Named>(line: Referring, combos: C[]): C | undefined => {
  const wanted = normalizeMatchText(line.pos_item_id)
  return combos.find((combo) => sameName(combo, line) && (!wanted || normalizeMatchText(combo.id) === wanted))
}

/** A reference leads to an article of another name: the platform's menu is not this till's. */
export const deliveryNamesMismatch = ({ lines }: { lines: readonly Referring[] }, products: Article[]) =>
  lines.some((line) => {
    const referred = productByPosItemId(line.pos_item_id, products)
    return referred !== undefined && !sameName(referred, line)
  })

/** The names that match nothing; somebody has to say their VAT. */
export const unmatchedDeliveryLines = (
  { lines }: { lines: readonly Referring[] },
  products: Article[],
  combos: Named[] = [],
): string[] => [
  ...new Set(
    lines
      .filter((line) => !matchDeliveryProduct(line, products) && !matchDeliveryCombo(line, combos))
      .map((line) => line.name),
  ),
]

export const modifierNotes = (modifiers: readonly DeliveryModifier[]): string[] =>
  modifiers.flatMap(({ name, qty, modifiers: own }) => [
    `+ ${qty > 1 ? `${qty}× ` : ''}${name}`,
    ...modifierNotes(own),
  ])

export const deliveryPlatformLabel = (platform: string) =>
  platform === 'ubereats' ? 'Uber Eats' : platform.charAt(0).toUpperCase() + platform.slice(1)

export const deliveryOrderNote = (
  {
    platform,
    display_id,
    note,
    cutlery_note,
  }: Pick<DeliveryOrder, 'platform' | 'display_id' | 'note' | 'cutlery_note'>,
  cutleryLabel: string,
) =>
  [
    `${deliveryPlatformLabel(platform)} #${display_id}`,
    note,
    cutlery_note && `${cutleryLabel} : ${cutlery_note}`,
  ]
    .filter(Boolean)
    .join(' · ')

/** The platform sends its courier when it hears that the food is ready, and hasn't yet. */
export const waitsForReadyStage = (order: DeliveryOrder) =>
  order.platform === 'deliveroo' &&
  Boolean(order.handled_here) &&
  ['accepted', 'confirmed'].includes(order.status) &&
  !['ready_for_collection', 'collected'].includes(order.prep_stage ?? '')

export async function setDeliveryPrepStage(id: string, stage: string): Promise<boolean> {
  const answer = await api.invoke('delivery:resolve', id, 'prep_stage', undefined, { stage })
  return answer?.ok === true
}

const dispatching = new Map<string, Promise<void>>()

/** The board and the shell's counter may both take the same order in; the second one waits for the first. */
export function dispatchDeliveryOrderOnce(orderId: string, inject: () => Promise<void>): Promise<void> {
  const running = dispatching.get(orderId)
  if (running) return running
  const mine = inject().finally(() => dispatching.delete(orderId))
  dispatching.set(orderId, mine)
  return mine
}

/** Journal keys that are being compared with the platform's list. */
export const deliveryReconcileInFlight = new Set<string>()
/** Orders accepted on a platform's own tablet that this till is taking over. */
export const tabletDeliveryInFlight = new Set<string>()
