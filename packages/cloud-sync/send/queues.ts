import type { WaitingKind } from '@zoltpos/pos-core/waiting-kinds'
import { catalogueQueue } from '../catalogue/catalog-outbox'
import { comboQueue } from '../catalogue/combos'
import type { Queue } from '../line/queue'
import { customerQueue } from '../people/customers'
import { loyaltyQueue } from '../people/loyalty'
import { timeclockQueue } from '../people/timeclock'
import { activityQueue } from '../receipts/activity'
import { cancellationQueue } from '../receipts/cancellations'
import { closureQueue } from '../receipts/closures'
import { emailQueue } from '../receipts/emails'
import { fdmJournalQueue } from '../receipts/fdm-journal'
import { flushIntegrityEvents } from '../receipts/integrity-events'
import { correctionQueue } from '../receipts/payment-corrections'
import { receiptQueue } from '../receipts/receipt-upload'
import { voidQueue } from '../receipts/receipt-voids'
import { floorQueue } from '../shop/floor'
import { syncPosSettings } from '../shop/shared-settings'
import { giftHoldQueue } from '../tenders/gift-holds'
import { giftRefundQueue } from '../tenders/gift-refunds'

/** What is sent and what still waits are both read from here. In the order of a pass. */
export const QUEUES: Record<WaitingKind, Queue[]> = {
  receipts: [receiptQueue],
  voids: [voidQueue],
  catalog: [catalogueQueue],
  cancellations: [cancellationQueue],
  closures: [closureQueue],
  loyalty: [loyaltyQueue],
  paymentCorrections: [correctionQueue],
  fdmJournal: [fdmJournalQueue],
  giftCards: [giftRefundQueue, giftHoldQueue],
  customers: [customerQueue],
  combos: [comboQueue],
  activity: [activityQueue],
  timeclock: [timeclockQueue],
  emails: [emailQueue],
  floor: [floorQueue],
}

type Exchange = Pick<Queue, 'name' | 'outbox' | 'send'>

/** Sent on request and by loops of their own. A local reset keeps the one and loses nothing of the other. */
export const EXCHANGES: Exchange[] = [
  { name: 'integrity', outbox: 'integrity', send: flushIntegrityEvents },
  { name: 'settings', outbox: 'settings', send: syncPosSettings },
]
