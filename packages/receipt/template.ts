import type { TicketLayout } from '@zoltpos/till/fiscal'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { BasketLine, Deductions } from './basket'
import type { VatRow } from './vat-table'

/** What a ticket is rendered from. */
export interface TicketContext {
  business_name?: string
  address?: string
  street_number?: string
  postal_code?: string
  city?: string
  phone?: string
  vat_number?: string
  logo_base64?: string | null
  pos_name?: string
  register_number?: number | null
  cashier_code?: string
  ticket_number?: number | string | null
  ticket_random_id?: number | null
  basket?: BasketLine[]
  basket_total?: number
  deductions?: Deductions
  vat_details?: VatRow[]
  payment_info?: string[]
  fiscal_info?: string[]
  payment_method?: string
  qr_url?: string | null
  timestamp?: Date
  payment_timestamp?: Date
  client?: TicketClient | null
  lang?: string
  /** Takes the layout over when a fiscal device signed the sale. */
  fiscal_compose?: TicketLayout
}

export interface TicketClient {
  name: string
  loyalty_points_before: number
  loyalty_points_after: number
}

export function renderTicket(_template: string, _context: TicketContext): TicketLine[] {
  throw new Error('not built: renderTicket')
}
