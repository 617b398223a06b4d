import { WEIGHT } from '@zoltpos/pos-core/weight'
import type { RtSaleItem } from './client'

/** Goods as a printer lists them that can't multiply to what they cost. Behind weighed ones, their weight stands already. */
export const inOnePiece = <Item extends RtSaleItem>(item: Item, price = item.qty * item.unitPrice): Item => ({
  ...item,
  name: pieceName(item),
  qty: 1,
  unitPrice: price,
})

export const pieceName = ({ name, qty }: Pick<RtSaleItem, 'name' | 'qty'>): string =>
  qty === 1 || Number(WEIGHT.exec(name)?.[1]) === qty ? name : `${qty}x ${name}`

/** "8 x Steak (8.000 hg)" reads as eight of them. */
export const isOnePiece = ({ name, qty }: Pick<RtSaleItem, 'name' | 'qty'>): boolean =>
  Number.isInteger(qty) && pieceName({ name, qty }) === name
