/*
 * Draws the articles of the current view as a grid in which just the rows near the visible part
 * are mounted. useGridWindow() turns the number of cells into a range and two paddings that stand
 * in for the rows left out. The grid reads the stores once and hands each ProductTile plain
 * values, so that a change to one article does not render the others again. A view without
 * articles gets a message above the grid, unless the category has menus to show.
 */
import { PackageSearch, Plus } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useCartStore } from '../cart/cart'
import { type CatalogueView, lastAnswer, menusOf } from '../catalogue/catalogue'
import { persistProductOrder } from '../catalogue/catalogue-order'
import { toggleProductSelected } from '../catalogue/catalogue-selection'
import { openDialog } from '../dialogs/open'
import { useRegisterFlags } from '../flags'
import { type Product, posFieldSetter, usePosField } from '../screen'
import { useGridWindow } from './grid-window'
import { ProductTile } from './product-tile'
import { Sortable, SortableGroup } from './sortable'

interface ProductGridProps {
  view: CatalogueView
  search: string
  canManage: boolean
}

/**
 * This and setDragOrder live outside the component to keep the same identity between renders; a
 * new function each time would defeat the memo() around ProductTile.
 */
const edit = (product: Product | 'new') => openDialog('product', { product })
const setDragOrder = posFieldSetter('dragOrder')

/**
 * Looks through the whole view, not just the mounted tiles. All tiles must be equally high, as
 * useGridWindow() measures the first one and multiplies; a height decided by the mounted slice
 * would change while scrolling.
 */
const anyPicture = lastAnswer((products: readonly Product[]) => products.some(({ image_url }) => image_url))

/** The articles in sight, and only those: a shop may have twenty thousand. */
export function ProductGrid({ view, search, canManage }: ProductGridProps) {
  const { t } = useTranslation()
  const grid = useRef<HTMLDivElement>(null)
  const priceList = useCartStore((cart) => cart.priceList)
  // Tiles receive their own number out of this map, not the map itself, so an updated stock
  // renders again just those tiles whose number differs.
  const [stock] = usePosField('stock')
  const [stockMin] = usePosField('stockMin')
  const [editMode] = usePosField('editMode')
  const [selectMode] = usePosField('selectMode')
  const [selected] = usePosField('selectedProductIds')
  const { visibleProducts: products, canDragProducts } = view
  const offersNew = canManage && !search && !editMode
  // The tile for a new article counts as one more cell. With 20 articles in 4 columns there are 21
  // cells in 6 rows; at a range ending with row 5, `until` is 20 and the tile stays undrawn, and
  // with row 6 it is 24, more than 20, and the tile appears. Left out of the count, its row would
  // be missing from the padding.
  const { columns, from, until, above, below } = useGridWindow(grid, products.length + Number(offersNew))
  // Selecting switches dragging off, since both would claim the same press. The sortable group
  // still receives all products, although just a slice of them is mounted.
  const draggable = canDragProducts && !selectMode

  return (
    <>
      {!products.length && <Nothing search={search} />}
      <div
        ref={grid}
        className="grid gap-2.5 [overflow-anchor:none]"
        style={{
          gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
          paddingTop: above,
          paddingBottom: below,
        }}
      >
        <SortableGroup
          items={products}
          enabled={draggable}
          onReorder={setDragOrder}
          onDrop={persistProductOrder}
        >
          {products.slice(from, until).map((product) => (
            <Sortable key={product.id} id={product.id} enabled={draggable}>
              <ProductTile
                product={product}
                priceList={priceList}
                stock={stock.get(product.id)}
                stockMin={stockMin.get(product.id)}
                pictures={anyPicture(products)}
                onEdit={editMode && !search ? edit : undefined}
                onLongPress={canManage && !editMode ? edit : undefined}
                selected={selectMode ? selected.has(product.id) : null}
                onSelect={toggleProductSelected}
              />
            </Sortable>
          ))}
        </SortableGroup>
        {offersNew && until > products.length && (
          <button
            type="button"
            data-tile={products.length ? undefined : true}
            title={t('pos.catalog_edit.tile_new_product_title')}
            onClick={() => edit('new')}
            className="flex min-h-26 flex-col items-center justify-center gap-1.5 rounded-xl border-2 border-dashed border-input px-2 text-center text-sm font-medium text-muted-foreground transition-colors hover:bg-accent"
          >
            <Plus className="size-6" />
            {t('pos.catalog_edit.tile_new_product')}
          </button>
        )}
      </div>
    </>
  )
}

function Nothing({ search }: { search: string }) {
  const { t } = useTranslation()
  const [products] = usePosField('products')
  const [combos] = usePosField('combos')
  const [categories] = usePosField('categories')
  const [activeCategory] = usePosField('activeCategory')
  const { combosOn } = useRegisterFlags()
  // A category can hold menus and no articles; saying that it is empty would then be wrong. A
  // search skips this, so its own message appears.
  if (!search && combosOn && menusOf(combos, categories, activeCategory).length) return null
  // These are the products of the whole shop, not of the view: an empty catalogue is told apart
  // from an empty category or a search without a match, and comes before both.
  if (!products.length)
    return <Message title={t('pos.no_articles_title')}>{t('pos.no_articles_hint')}</Message>
  return (
    <Message title={search ? t('pos.no_article_search', { query: search }) : t('pos.no_article_category')} />
  )
}

const Message = ({ title, children }: { title: string; children?: ReactNode }) => (
  <div className="flex flex-col items-center gap-2 px-6 py-12 text-center">
    <PackageSearch className="size-10 text-muted-foreground/60" />
    <p className="font-medium">{title}</p>
    {children && <p className="max-w-sm text-sm text-muted-foreground">{children}</p>}
  </div>
)
