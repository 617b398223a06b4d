import { readSetting } from '@zoltpos/local-db/settings'
import type { Db } from '@zoltpos/local-db/store'
import { type CatalogPrices, hasScaleNumber } from '@zoltpos/pos-core/catalog'
import { orderedAsOf } from '@zoltpos/pos-core/ordered-as'
import type { Till } from '@zoltpos/till/till'
import { loadVerifiedCatalog, previousCatalog } from './catalogue'
import { toCents } from './document'
import { isPending } from './own-prices'
import { wasAsked } from './until-1.3/former-prices'
import { isHonest, type ListedArticle, type PricedLine, type PriceList } from './validate-sale'

export type PriceTill = Pick<Till, 'db' | 'clock' | 'peers' | 'log'>

/** What a price may be now, by the signed lists and by what this till knows beyond them. */
export const pricesOf = (till: PriceTill): PriceList => ({
  ...loadVerifiedCatalog(till),
  previous: () => previousCatalog(till),
  isPending: (line) => isPending(till.db, line),
  articleOf: (line) => listedArticle(till.db, line),
  wasHonest(line) {
    const article = orderedAsOf(line.ordered_as)
    if (!article || article.id !== (line.product_id ?? line.combo_id)) return false
    return article.honest
      ? till.peers.isMark(article.honest, markedText(article.id, line.unit_price))
      : wasAsked(till.db, line, article)
  },
})

const markedText = (article: string, price: number) => `price ${toCents(price)} ${article}`

function listedArticle(db: Db, { product_id, variant_id }: PricedLine): ListedArticle | undefined {
  const article = db
    .prepare<CatalogPrices & { barcode: string | null; variant_extra: number | null }>(
      `SELECT p.price, p.price_list2, p.price_list3, p.price_includes_vat, p.vat_rate, p.barcode,
         CASE WHEN v.price IS NULL THEN v.price_modifier END AS variant_extra
       FROM products p LEFT JOIN product_variants v ON v.id = ? WHERE p.id = ?`,
    )
    .get(variant_id, product_id)
  if (!article) return undefined
  const is_labelled = hasScaleNumber(article) && readSetting(db, 'scale_barcode_mode') === 'price'
  return { ...article, is_labelled }
}

/**
 * A line that is rung up, or changes its price, keeps a mark under a price that is honest now: whoever pays hears no
 * objection to it later. What goes wrong here stops no sale.
 */
export function judged<L extends PricedLine>(till: PriceTill, line: L): L {
  try {
    const article = orderedAsOf(line.ordered_as)
    const prices = pricesOf(till)
    if (!article || prices.wasHonest(line) || !isHonest(line, prices)) return line
    const honest = till.peers.mark(markedText(article.id, line.unit_price))
    return honest ? { ...line, ordered_as: JSON.stringify({ ...article, honest }) } : line
  } catch (error) {
    till.log.error('[integrity] price not judged:', error)
    return line
  }
}
