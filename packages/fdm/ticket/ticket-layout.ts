/*
 * Merges a shop's ticket template with the prescribed blocks. Template lines that stand for a
 * block are first replaced by marks, and missing blocks get marks beside their neighbours. Signed
 * numbers and times are filled in next, then the caller's `render` turns the text into lines, and
 * last the marks among these are exchanged for the real block lines. The marks must therefore come
 * through `render` as plain text lines, unchanged at their start.
 */
import type { TicketLayout } from '@zoltpos/till/fiscal'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import { BLOCKS, type Block, needsNotValid } from './ticket-blocks'
import { beMentions } from './ticket-labels'
import type { BeTicket } from './ticket-model'
import { beDateTime, notValid } from './ticket-text'

/** A line of the shop's template with one of these stands for the block. */
const ANCHORS: Record<Block, string[]> = {
  identity: ['%name%', '%address%', '%nbr%', '%postal_code%', '%city%', '%vat%', '%tva%'],
  basket: ['%basket%', '%basket_section%'],
  total: ['%total%', '%basket_total%'],
  payments: ['%payement_media%', '%payement_information%'],
  vat: ['%tva_details%'],
  fdm: ['%fiscal_information%', '%qr_url%', '%qr_hint%'],
}
/**
 * The prescribed order, taken from the keys of `BLOCKS`.
 */
const ORDER = Object.keys(BLOCKS) as Block[]
// Passes through the shop's template as a line of text.
const MARK = '\u0001BE:'

/** The shop's template with the prescribed blocks in the places of its own, and the missing ones beside them. */
export const composeBeTicket =
  (ticket: BeTicket): TicketLayout =>
  (template, render) => {
    // The signed values go in before `render`, which then finds those placeholders already filled.
    const lines = render(signedValues(anchorBeTemplate(template), ticket)).flatMap((line): TicketLine[] => {
      if (line.kind === 'text' && line.text.startsWith(MARK)) {
        return BLOCKS[line.text.slice(MARK.length) as Block](ticket)
      }
      // Cuts and QR codes of the template are dropped, as the ticket ends with its own cut. The QR
      // code of the `fdm` block isn't affected, since block lines are returned above.
      return line.kind === 'cut' || line.kind === 'qrcode' ? [] : [line]
    })
    return [
      ...collapseSeparators(lines),
      ...(needsNotValid(ticket)
        ? [{ kind: 'feed', lines: 1 } as const, notValid(beMentions(ticket.language))]
        : []),
      { kind: 'feed', lines: 2 },
      { kind: 'cut' },
    ]
  }

export function anchorBeTemplate(template: string): string {
  // The QR section can span several lines, so it is folded into one anchor before the text is
  // split.
  const kept = template
    .replace(/%if_qr%[\s\S]*?%end_qr%/gi, '%fiscal_information%')
    .split(/\r?\n/)
    .filter((line) => !/^<cut\s*\/?>$/i.test(line.trim()))
  const placed = new Set<Block>()
  const lines = kept.flatMap((line) => {
    const block = blockOf(line)
    if (!block) return [line]
    // A block may have many anchor lines, such as name and address. The first one sets the place
    // and the rest vanish, along with any other text on them.
    if (placed.has(block)) return []
    placed.add(block)
    return [MARK + block]
  })
  // A missing block goes right after the nearest earlier block that is placed, else right before
  // the nearest later one, else to the end. With only basket and total in the template, identity
  // lands above basket, and payments below total.
  ORDER.forEach((block, at) => {
    if (placed.has(block)) return
    const before = ORDER.slice(0, at).findLast((other) => placed.has(other))
    const after = ORDER.slice(at + 1).find((other) => placed.has(other))
    const index = before
      ? lines.indexOf(MARK + before) + 1
      : after
        ? lines.indexOf(MARK + after)
        : lines.length
    lines.splice(index, 0, MARK + block)
    // Counts as placed from here on, so the next missing block lines up behind it: vat after
    // payments, then fdm after vat.
    placed.add(block)
  })
  return lines.join('\n')
}

function blockOf(line: string): Block | undefined {
  const text = line.trim().toLowerCase()
  if (/^<qr\s/.test(text) || text.includes('scannez le qr')) return 'fdm'
  // A line with anchors of several blocks goes to the first of them in `ORDER`.
  return ORDER.find((block) => ANCHORS[block].some((variable) => text.includes(variable)))
}

/** The ticket's number and time are the signed ones, also where the shop's own lines show them. */
function signedValues(template: string, { row: { input } }: BeTicket): string {
  // Template dates are written with slashes: "30.03.2025 14:05" gives 30/03/2025 and 14:05.
  const [date = '', time = ''] = beDateTime(input.posDateTime).replaceAll('.', '/').split(' ')
  const number = String(input.posFiscalTicketNo)
  return template
    .replace(/%(ticket_number|nb_ticket)%/gi, number)
    .replace(/%DD\/MM\/YYYY%/gi, date)
    .replace(/%HH:MM%/gi, time)
    .replace(/%date_time_of_payement%/gi, `${date} ${time}`.trim())
}

function collapseSeparators(lines: readonly TicketLine[]): TicketLine[] {
  // Keeps the first separator of a run, and none at the very top. Blocks bring their own, which
  // may meet one of the template.
  const shown = lines.filter(
    ({ kind }, at) => kind !== 'separator' || (at > 0 && lines[at - 1]?.kind !== 'separator'),
  )
  while (shown.at(-1)?.kind === 'separator') shown.pop()
  return shown
}
