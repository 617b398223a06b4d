/*
 * Changes what the catalogue shows and in which order, and writes orders made by dragging. A drag
 * first lives in the screen store as `dragOrder` or `catOrder`; the persist functions take it from
 * there, wait their turn in one shared queue, write the places that differ and reload the
 * catalogue. A failed write is logged and not thrown, so the dragged order is then dropped and the
 * catalogue's own shows again.
 */
import type { SortMode } from '@zoltpos/pos-core/catalog'
import { api } from '../../shell/api'
import { createQueue } from '../../shell/turns'
import { useCartStore } from '../cart/cart'
import { usePosScreenStore } from '../screen'
import { catalogueIndex, catalogueView, rootCategories, storeSortMode } from './catalogue'
import { reloadCatalog } from './catalogue-loading'

const screen = usePosScreenStore

/** For the category in sight, also the next time. */
export function chooseSort(sortMode: SortMode) {
  // `storeSortMode` swallows a storage failure, so the choice below still takes effect.
  // `dragOrder` has to go, since the view prefers it to any sorting.
  storeSortMode(screen.getState().activeCategory, sortMode)
  screen.setState({ sortMode, sortMenuOpen: false, dragOrder: null })
}

/** Shows a category; whoever was searching has found another way. */
export const chooseCategory = (activeCategory: string) =>
  screen.setState({ activeCategory, searchOpen: false, search: '' })

/** Closing the search also ends it. */
export function toggleSearch() {
  const searchOpen = !screen.getState().searchOpen
  screen.setState({ searchOpen, ...(!searchOpen && { search: '' }) })
}

type Placed = { id: string; sort_order?: number | null }

const isSameOrder = (a: readonly Placed[], b: readonly Placed[]) =>
  a.length === b.length && a.every(({ id }, at) => id === b[at]!.id)

/** Writes the places that changed, all at once. */
const writePlaces = (
  rows: readonly Placed[],
  write: (id: string, patch: { sort_order: number }) => Promise<unknown>,
) =>
  Promise.all(
    rows.flatMap(({ id, sort_order }, at) =>
      (sort_order ?? -1) === at ? [] : [write(id, { sort_order: at })],
    ),
  )

const inTurn = createQueue()

/** One drag after the other: the next one counts from the places that the one before has written. */
const inOrder = (write: () => Promise<unknown>, what: string): Promise<unknown> =>
  inTurn(write).catch((error) => console.error(`[POS] ${what} non salvato:`, error))

/** Keeps the order into which somebody dragged the articles. */
export async function persistProductOrder(): Promise<void> {
  // Taken before the wait: by the time its turn comes, another category may be open.
  const { dragOrder, sortMode, activeCategory } = screen.getState()
  if (!dragOrder) return
  await inOrder(async () => {
    const view = { ...screen.getState(), search: '', sortMode, activeCategory }
    // Compared with `sorted`, because `visibleProducts` would be the dragged order itself.
    const { sorted } = catalogueView(view, useCartStore.getState().priceList)
    if (isSameOrder(dragOrder, sorted)) return
    // The dragged copies may carry places from before the previous drag. With b, a, c at places 1,
    // 0, 2, b gets 0, a gets 1 and c is not written.
    const { byId } = catalogueIndex(view.products)
    await writePlaces(
      dragOrder.map((product) => byId.get(product.id) ?? product),
      api.updateProduct,
    )
    await reloadCatalog()
    if (sortMode === 'manual') return
    storeSortMode(activeCategory, 'manual')
    if (screen.getState().activeCategory === activeCategory) screen.setState({ sortMode: 'manual' })
  }, 'riordino')
  // Serves the ways out without a reload: an unchanged order or a failed write. A later drag has
  // another array and stays.
  if (screen.getState().dragOrder === dragOrder) screen.setState({ dragOrder: null })
}

export async function persistCategoryOrder(): Promise<void> {
  const { catOrder, editMode } = screen.getState()
  if (!catOrder) return
  await inOrder(async () => {
    const { categories } = screen.getState()
    // Edit mode drags the whole list, otherwise just the top categories are compared and numbered.
    if (isSameOrder(catOrder, editMode ? categories : rootCategories(categories))) return
    const byId = new Map(categories.map((category) => [category.id, category]))
    await writePlaces(
      catOrder.map((category) => byId.get(category.id) ?? category),
      api.updateCategory,
    )
    await reloadCatalog()
  }, 'riordino categorie')
  if (screen.getState().catOrder === catOrder) screen.setState({ catOrder: null })
}
