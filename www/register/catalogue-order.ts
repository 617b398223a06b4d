/*
 * Changes what the catalogue shows and in which order, by writing to the shared screen store. A
 * drag leaves its order in dragOrder or catOrder; the persist functions compare it with the
 * current one, write the changed places, reload, and then drop the dragged order, whatever the
 * outcome.
 */
import type { SortMode } from '@zoltpos/pos-core/catalog'
import { api } from '../shell/api'
import { useCartStore } from './cart'
import { catalogueView, rootCategories, storeSortMode } from './catalogue'
import { reloadCatalog } from './catalogue-loading'
import { usePosScreenStore } from './screen'

const screen = usePosScreenStore

/** For the category in sight, also the next time. */
export function chooseSort(sortMode: SortMode) {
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

/**
 * Places count from 0 and a missing one counts as -1, so it gets written wherever it stands. With
 * a at 0, c at 2 and b at 1 in that order, a is skipped, c gets 1 and b gets 2.
 */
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

/** Keeps the order into which somebody dragged the articles. */
export async function persistProductOrder(): Promise<void> {
  const { dragOrder, sortMode } = screen.getState()
  if (!dragOrder) return
  try {
    const { sorted } = catalogueView(screen.getState(), useCartStore.getState().priceList)
    if (isSameOrder(dragOrder, sorted)) return
    await writePlaces(dragOrder, api.updateProduct)
    await reloadCatalog()
    // After the reload, so the switch to manual finds the new places already loaded.
    if (sortMode !== 'manual') chooseSort('manual')
  } catch (error) {
    console.error('[POS] riordino non salvato:', error)
  } finally {
    // Cleared after a failure too, so no unsaved order remains in the store.
    screen.setState({ dragOrder: null })
  }
}

export async function persistCategoryOrder(): Promise<void> {
  const { catOrder, categories, editMode } = screen.getState()
  if (!catOrder) return
  try {
    // Compared with the list of the same kind: in edit mode all categories, otherwise the root
    // ones.
    if (isSameOrder(catOrder, editMode ? categories : rootCategories(categories))) return
    await writePlaces(catOrder, api.updateCategory)
    await reloadCatalog()
  } catch (error) {
    console.error('[POS] riordino categorie non salvato:', error)
  } finally {
    screen.setState({ catOrder: null })
  }
}
