import type { FdmOutcome, RtOutcome } from '@zoltpos/till/fiscal'

/** What the till answers when a sale has its receipt. */
export interface CreatedReceipt {
  ok?: undefined
  reason?: undefined
  id: string
  receipt_number: number
  /** As it stands on the ticket. */
  paper_number: number
  fiscal_status: string
  fiscal_document_id?: string
  fdm: FdmOutcome | null
  rt: RtOutcome | null
}
