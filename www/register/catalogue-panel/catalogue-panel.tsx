/*
 * Lays out the selling side of the register: header, category bar, the scrolling articles and the
 * status bar. CataloguePanel picks the needed fields from the screen store, has catalogueView turn
 * them into one view, and passes that view down to the bars and the grid. Selection, search and
 * edit mode in the store decide which extra rows appear.
 */
import { isAdminRole } from '@zoltpos/pos-core/staff-roles'
import { useDeferredValue, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { StatusBar } from '../../frame/status-bar'
import { useAuthStore } from '../../state/auth'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { useCartStore } from '../cart/cart'
import { type CatalogueView, catalogueView } from '../catalogue/catalogue'
import { deleteSelectedProducts, exitSelectMode } from '../catalogue/catalogue-selection'
import { useModeBadges } from '../mode-badges'
import { OpenOrders } from '../open-orders'
import { type PosScreenState, usePosField, usePosScreenStore } from '../screen'
import { CategoryBar, SearchField, SubcategoryRow } from './category-bar'
import { OrderHeader } from './order-header'
import { ProductGrid } from './product-grid'
import { QuickMenus } from './quick-menus'

/** What can be sold: categories, menus and articles. It knows nothing of the cart, so a tap redraws none of it. */
export function CataloguePanel() {
  const canManage = useAuthStore((state) => isAdminRole(state.currentStaff?.role))
  // Selects the price list alone, so through this line other cart changes cause no redraw.
  const priceList = useCartStore((cart) => cart.priceList)
  // shown builds a new object at each call; useShallow compares its fields one by one, without
  // which any change in the store would count as a new value.
  const state = usePosScreenStore(useShallow(shown))
  // Letters appear as they are typed; the articles follow.
  const search = useDeferredValue(state.search)
  // Uses the deferred search, so a slow filter doesn't hold up typing; for a moment the view may
  // belong to an earlier text than state.search.
  const view = catalogueView({ ...state, search }, priceList)
  const customer = usePosScreenStore(({ orderMeta }) => orderMeta.customer?.name)
  // Reads the text as typed and not the deferred one, so the subcategories go away as soon as a
  // search begins.
  const searching = state.searchOpen || state.search !== ''
  const scroller = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: other articles begin at their top.
  useLayoutEffect(() => void scroller.current?.scrollTo(0, 0), [state.activeCategory, search])
  return (
    <section className="flex min-w-0 flex-1 flex-col">
      <OrderHeader />
      {state.selectMode && <SelectionBar view={view} />}
      <CategoryBar view={view} canManage={canManage} />
      {state.searchOpen && <SearchField />}
      {!searching && !state.editMode && view.activeSubs.length > 0 && <SubcategoryRow view={view} />}
      <div
        ref={scroller}
        data-scroller
        className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-3 pt-1 pb-3"
      >
        {isLoading(state) ? (
          <Loading receiving={state.catalogSyncing} />
        ) : (
          <>
            {!search && <QuickMenus />}
            <ProductGrid view={view} search={search} canManage={canManage} />
          </>
        )}
      </div>
      <OpenOrders className="border-t px-3 py-2" />
      <StatusBar badges={useModeBadges()} customer={customer} />
    </section>
  )
}

/**
 * The fields of the screen store that the layout and catalogueView work from. One that either
 * comes to need must be added here as well, or its changes cause no redraw.
 */
const shown = (state: PosScreenState) => ({
  activeCategory: state.activeCategory,
  categories: state.categories,
  products: state.products,
  search: state.search,
  searchOpen: state.searchOpen,
  sortMode: state.sortMode,
  dragOrder: state.dragOrder,
  editMode: state.editMode,
  selectMode: state.selectMode,
  catalogReady: state.catalogReady,
  catalogSyncing: state.catalogSyncing,
})

/**
 * A sync over a catalogue that already has articles or categories leaves it in sight; during a
 * sync the spinner is for one with neither. Before catalogReady it shows in any case.
 */
const isLoading = (state: ReturnType<typeof shown>) =>
  !state.catalogReady || (state.catalogSyncing && !state.products.length && !state.categories.length)

function Loading({ receiving }: { receiving: boolean }) {
  const { t } = useTranslation()
  return (
    <div
      role="status"
      className="flex h-full flex-col items-center justify-center gap-3 text-muted-foreground"
    >
      <Spinner className="size-9" />
      <p>{t('common.loading')}</p>
      {receiving && <p>{t('pos.catalog_receiving')}</p>}
    </div>
  )
}

/** Above the catalogue while articles are selected for deletion. */
function SelectionBar({ view }: { view: CatalogueView }) {
  // Select all replaces the selection with the filtered articles of the view: if a search leaves 3
  // of 40, those 3 are selected, and others picked before are dropped.
  const { t } = useTranslation()
  const [selected, setSelected] = usePosField('selectedProductIds')
  // Locks both Cancel and Delete, so the mode can't be left by this bar while it is set.
  const [busy] = usePosField('bulkBusy')
  const count = selected.size
  return (
    <div className="mx-3 my-1 flex shrink-0 flex-wrap items-center gap-2 rounded-xl bg-destructive-soft px-3 py-2">
      <b className="flex-1 text-destructive-ink">{t('pos.catalog_edit.bulk_selected', { count })}</b>
      <Button
        variant="ghost"
        className="h-11"
        onClick={() => setSelected(new Set(view.filteredProducts.map(({ id }) => id)))}
      >
        {t('pos.catalog_edit.bulk_select_all')}
      </Button>
      <Button variant="outline" className="h-11" disabled={busy} onClick={exitSelectMode}>
        {t('common.cancel')}
      </Button>
      <Button
        variant="destructive"
        className="h-11"
        disabled={busy || count === 0}
        onClick={() => void deleteSelectedProducts()}
      >
        {t('pos.catalog_edit.bulk_delete', { count })}
      </Button>
    </div>
  )
}
