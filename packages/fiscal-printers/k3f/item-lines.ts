import {
  k3fAmount,
  k3fQty,
  k3fSanitize,
  line3301,
  lun,
  ONE,
  wrapDescription,
} from '@zoltpos/escpos/k3f/frames'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { r2, toCents } from '@zoltpos/pos-core/money'
import type { RtSaleItem } from '../client'
import { departmentForVatRate } from '../departments'
import { isOnePiece, pieceName } from '../one-piece'
import type { VatTable } from './vat-table'

/** One item as the printer's commands. */
export interface ItemPlan {
  lines: string[]
  dept: number
  rate: number
  /** The printer itself has a department for the rate, so it may be programmed anew. */
  autoProgrammable: boolean
  /** What the item adds to the document. */
  cents: number
}

const refuse = (code: string, message: string) => new RtError(`K3F: ${message}`, { code, kind: 'fiscal' })

const line3002 = (text: string): string => `30021${lun(k3fSanitize(text, 32))}`

const NAME_MAX = 44

export function buildItemLines(
  item: RtSaleItem,
  { table, isFirst, descCols }: { table: VatTable | null; isFirst: boolean; descCols: number },
): ItemPlan {
  const { name, qty, unitPrice, discount = 0 } = item
  const rate = r2(item.vatRate)
  const { dept, autoProgrammable } = departmentOf(item, rate, table)
  const total = qty * unitPrice
  const plan = { dept, rate, autoProgrammable }

  if (total < 0 || unitPrice < 0) {
    if (isFirst) {
      throw refuse(
        'NEGATIVE_FIRST_LINE',
        `riga negativa "${name}" in testa al documento — nessuna riga di vendita a cui applicare lo sconto`,
      )
    }
    const credit = { dept, text: k3fSanitize(name, NAME_MAX), amount: k3fAmount(total) }
    return { ...plan, lines: [line3301('3', credit)], cents: -toCents(Math.abs(total)) }
  }

  const unitCents = toCents(unitPrice)
  // The printer multiplies by itself, where that gives what was charged.
  const multiplies =
    Number.isInteger(qty) && qty >= 1 && unitCents * qty === toCents(total) && !isOnePiece(item)
  const [text = '', ...more] = wrapDescription(
    k3fSanitize(multiplies ? name : pieceName(item), NAME_MAX),
    descCols,
  )
  const lines = [
    line3301('1', {
      qty: multiplies && qty !== 1 ? k3fQty(qty) : ONE,
      dept,
      text,
      amount: k3fAmount(multiplies ? unitPrice : total),
    }),
    ...more.map(line3002),
  ]
  if (discount > 0) lines.push(line3301('3', { dept, text: 'Sconto', amount: k3fAmount(discount) }))
  return { ...plan, lines, cents: toCents(total) - (discount > 0 ? toCents(discount) : 0) }
}

function departmentOf({ name, department, vatRate }: RtSaleItem, rate: number, table: VatTable | null) {
  const own = table && departmentIn(table, rate)
  if (department === undefined && own === undefined) {
    const rates = [...table!.values()].map((each) => `${each}%`).join(', ') || 'vuota'
    throw refuse(
      'VAT_NOT_PROGRAMMED',
      `aliquota ${rate}% ("${name}") non programmata sulla stampante — tabella IVA attuale: ${rates}`,
    )
  }
  const dept = department ?? own ?? departmentForVatRate(vatRate)
  if (!Number.isInteger(dept) || dept < 1 || dept > 20) {
    throw refuse(
      'DEPARTMENT_OUT_OF_RANGE',
      `reparto ${dept} fuori limite (1-20) per "${name}" — aliquota ${rate}% non risolvibile, controllare la tabella IVA della stampante`,
    )
  }
  return { dept, autoProgrammable: department === undefined && own !== null }
}

/** A department without VAT looks like one that isn't programmed: the usual one serves, unless it has a rate. */
function departmentIn(table: VatTable, rate: number): number | undefined {
  const usual = departmentForVatRate(0)
  if (rate === 0) return table.has(usual) ? undefined : usual
  return [...table].find(([, each]) => each === rate)?.[0]
}

const ROUNDING_TOL_MAX_CENTS = 5

/** How far the printer's own rounding may lead away from the sum of the items. */
export const k3fRoundingTolerance = (plans: readonly ItemPlan[]): number =>
  Math.min(ROUNDING_TOL_MAX_CENTS, plans.length)
