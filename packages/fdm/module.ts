/*
 * Builds the object through which the till reaches Belgian fiscal signing, reports and tickets;
 * its members share one till and hand the work to the functions of the journal, reports and ticket
 * folders. Signings of tickets, orders and cash come back as an outcome, or as null where no event
 * came of them. Those that a failure must undo also pass through orTakenBack, which changes the
 * errand's trail before the error goes on. Work and report signings are returned just as their
 * functions give them.
 */
import { beSceActive } from '@zoltpos/fiscal-engine/devices'
import { type Errand, noteTrail } from '@zoltpos/local-db/errands'
import type { BelgianModule, FdmOutcome } from '@zoltpos/till/fiscal'
import { printLanguage } from './device/config'
import { type Journalled, saleEventOf } from './journal/journal'
import {
  fdmCancelOrder,
  fdmGiveUpRest,
  fdmSignMove,
  fdmSignPreBill,
  fdmSyncOrder,
  fdmVatOwed,
} from './journal/order-signing'
import {
  fdmSignCashMovement,
  fdmSignCopy,
  fdmSignDrawerOpen,
  fdmSignOrderCopy,
  fdmSignPaymentCorrection,
  fdmSignRefund,
  fdmSignWork,
  fdmWorthsSigned,
} from './journal/other-events'
import { outcomeOf } from './journal/outcome'
import { fdmSignSale } from './journal/sale-signing'
import { replay } from './journal/settling'
import { beReportLines } from './reports/report-lines'
import { fdmSignAutoZ, fdmSignReports } from './reports/reports'
import { isTerminal } from './role'
import { beMentions } from './ticket/ticket-labels'
import { composeBeTicket } from './ticket/ticket-layout'
import { beTicketFromEvent } from './ticket/ticket-model'
import { notValid } from './ticket/ticket-text'
import type { FdmTill } from './till'
import { inModuleTurn } from './turn'

/**
 * Null passes through, so a caller can tell "nothing signed" from a failure, which comes as a
 * rejection.
 */
const outcome = async (signed: Promise<Journalled | null>): Promise<FdmOutcome | null> => {
  const event = await signed
  return event && outcomeOf(event)
}

/**
 * Who hears that it failed gives out no ticket and no money and moves no guest, and needn't come back: should the module
 * have signed, that is taken back before the next event.
 */
const orTakenBack = async ({ db }: FdmTill, { id }: Errand, signed: Promise<Journalled | null>) => {
  try {
    // The await has to stay: returning the bare promise would leave the try block before it
    // settles, and the catch would miss its rejection.
    return await outcome(signed)
  } catch (error) {
    // The error is thrown on after the trail is set to null, so the caller still sees the signing
    // as failed.
    db.write((tx) => noteTrail(tx, id, null))
    throw error
  }
}

/** The Belgian fiscal data module behind the till's door. */
export function belgianModule(till: FdmTill): BelgianModule {
  // When no ticket can be built, what beTicketFromEvent gave is returned as it is and nothing is
  // composed.
  const layoutOf = (eventId: string | null, copyEventId: string | null = null) => {
    const ticket = beTicketFromEvent(till, eventId, copyEventId)
    return ticket && composeBeTicket(ticket)
  }
  return {
    // Replay is handed over, not called, so that inModuleTurn decides when it runs.
    settle: () => inModuleTurn(till, replay),
    signSale: (sale, errand) => orTakenBack(till, errand, fdmSignSale(till, sale, errand)),
    signRefund: (refund, errand) => orTakenBack(till, errand, fdmSignRefund(till, refund, errand)),
    signPaymentCorrection: (correction, errand) =>
      outcome(fdmSignPaymentCorrection(till, correction, errand)),
    signCashMovement(movement, errand) {
      const signed = fdmSignCashMovement(till, movement, errand)
      // Signing has already been started here; the order id only decides how a failure is handled.
      // A movement without an order leaves its errand's trail alone.
      return movement.orderId ? orTakenBack(till, errand, signed) : outcome(signed)
    },
    signDrawerOpen: (staffId) => outcome(fdmSignDrawerOpen(till, staffId)),
    syncOrder: (orderId, staffId) => outcome(fdmSyncOrder(till, orderId, staffId)),
    cancelOrder: (orderId, staffId) => outcome(fdmCancelOrder(till, orderId, staffId)),
    giveUpRest: (orderId, staffId) => outcome(fdmGiveUpRest(till, orderId, staffId)),
    signOrderCopy: (orderId, staffId) => outcome(fdmSignOrderCopy(till, orderId, staffId)),
    signTableMove: (move, errand) => orTakenBack(till, errand, fdmSignMove(till, move, errand)),
    signWork: (staffId, kind, errand) => fdmSignWork(till, staffId, kind, errand),
    signReports: (kind, options) => fdmSignReports(till, kind, options),
    signAutoZ: (day) => fdmSignAutoZ(till, day),
    signCopy: (receiptId, staffId) => outcome(fdmSignCopy(till, receiptId, staffId)),
    signPreBill: (orderId, staffId) => outcome(fdmSignPreBill(till, orderId, staffId)),
    vatOwed: (orderId) => (beSceActive(till.db) ? fdmVatOwed(till, orderId) : null),
    isTerminal: () => isTerminal(till.db),
    worthsSigned: (receiptId, lines) => fdmWorthsSigned(till, receiptId, lines),
    // The receipt is first resolved to the event of its sale, since tickets are built from events.
    receiptLayout: (receiptId, copyEventId) => layoutOf(saleEventOf(till.db, receiptId), copyEventId),
    eventLayout: (eventId) => layoutOf(eventId),
    reportLines: (turnoverEventId, userEventId) => beReportLines(till, turnoverEventId, userEventId),
    // A list in both cases, empty while beSceActive is false, so callers need no null check.
    notValidMention: () => (beSceActive(till.db) ? [notValid(beMentions(printLanguage(till.settings)))] : []),
  }
}
