/*
 * Draws the category chips with the search button and the catalogue tools, the search field, and
 * the row of subcategories under the active root. These pieces hand nothing to one another: they
 * meet in the fields of the screen store, which they read with hooks and change through setters or
 * the catalogue-order functions. Edit mode turns the same chips into draggable ones, and a press
 * then opens the category dialog instead of choosing. CategoryBar settles the layout first, and
 * Chips fills whatever container that layout gives it.
 */
import { Search, X } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { CategoryScrollBar } from '../../icons/category-scroll-bar'
import { isAndroid } from '../../shell/android'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { TextField } from '../../ui/field'
import { type CatalogueView, catalogueIndex, rootCategories, UNCATEGORIZED } from '../catalogue/catalogue'
import { chooseCategory, persistCategoryOrder, toggleSearch } from '../catalogue/catalogue-order'
import { openDialog } from '../dialogs/open'
import { type Category, usePosField, usePosScreenStore } from '../screen'
import { CatalogueTools, ToolButton } from './catalogue-tools'
import { CategoryChip, CHIP } from './category-chip'
import { useFewestLines } from './fewest-lines'
import { Sortable, SortableGroup } from './sortable'

const edit = (category: Category) => openDialog('category', { category })

/** More categories than this would take the place of the articles: they scroll sideways, in two lines. */
const WRAPPED_AT_MOST = 12

interface CategoryBarProps {
  view: CatalogueView
  canManage: boolean
}

export function CategoryBar({ view, canManage }: CategoryBarProps) {
  const { t } = useTranslation()
  const [editMode] = usePosField('editMode')
  const [searchOpen] = usePosField('searchOpen')
  const [categories] = usePosField('categories')
  // Counts root categories only, since subcategories have their own row. With exactly 12 roots the
  // bar still wraps; the 13th makes it scroll.
  const many = rootCategories(categories).length > WRAPPED_AT_MOST
  // Edit mode wraps however many chips there are, because it lists subcategories too and has its
  // own vertically scrolling box. Android does not get the two-line grid either.
  const twoLines = many && !editMode && !isAndroid()
  // True for any bar that scrolls sideways. On Android with 5 roots, twoLines is false and oneLine
  // true; elsewhere with 13 roots both are true; in edit mode outside Android both are false.
  const oneLine = isAndroid() || twoLines
  const bar = useRef<HTMLDivElement>(null)
  // The hook has to run for a scrolling bar as well: with false it takes off the density
  // attributes that an earlier wrapping layout may have left on the element.
  useFewestLines(bar, !oneLine)
  // Built once and placed in one of two spots: as `trailing` when the bar scrolls, or as the last
  // item among the wrapping chips.
  const tools = (
    <CatalogueTools
      view={view}
      canManage={canManage}
      className={twoLines ? 'grow basis-[max(6.25rem,100px)] gap-y-2' : ''}
    />
  )
  return (
    <div ref={bar} className="group/bar shrink-0">
      <CategoryScrollBar
        oneLine={oneLine}
        className={mergeClassNames(
          'px-3 py-2',
          editMode &&
            'mx-3 my-1 max-h-[40vh] overflow-y-auto rounded-xl border-2 border-dashed border-primary/50 px-2',
        )}
        trailing={oneLine && tools}
      >
        {!editMode && (
          <ToolButton
            icon={<Search />}
            title={t('pos.search_product')}
            aria-pressed={searchOpen}
            className="bg-secondary"
            onClick={toggleSearch}
          />
        )}
        <div className={twoLines ? 'grid grid-flow-col grid-rows-2 gap-2' : 'contents *:shrink-0'}>
          <Chips view={view} canManage={canManage} />
        </div>
        {!oneLine && tools}
      </CategoryScrollBar>
    </div>
  )
}

function Chips({ view, canManage }: CategoryBarProps) {
  const { t } = useTranslation()
  const [categories] = usePosField('categories')
  const [products] = usePosField('products')
  const [catOrder, setCatOrder] = usePosField('catOrder')
  const [editMode] = usePosField('editMode')
  const [catIcons] = usePosField('catIcons')
  // A search looks everywhere.
  const active = usePosScreenStore((state) => (state.search ? null : state.activeCategory))
  // Outside edit mode just the roots are shown, so an active subcategory lights the chip of its
  // root. In edit mode subcategories have chips of their own, and the active one is lit itself.
  // During a search `active` is null and no category is lit.
  const lit = editMode ? active : active && view.activeRootId
  // catOrder is the order set while dragging, and it wins over both lists as long as it is not
  // null. Dropping a chip calls persistCategoryOrder().
  const shown = catOrder ?? (editMode ? categories : rootCategories(categories))
  return (
    <>
      <SortableGroup items={shown} enabled={editMode} onReorder={setCatOrder} onDrop={persistCategoryOrder}>
        {shown.map((category) => (
          <Sortable key={category.id} id={category.id} enabled={editMode}>
            <CategoryChip
              cat={category}
              active={category.id === lit}
              editMode={editMode}
              iconOnly={catIcons && !editMode}
              onClick={() => (editMode ? edit(category) : chooseCategory(category.id))}
              onLongPress={canManage ? () => edit(category) : undefined}
            />
          </Sortable>
        ))}
      </SortableGroup>
      {catalogueIndex(products).byCategory.has(null) && (
        <button
          type="button"
          title={t('pos.uncategorized_title')}
          aria-pressed={active === UNCATEGORIZED}
          onClick={() => chooseCategory(UNCATEGORIZED)}
          className={mergeClassNames(CHIP, active === UNCATEGORIZED && 'bg-foreground text-background')}
        >
          {t('pos.uncategorized_label')}
        </button>
      )}
    </>
  )
}

export function SearchField() {
  const { t } = useTranslation()
  // The text goes straight into the store, so while it is not empty Chips unlights its categories.
  // Escape and the close button both go through toggleSearch().
  const [search, setSearch] = usePosField('search')
  return (
    <div className="relative shrink-0 px-3 pb-2">
      <TextField
        autoFocus
        value={search}
        placeholder={t('pos.search_product')}
        aria-label={t('pos.search_product')}
        className="h-12 pr-12 pl-4"
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={(event) => event.key === 'Escape' && toggleSearch()}
      />
      <Button
        variant="ghost"
        size="icon"
        aria-label={t('common.close')}
        className="absolute top-0.5 right-3.5 size-11"
        onClick={toggleSearch}
      >
        <X className="size-5" />
      </Button>
    </div>
  )
}

export function SubcategoryRow({ view }: { view: CatalogueView }) {
  const { t } = useTranslation()
  const [active] = usePosField('activeCategory')
  const { activeRootId, activeSubs } = view
  const all = { id: activeRootId, name: t('pos.subcat_all'), color: '', icon: null }
  return (
    <div className="no-scrollbar flex shrink-0 gap-2 overflow-x-auto px-3 pb-2 *:shrink-0">
      {[all, ...activeSubs].map((category) => (
        <CategoryChip
          key={category.id}
          cat={category}
          active={category.id === active}
          onClick={() => chooseCategory(category.id)}
        />
      ))}
    </div>
  )
}
