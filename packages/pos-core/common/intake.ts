/** Where orders come from that nobody rang up at this till. */
export type IntakeSource = 'delivery' | 'kiosk' | 'online' | 'self'

/** A line of an order that was placed elsewhere. */
export interface IntakeItem {
  product_id: string
  name: string
  qty: number
  unit_price: number
  vat_rate: number
  note?: string
  /** The place, in the same list, of the line that this one belongs to. */
  parent?: number
  combo_id?: string | null
  variant_id?: string | null
  variant_name?: string | null
}

/** How far an order from outside has come into this till. */
export interface IntakeEntry {
  source: IntakeSource
  items: IntakeItem[]
  note: string
  localOrderId: string | null
  /** What its own order is called. It follows from the order outside: taken in twice, it is there already. */
  newOrderId: string
  /** The lines went into an order that was there before. */
  onExistingOrder: boolean
  /** So many lines, from the front, are added. */
  itemsAdded: number
  lineIds?: (string | null)[]
  /** The kitchen has it. */
  fired: boolean
  /** What its source is told at the end. */
  resolveAction: string
  pickupAt: string | null
  /** Its source knows. */
  resolved: boolean
  at: number
  /** Deliveries: somebody chose the VAT of lines that no article matches. */
  vatConfirmed?: boolean
  /** Deliveries: so many of the platform's fees are on the bill. */
  feesDone?: number
  /** Deliveries: all of them are. */
  feesAdded?: boolean
  /** What became of its order, as the till knows it whenever it is asked. */
  outcome?: Outcome | null
  /** Its receipt was cancelled alone: the guest still gets his food, on another one. */
  staysOutside?: boolean
  /** Deliveries: the cashier has read that the platform, or the till, called it off. */
  told?: boolean
  /** Kiosks: it is paid, was taken over and waits for its receipt. */
  toRingUp?: ToRingUp | null
}

/** `moved`: its lines are on another bill, or parked. */
export type Outcome = 'ready' | 'sold' | 'cancelled' | 'moved'

export interface ToRingUp {
  number: string | number
  tracker: string | null
  service: string
  paid: number
  card: string | null
  cardType: string | null
  kiosk: string
  localOrderId: string
  at: number
}

export const intakeKey = (source: IntakeSource, id: string) => `${source}:${id}`
