import { insertBeforeCut } from '@zoltpos/receipt/template'
import type { TextLine, TicketLine } from '@zoltpos/till/ticket-line'
import type { ComandaLabels } from './labels'

export interface ComandaItem {
  id?: string | null
  /** The line that this one is added to. */
  parent_item_id?: string | null
  name: string
  qty: number
  notes?: string | null
  course?: number | null
  /** What a menu consists of. */
  combo_components?: readonly string[]
  /** What it was, where that isn't plain. */
  before?: string
}

interface Comanda {
  station: string
  /** Who and where: table, customer, cashier, time. */
  header: string
  items: readonly ComandaItem[]
  labels: ComandaLabels
  courseName: (course: number) => string
  /** Adds to a ticket that the kitchen already has. */
  suite?: boolean
  /** Tells how dishes are now that the kitchen already has. */
  change?: boolean
  /** Nobody makes these any more. */
  gone?: boolean
}

/** A kitchen ticket, written to be read from a rail across a hot kitchen. */
export function buildComandaLines({
  station,
  header,
  items,
  labels,
  courseName,
  suite,
  change,
  gone,
}: Comanda): TicketLine[] {
  const title = station === 'bar' ? labels.bar : labels.kitchen
  const lines: TicketLine[] = [
    { kind: 'text', text: `  ${title}  `, align: 'C', bold: true, size: 'xlarge', invert: true },
  ]
  if (suite) lines.push(banner(`>> ${labels.suite} <<`))
  if (change || gone)
    lines.push(banner(`>> ${gone ? labels.gone : labels.change} <<`), {
      kind: 'text',
      text: gone ? labels.notWanted : labels.nothingMore,
      align: 'C',
      bold: true,
    })
  lines.push(
    { kind: 'separator' },
    { kind: 'text', text: header, align: 'C', bold: true },
    { kind: 'separator' },
  )

  const ids = new Set(items.map((item) => item.id).filter(Boolean))
  const top = items.filter((item) => !item.parent_item_id || !ids.has(item.parent_item_id))
  let course: number | undefined
  for (const item of top.toSorted((a, b) => (a.course ?? 0) - (b.course ?? 0))) {
    if (typeof item.course === 'number' && item.course !== course) {
      course = item.course
      lines.push(banner(`-- ${courseName(course)} --`))
    }
    const addOns = item.id ? items.filter((other) => other.parent_item_id === item.id) : []
    lines.push(...itemLines(item, addOns), { kind: 'feed', lines: 1 })
  }
  lines.push({ kind: 'feed', lines: 1 }, { kind: 'cut' })
  return lines
}

/** What holds for the whole order stands below its lines. */
export const withNote = (lines: TicketLine[], note: string | null | undefined): TicketLine[] =>
  note ? insertBeforeCut(lines, [detail(note), { kind: 'feed', lines: 1 }]) : lines

/** Whoever takes it for a new order makes everything twice. */
export const markAgain = ([title, ...lines]: TicketLine[], { again }: ComandaLabels): TicketLine[] => [
  ...(title ? [title] : []),
  banner(`>> ${again} <<`),
  ...lines,
]

/** A delivery's note is its number, and so is the name of its customer. */
export const orderNote = (order: { notes: string | null; customer_name: string | null }) =>
  order.notes === order.customer_name ? null : order.notes?.trim() || null

const banner = (text: string): TextLine => ({ kind: 'text', text, align: 'C', bold: true, size: 'large' })

const detail = (text: string): TextLine => ({ kind: 'text', text, align: 'L', bold: true, size: 'large' })

const itemLines = (
  { name, qty, notes, combo_components, before }: ComandaItem,
  addOns: ComandaItem[],
): TextLine[] => [
  { kind: 'text', text: `${qty} x ${name}`, align: 'L', bold: true, size: 'xlarge' },
  ...(combo_components ?? []).map((component) => detail(` > ${component}`)),
  ...comandaMods(notes).map((mod) => detail(` - ${mod}`)),
  ...addOns.map((addOn) => detail(` - ${counted(addOn.qty, addOn.name, qty)}`)),
  ...(before ? [detail(`   ${before}`)] : []),
]

/** "2 x + Olives". A single one goes without saying, unless there are several dishes: it isn't for all of them. */
export function counted(qty: number, name: string, dishes: number): string {
  const units = Math.round(qty * 1000) / 1000
  return units > 1 || (units === 1 && dishes > 1) ? `${units} x ${name}` : name
}

/** The single wishes of a line's notes. */
export const comandaMods = (notes: string | null | undefined): string[] =>
  (notes ?? '')
    .split(/[•;\n]/)
    .map((mod) => mod.trim())
    .filter(Boolean)
