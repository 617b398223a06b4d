/*
 * Builds the blocks of a Belgian ticket as printable lines, each from the same `BeTicket`. A block
 * is a pure function of that ticket, and may be empty where the kind of ticket has no use for it.
 * Sales and refunds count as VAT tickets; the other kinds are titled pro forma and go without
 * payments, VAT table, short signature and QR code. The layout looks the blocks up by name in
 * `BLOCKS` and puts their lines into the shop's template.
 */
import { centred, decimals } from '@zoltpos/receipt/text'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { beMentions } from './ticket-labels'
import type { BeTicket } from './ticket-model'
import {
  beDateTime,
  fdmRefLines,
  heading,
  qtyText,
  separator,
  strong,
  text,
  twoCol,
  vatRow,
} from './ticket-text'

const isVatTicket = ({ kind }: BeTicket) => kind === 'sale' || kind === 'refund'

/**
 * A training sale is titled as a VAT ticket and still needs the notice, so the kind alone doesn't
 * decide.
 */
export const needsNotValid = (ticket: BeTicket) => ticket.row.training || !isVatTicket(ticket)

/**
 * The warnings come above the title and the subtitles below it: a copied training refund shows
 * training, copy, VAT ticket, refund. The VAT and establishment numbers come from the signed
 * input, not from today's settings.
 */
function identity(ticket: BeTicket): TicketLine[] {
  const { kind, row, shop, copy, language } = ticket
  const mentions = beMentions(language)
  const title = isVatTicket(ticket) ? mentions.vat_ticket : mentions.pro_forma
  return [
    ...(row.simulated ? [strong(mentions.simulation)] : []),
    ...(row.training ? [heading(mentions.training)] : []),
    ...(copy ? [heading(mentions.copy)] : []),
    heading(title),
    ...(kind === 'refund' ? [strong(mentions.refund)] : []),
    ...(kind === 'prebill' ? [strong(mentions.provisional_bill)] : []),
    { kind: 'feed', lines: 1 },
    strong(shop.commercialName),
    centred(`${mentions.legal_name}: ${shop.legalName}`),
    ...shop.address.map((line) => centred(line)),
    centred(`${mentions.vat_no}: ${row.input.vatNo}`),
    centred(`${mentions.est_no} ${row.input.estNo}`),
  ]
}

/**
 * Price changes repeat the VAT label of their article, while the articles of a menu show their
 * own, as they may differ.
 */
function basket({ lines }: BeTicket): TicketLine[] {
  return lines.flatMap(({ qty, name, price, label, changes, subs }) => [
    twoCol(`${qtyText(qty)}  ${name}`, `${decimals(price)}  ${label}`),
    ...changes.map((change) => twoCol(`    ${change.name}`, `${decimals(change.amount)}  ${label}`)),
    ...subs.map((sub) =>
      twoCol(`    ${qtyText(sub.qty)} ${sub.name}`, `${decimals(sub.amount)}  ${sub.label}`),
    ),
  ])
}

const total = ({ row, language }: BeTicket): TicketLine[] => [
  separator,
  twoCol(`${beMentions(language).total} :`, `EUR ${decimals(row.input.transaction?.transactionTotal)}`),
]

/**
 * An empty list gives no lines at all, so that no heading stands alone.
 */
function payments(ticket: BeTicket): TicketLine[] {
  if (!isVatTicket(ticket) || ticket.payments.length === 0) return []
  return [
    text(`${beMentions(ticket.language).payment} :`),
    ...ticket.payments.map(({ name, amount }) => twoCol(`  ${name}`, decimals(amount))),
  ]
}

function vat(ticket: BeTicket): TicketLine[] {
  if (!isVatTicket(ticket) || ticket.vat.length === 0) return []
  return [separator, text(beMentions(ticket.language).vat_head), ...ticket.vat.map(vatRow)]
}

function fdm(ticket: BeTicket): TicketLine[] {
  const { row, user, language, origin, copy } = ticket
  const { input, result } = row
  const mentions = beMentions(language)
  // "30.03.2025 14:05" becomes a date on the left and a time on the right. A stamp in another form
  // stays whole on the left if it has no blank.
  const [date = '', time = ''] = beDateTime(input.posDateTime).split(' ')
  // Ticket number 42 prints as 000042; one of more than six digits is printed in full.
  const facts = [
    [mentions.terminal, input.terminalId],
    [mentions.ticket_no, String(input.posFiscalTicketNo).padStart(6, '0')],
    [mentions.pos_serial, input.posId],
    [mentions.device, input.deviceId],
    [mentions.user, user],
    [mentions.software, input.posSwVersion],
  ]
  // False for tickets that are no VAT tickets, and empty without a URL; either way the QR line is
  // left out below.
  const qr = isVatTicket(ticket) && result.verificationUrl
  return [
    separator,
    twoCol(date, time),
    ...facts.map(([name, value]) => text(`${name}: ${value}`)),
    separator,
    strong(mentions.fdm_info),
    ...fdmRefLines(result.fdmRef, isVatTicket(ticket) ? result.shortSignature : null),
    ...(result.footer ?? []).map((line) => centred(line)),
    ...(origin ? [text(`${mentions.fdm_origin} :`, true), ...fdmRefLines(origin)] : []),
    ...(copy
      ? [
          separator,
          strong(mentions.copy_ticket),
          centred(`${mentions.copy_made} ${beDateTime(copy.posDateTime)}`),
          ...fdmRefLines(copy.ref),
        ]
      : []),
    ...(qr ? [{ kind: 'qrcode', data: qr, size: 6 } as const] : []),
  ]
}

/** What the law wants on every ticket, in the order that it wants. */
export const BLOCKS = { identity, basket, total, payments, vat, fdm }

/**
 * The order of the keys in `BLOCKS` matters too: the layout places blocks that a template lacks by
 * it.
 */
export type Block = keyof typeof BLOCKS
