import type { TicketLayout } from '@zoltpos/till/fiscal'
import type { TextLine, TicketLine } from '@zoltpos/till/ticket-line'
import { type BasketLine, type Deductions, renderBasket, renderDeductions } from './basket'
import { ticketLabels } from './labels'
import { varValues } from './template-values'
import { centred } from './text'
import { type VatRow, vatDetailsLines } from './vat-table'

/** What a ticket is rendered from. */
export interface TicketContext {
  business_name?: string
  address?: string
  street_number?: string
  postal_code?: string
  city?: string
  phone?: string
  vat_number?: string
  /** A PNG. */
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
  voided?: boolean
  /** Takes the layout over when a fiscal device signed the sale. */
  fiscal_compose?: TicketLayout
}

export interface TicketClient {
  name: string
  loyalty_points_before: number
  loyalty_points_after: number
}

/** The shop's template with a ticket's values in it, as blocks for paper or a PDF. */
export function renderTicket(template: string, context: TicketContext): TicketLine[] {
  const lines = ticketLines(template, context)
  return context.voided ? underBanner(lines, ticketLabels(context.lang).void) : lines
}

function ticketLines(template: string, context: TicketContext): TicketLine[] {
  const { fiscal_compose, ...plain } = context
  if (fiscal_compose) return fiscal_compose(template, (text) => ticketLines(text, plain))
  const text = dropEmptyVarLines(legacyLiterals(expandConditionals(template, plain)), plain)
  const hint = varValues(plain)['%qr_hint%']
  return parseTemplate(substituteVars(text, plain, guard), plain)
    .map(unguardLine)
    .map((line) => (line.kind === 'text' && line.text === hint ? { ...line, readsCode: true } : line))
}

function expandConditionals(text: string, context: TicketContext): string {
  const keep = (shown: boolean) => (_: string, inner: string) => (shown ? inner : '')
  return text
    .replace(/%if_card_member_present%([\s\S]*?)%end_card_member_present%/g, keep(!!context.client))
    .replace(/%if_qr%([\s\S]*?)%end_qr%/g, keep(!!context.qr_url))
}

const LEGACY = [
  ['Ticket en ligne — scannez le QR', '%qr_hint%'],
  ['Ticket en ligne - scannez le QR', '%qr_hint%'],
  ['THANKS FOR YOUR PURCHASES! See you soon!', '%thanks%'],
  ['Merci de votre visite !', '%thanks%'],
  ['Client : %client_name%', '%client_lbl% : %client_name%'],
  ['Points : %nb_fid_client_before%', '%points_lbl% : %nb_fid_client_before%'],
] as const

/** Old templates hold these texts in one language; as variables they speak the customer's. */
const legacyLiterals = (text: string): string =>
  LEGACY.reduce((result, [old, variable]) => result.replaceAll(old, variable), text)

const BLOCKS = /^%(basket|basket_section|logo|fiscal_information|payement_information|tva_details)%$/
const SEPARATOR = /^%(.)-separator%$/u

/** Drops a line such as "Tel : %tel%" when nothing would stand in it. */
function dropEmptyVarLines(text: string, context: TicketContext): string {
  const values = varValues(context)
  const stays = (line: string) => {
    const trimmed = line.trim()
    if (!trimmed || BLOCKS.test(trimmed) || SEPARATOR.test(trimmed) || trimmed.startsWith('<qr ')) return true
    const known = (trimmed.match(/%[\w:/]+%/g) ?? []).filter((token) => Object.hasOwn(values, token))
    return known.length === 0 || known.some((token) => values[token]?.trim())
  }
  return text.split(/\r?\n/).filter(stays).join('\n')
}

/** `write` gives a value the form in which it goes into the text. */
function substituteVars(text: string, context: TicketContext, write = (value: string) => value): string {
  let result = text
  for (const [name, value] of Object.entries(varValues(context))) {
    result = result.replaceAll(name, () => write(value))
  }
  return result
}

// A customer may be called "<b>" and a shop 50 "%": in a value these signs are letters. While the template is
// read they are code points that no text contains.
const SIGNS = '<>"%\r\n'
const STAND_INS = '\uFDD0\uFDD1\uFDD2\uFDD3\uFDD4\uFDD5'
const guard = (value: string) => value.replace(/[<>"%\r\n]/g, (sign) => STAND_INS.charAt(SIGNS.indexOf(sign)))
const unguard = (text: string) =>
  text.replace(/[\uFDD0-\uFDD5]/g, (standIn) => SIGNS.charAt(STAND_INS.indexOf(standIn)))

function unguardLine(line: TicketLine): TicketLine {
  switch (line.kind) {
    case 'text':
      return { ...line, text: unguard(line.text) }
    case 'two-col':
      return { ...line, left: unguard(line.left), right: unguard(line.right) }
    case 'qrcode':
      return { ...line, data: unguard(line.data) }
    default:
      return line
  }
}

function parseTemplate(text: string, context: TicketContext): TicketLine[] {
  const basket = [...renderBasket(context.basket), ...renderDeductions(context)]
  const blocks: TicketLine[] = []
  for (const each of text.split(/\r?\n/)) {
    const line = each.trimEnd()
    if (!line.trim()) continue
    const special = directive(line.trim(), context, basket) ?? tag(line, context)
    if (special) {
      blocks.push(...special)
      continue
    }
    const parsed = parseInline(line)
    // Blank lines at the head of a ticket would only waste paper.
    if (parsed.text.trim() || blocks.length > 0) blocks.push({ kind: 'text', ...parsed })
  }
  return blocks
}

function directive(line: string, context: TicketContext, basket: TicketLine[]): TicketLine[] | null {
  switch (line) {
    case '%basket%':
    case '%basket_section%':
      return basket
    case '%logo%':
      return image(context.logo_base64)
    case '%fiscal_information%':
      return (context.fiscal_info ?? []).map((text) => centred(text))
    case '%tva_details%':
      return vatDetailsLines(context)
    case '%payement_information%':
      return (context.payment_info ?? []).map((text) => centred(text))
  }
  const [, char] = SEPARATOR.exec(line) ?? []
  return char ? [{ kind: 'separator', char }] : null
}

const image = (base64?: string | null): TicketLine[] => (base64 ? [{ kind: 'image', base64 }] : [])

function tag(line: string, context: TicketContext): TicketLine[] | null {
  if (/^<hr ?\/?>$/i.test(line)) return [{ kind: 'separator' }]
  if (/^<feed ?\/?>$/i.test(line)) return [{ kind: 'feed' }]
  if (/^<cut ?\/?>$/i.test(line)) return [{ kind: 'cut' }]
  const picture = /^<img(?:\s+base64="([^"]*)")?\s*\/?>/i.exec(line)
  if (picture) return image(picture[1] || context.logo_base64)
  const code = /^<qr\s+data="([^"]+)"\s*\/?>/i.exec(line)
  if (code) return [{ kind: 'qrcode', data: code[1]!, size: 6 }]
  const columns = /^<two\s+left="([^"]*)"\s+right="([^"]*)"\s*\/?>/i.exec(line)
  if (columns) return [{ kind: 'two-col', left: stripTags(columns[1]!), right: stripTags(columns[2]!) }]
  return null
}

type InlineText = Required<Pick<TextLine, 'text' | 'align' | 'bold' | 'underline' | 'size'>>

/** Tags around a whole line style it; all others are dropped. */
function parseInline(line: string): InlineText {
  const result: InlineText = { text: line.trim(), align: 'L', bold: false, underline: false, size: 'normal' }
  for (;;) {
    const [, name, inner] = /^<(c|r|l|large|b|u|i)>([\s\S]*)<\/\1>$/i.exec(result.text) ?? []
    if (name === undefined || inner === undefined) break
    result.text = inner
    Object.assign(result, STYLES[name.toLowerCase()])
  }
  return { ...result, text: stripTags(result.text) }
}

const STYLES: Record<string, Partial<InlineText>> = {
  c: { align: 'C' },
  r: { align: 'R' },
  l: { align: 'L' },
  large: { size: 'large' },
  b: { bold: true },
  // Printers have no italics.
  i: { bold: true },
  u: { underline: true },
}

const stripTags = (text: string): string => text.replace(/<\/?[a-z][^>]*>/gi, '')

/** Puts blocks in front of the final cut, or at the end of a ticket that has none. */
export function insertBeforeCut(lines: readonly TicketLine[], extra: readonly TicketLine[]): TicketLine[] {
  const cut = lines.findLastIndex(({ kind }) => kind === 'cut')
  const at = cut < 0 ? lines.length : cut
  return [...lines.slice(0, at), ...extra, ...lines.slice(at)]
}

export const banner = (text: string): TicketLine[] => [
  centred(text, { bold: true, size: 'large' }),
  { kind: 'feed', lines: 1 },
]

/** A ticket that says at its head and at its end what it is. */
export const underBanner = (lines: readonly TicketLine[], text: string): TicketLine[] => [
  ...banner(text),
  ...insertBeforeCut(lines, [{ kind: 'separator' }, ...banner(text)]),
]
