import { isPossiblePrice, MOST_UNITS } from '@zoltpos/pos-core/cart-lines'
import { formatMoney, typedMoney } from '../../format/money'
import { translator } from '../../shell/i18n/translator'
import { uiError, uiPrompt } from '../../state/dialogs'
import { addDepartment } from '../cart/adding'
import { rootCategories, subcategories } from '../catalogue/catalogue'
import { vatRates } from '../dialogs/vat-rates'
import { tell } from '../message'
import { type Category, type Product, usePosScreenStore } from '../screen'

type Placed = { active?: number | null; sort_order: number }

const inOrder = <Row extends Placed>(rows: Row[]) =>
  rows.filter(({ active }) => active !== 0).sort((a, b) => a.sort_order - b.sort_order)

/** The departments of the shop; a department's place in the list is its number on the tiles. */
export const topCategories = (categories: readonly Category[]): Category[] =>
  inOrder([...rootCategories(categories)])

/** A department sells its own articles and those of its subcategories. */
export function articlesOf(
  categoryId: string,
  categories: readonly Category[],
  products: readonly Product[],
): Product[] {
  const own = new Set([categoryId, ...subcategories(categories, categoryId).map(({ id }) => id)])
  return inOrder(products.filter(({ category_id }) => category_id && own.has(category_id)))
}

const { t } = translator

/** How many of the next article. */
export async function askPendingQty(): Promise<void> {
  const answer = await uiPrompt({
    title: t('retail.qty.title'),
    message: t('retail.qty.ask'),
    numeric: true,
    placeholder: '1',
  })
  if (answer === null) return
  const pendingQty = Math.round(Number.parseFloat(answer))
  if (pendingQty > 0 && pendingQty <= MOST_UNITS) usePosScreenStore.setState({ pendingQty })
  else await uiError(t('retail.qty.invalid'))
}

/** Of its own articles, or else of those below it. */
function rateOf({ id }: Category): number | undefined {
  const { categories, products } = usePosScreenStore.getState()
  const articles = articlesOf(id, categories, products)
  return (articles.find(({ category_id }) => category_id === id) ?? articles[0])?.vat_rate
}

/** Sells an amount typed by hand on a department. */
export async function askDepartmentPrice(category: Category): Promise<void> {
  const { name } = category
  const answer = await uiPrompt({
    title: t('retail.rayon.title'),
    message: t('retail.rayon.ask', { name }),
    numeric: true,
    placeholder: '0.00',
  })
  if (answer === null) return
  const price = typedMoney(answer)
  if (!(price > 0 && isPossiblePrice(price))) return void uiError(t('retail.rayon.invalid'))
  addDepartment(category, price, rateOf(category) ?? (await vatRates()).usual)
  // The next article may be under the reader already: nothing must cover the register.
  tell('ok', t('retail.rayon.added', { name: name.toUpperCase(), price: formatMoney(price) }), 2000)
}
