import {
  ArchiveRestore,
  ArrowUpDown,
  Check,
  List,
  Plus,
  ScanBarcode,
  Search,
  Sparkles,
  Trash2,
  X,
} from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { CategoryScrollBar } from '../../icons/category-scroll-bar'
import { CategoryTreeDialog } from '../../icons/category-tree-dialog'
import { isAndroid } from '../../shell/android'
import { Button, type ButtonProps } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Popover } from '../../ui/popover'
import { type CatalogueView, catalogueIndex, rootCategories, UNCATEGORIZED } from '../catalogue'
import { chooseCategory, chooseSort, persistCategoryOrder, toggleSearch } from '../catalogue-order'
import { useRegisterFlags } from '../flags'
import { posFieldSetter, usePosField, usePosScreenStore } from '../screen'
import { CategoryChip, CHIP } from './category-chip'
import { useFewestLines } from './fewest-lines'
import { Sortable, SortableGroup } from './sortable'

const setEditing = posFieldSetter('editingCategory')

/** More categories than this would take the place of the articles: they scroll sideways, in two lines. */
const WRAPPED_AT_MOST = 12

interface CategoryBarProps {
  view: CatalogueView
  canManage: boolean
}

export function CategoryBar({ view, canManage }: CategoryBarProps) {
  const { t } = useTranslation()
  const { barcodeOn } = useRegisterFlags()
  const [editMode] = usePosField('editMode')
  const [searchOpen] = usePosField('searchOpen')
  const [categories] = usePosField('categories')
  const many = rootCategories(categories).length > WRAPPED_AT_MOST
  const twoLines = many && !editMode && !isAndroid()
  const oneLine = isAndroid() || twoLines
  const bar = useRef<HTMLDivElement>(null)
  useFewestLines(bar)
  const tools = (
    <div className={mergeClassNames('ml-auto flex flex-wrap justify-end gap-1', twoLines && 'w-24 gap-y-2')}>
      {!editMode && <CategoryListButton />}
      {barcodeOn && <ReaderToggle />}
      <SortButton view={view} />
      <ToolButton
        icon={<Sparkles />}
        title={t('pos.special_functions')}
        onClick={() => usePosScreenStore.setState({ specialOpen: true })}
      />
      {editMode && canManage && <EditTools />}
    </div>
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
        <div className={twoLines ? 'grid grid-flow-col grid-rows-2 gap-2' : 'contents'}>
          <Chips view={view} canManage={canManage} />
        </div>
        {!oneLine && tools}
      </CategoryScrollBar>
    </div>
  )
}

/** A tool of the catalogue: an icon that says its name to whoever rests on it. */
const ToolButton = ({ icon, ...rest }: ButtonProps & { icon: ReactNode; title: string }) => (
  <Button
    variant="ghost"
    size="icon"
    aria-label={rest.title}
    {...rest}
    className={mergeClassNames(
      'size-11 rounded-xl touch:size-12 [&_svg]:size-5 aria-pressed:bg-primary-soft aria-pressed:text-primary-ink',
      rest.className,
    )}
  >
    {icon}
  </Button>
)

function Chips({ view, canManage }: CategoryBarProps) {
  const { t } = useTranslation()
  const [categories] = usePosField('categories')
  const [products] = usePosField('products')
  const [catOrder, setCatOrder] = usePosField('catOrder')
  const [editMode] = usePosField('editMode')
  const [catIcons] = usePosField('catIcons')
  // A search looks everywhere.
  const active = usePosScreenStore((state) => (state.search ? null : state.activeCategory))
  const lit = editMode ? active : active && view.activeRootId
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
              onClick={() => (editMode ? setEditing(category) : chooseCategory(category.id))}
              onLongPress={canManage ? () => setEditing(category) : undefined}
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

function CategoryListButton() {
  const { t } = useTranslation()
  const [open, setOpen] = usePosField('catListOpen')
  const [categories] = usePosField('categories')
  const [active] = usePosField('activeCategory')
  return (
    <>
      <ToolButton icon={<List />} title={t('pos.cat_bar.list')} onClick={() => setOpen(true)} />
      {open && (
        <CategoryTreeDialog
          categories={categories}
          activeId={active}
          onClose={() => setOpen(false)}
          onPick={(id) => {
            chooseCategory(id)
            setOpen(false)
          }}
        />
      )}
    </>
  )
}

function ReaderToggle() {
  const { t } = useTranslation()
  const [on, setOn] = usePosField('scannerEnabled')
  return (
    <ToolButton
      icon={<ScanBarcode />}
      title={`${t('pos.scanner_toggle_title')} — ${t(on ? 'pos.scanner_on' : 'pos.scanner_off')}`}
      aria-pressed={on}
      onClick={() => setOn(!on)}
    />
  )
}

const SORT_MODES = ['manual', 'name_asc', 'name_desc', 'price_asc', 'price_desc'] as const

function SortButton({ view }: { view: CatalogueView }) {
  const { t } = useTranslation()
  const [mode] = usePosField('sortMode')
  const [open, setOpen] = usePosField('sortMenuOpen')
  const [search] = usePosField('search')
  const anchor = useRef<HTMLSpanElement>(null)
  // It keeps its place, or its neighbours would move from one category to the next.
  const useless = Boolean(search) || view.filteredProducts.length < 2
  return (
    <span ref={anchor} className={useless ? 'invisible' : ''}>
      <ToolButton
        icon={<ArrowUpDown />}
        title={`${t('pos.sort.title')} — ${t(`pos.sort.${mode}`)}`}
        className={mode === 'manual' ? '' : 'bg-primary-soft text-primary-ink'}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      <Popover
        anchorRef={anchor}
        open={open}
        onClose={() => setOpen(false)}
        label={t('pos.sort.title')}
        minWidth={220}
      >
        {SORT_MODES.map((choice) => (
          <ListRow
            key={choice}
            title={t(`pos.sort.${choice}`)}
            selected={choice === mode}
            trailing={choice === mode && <Check className="size-4" />}
            onClick={() => chooseSort(choice)}
          />
        ))}
      </Popover>
    </span>
  )
}

function EditTools() {
  const { t } = useTranslation()
  const [selectMode, setSelectMode] = usePosField('selectMode')
  const toggleSelection = () => {
    setSelectMode(!selectMode)
    usePosScreenStore.setState({ selectedProductIds: new Set() })
  }
  return (
    <>
      <EditTool
        icon={<Plus />}
        title={t('pos.catalog_edit.tile_new_category_title')}
        label={t('pos.catalog_edit.tile_new_category')}
        onClick={() => setEditing('new')}
      />
      <EditTool
        variant="default"
        icon={<Check />}
        title={t('pos.catalog_edit.edit_mode_title_on')}
        label={t('pos.catalog_edit.edit_mode_done')}
        onClick={() => usePosScreenStore.setState({ editMode: false })}
      />
      <EditTool
        variant={selectMode ? 'destructive' : 'outline'}
        icon={<Trash2 />}
        title={t('pos.catalog_edit.bulk_delete_title')}
        label={t('common.delete')}
        aria-pressed={selectMode}
        onClick={toggleSelection}
      />
      <EditTool
        icon={<ArchiveRestore />}
        title={t('pos.catalog_edit.trash_title')}
        label={t('pos.catalog_edit.trash')}
        onClick={() => usePosScreenStore.setState({ showProductTrash: true })}
      />
    </>
  )
}

interface EditToolProps extends ButtonProps {
  icon: ReactNode
  label: string
}

/** On a tablet the bar is one line, and the icon has to do. */
const EditTool = ({ icon, label, ...rest }: EditToolProps) => (
  <Button variant="outline" aria-label={label} {...rest} className="h-11 px-3 [&_svg]:size-4.5">
    {icon}
    {!isAndroid() && label}
  </Button>
)

export function SearchField() {
  const { t } = useTranslation()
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
