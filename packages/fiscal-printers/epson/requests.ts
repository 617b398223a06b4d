/*
 * Builds the XML bodies for the Epson printer: a receipt from a sale, the X and Z reports, the
 * drawer and the state query. Small helpers nest elements inside a SOAP envelope, and amounts and
 * quantities are written with a fixed number of decimals. A receipt keeps the order begin, items,
 * payments, end.
 */
import { r2, toCents } from '@zoltpos/pos-core/money'
import { epsonPaymentType, normalizeMedia } from '@zoltpos/pos-core/payments'
import { xmlText } from '@zoltpos/pos-core/xml'
import type { RtPayment, RtSale, RtSaleItem } from '../client'
import { departmentForVatRate } from '../departments'
import { inOnePiece, isOnePiece } from '../one-piece'

/** The commands that the printer takes, each as the body of one request. */

type Attributes = Record<string, string | number>

/**
 * Attribute values are escaped here, but children are joined as they come, so they must be markup
 * that this function made.
 */
function element(name: string, attributes: Attributes = {}, children: string[] = []): string {
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${xmlText(String(value))}"`)
  const start = `<${name}${written.join('')}`
  return children.length > 0 ? `${start}>${children.join('')}</${name}>` : `${start} />`
}

const request = (command: string, children: string[]) =>
  `<?xml version="1.0" encoding="utf-8"?>${element(
    's:Envelope',
    { 'xmlns:s': 'http://schemas.xmlsoap.org/soap/envelope/' },
    [element('s:Body', {}, [element(command, {}, children)])],
  )}`

const money = (euros: number) => r2(euros).toFixed(2)
/**
 * Thousandths are the finest step: 1.23456 is sent as "1.235".
 */
const quantity = (qty: number) => (Math.round(qty * 1000) / 1000).toFixed(3)

export function fiscalReceipt({ items, payments, operator = '1' }: RtSale): string {
  return request('printerFiscalReceipt', [
    element('beginFiscalReceipt', { operator }),
    ...items.flatMap((item) => itemElements(item, operator)),
    ...payments.map((payment, index) => paymentElement(payment, index, operator)),
    element('endFiscalReceipt', { operator }),
  ])
}

function itemElements(item: RtSaleItem, operator: string): string[] {
  const { vatRate, discount = 0 } = item
  // An item that the printer would multiply to another amount goes through inOnePiece first, and
  // name, quantity and price are then all taken from that result.
  const { name, qty, unitPrice } = multiplies(item) ? item : inOnePiece(item)
  const sold = element('printRecItem', {
    operator,
    description: name,
    quantity: quantity(qty),
    unitPrice: money(unitPrice),
    department: item.department ?? departmentForVatRate(vatRate),
    justification: 1,
  })
  // The adjustment has to follow its own item directly; a discount of zero or less adds no
  // element.
  if (discount <= 0) return [sold]
  const off = { description: 'Sconto', amount: money(discount), adjustmentType: 0, justification: 1 }
  return [sold, element('printRecItemAdjustment', { operator, ...off })]
}

/** The printer multiplies by itself, with whole cents: a price for each gram gives another amount. */
const multiplies = (item: RtSaleItem) => {
  const { qty, unitPrice } = item
  // Repeats the printer's own sum to compare it with the amount charged. 250 g at 0.012 each are
  // 3.00, but the price rounds to 1 cent, and 250 times 1 cent is 2.50: such an item can't be sent
  // as quantity times price.
  const product = Math.round((Math.round(qty * 1000) * toCents(unitPrice)) / 1000)
  return product === toCents(qty * unitPrice) && !isOnePiece(item)
}

const paymentElement = ({ type, amount, description }: RtPayment, index: number, operator: string) =>
  element('printRecTotal', {
    operator,
    description: description || type,
    payment: money(amount),
    paymentType: epsonPaymentType(normalizeMedia(type)),
    index,
    justification: 7,
  })

const report = (name: string) => request('printerFiscalReport', [element(name, { operator: 1 })])

export const xReport = () => report('printXReport')
export const zReport = () => report('printZReport')
export const openDrawer = () => request('printerCommand', [element('openDrawer')])
export const statusQuery = () => request('printerCommand', [element('queryPrinterStatus', { statusType: 1 })])
