/*
 * Builds the row of tools beside the categories and, for those who may manage the catalogue, the
 * extra tools of edit mode. The buttons hold no state of their own: they read and write the screen
 * store or open a dialog. ToolButton gives the icon buttons a common look, and EditTool does the
 * same for those with a label.
 */
import { ArchiveRestore, ArrowUpDown, Check, List, Plus, ScanBarcode, Sparkles, Trash2 } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isAndroid } from '../../shell/android'
import { Button, type ButtonProps } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { ListRow } from '../../ui/list-row'
import { Popover } from '../../ui/popover'
import type { CatalogueView } from '../catalogue/catalogue'
import { chooseSort } from '../catalogue/catalogue-order'
import { openDialog } from '../dialogs/open'
import { useRegisterFlags } from '../flags'
import { usePosField, usePosScreenStore } from '../screen'

interface CatalogueToolsProps {
  /**
   * Needed for the number of articles that SortButton checks.
   */
  view: CatalogueView
  canManage: boolean
  className?: string
}

/** At the end of the category bar: what looks at the catalogue in another way, or changes it. */
export function CatalogueTools({ view, canManage, className }: CatalogueToolsProps) {
  const { t } = useTranslation()
  const { barcodeOn } = useRegisterFlags()
  // Edit mode trades the category list button for the edit tools; those also need canManage, so
  // without it the button just goes away.
  const [editMode] = usePosField('editMode')
  return (
    <div className={mergeClassNames('ml-auto flex flex-wrap justify-end gap-1', className)}>
      {!editMode && <CategoryListButton />}
      {barcodeOn && <ReaderToggle />}
      <SortButton view={view} />
      <ToolButton
        icon={<Sparkles />}
        title={t('pos.special_functions')}
        onClick={() => openDialog('special')}
      />
      {editMode && canManage && <EditTools />}
    </div>
  )
}

/** A tool of the catalogue: an icon that says its name to whoever rests on it. */
export const ToolButton = ({ icon, ...rest }: ButtonProps & { icon: ReactNode; title: string }) => (
  <Button
    variant="ghost"
    size="icon"
    aria-label={rest.title}
    {...rest}
    className={mergeClassNames(
      'size-11 rounded-xl touch:min-h-12 touch:min-w-12 [&_svg]:size-5 aria-pressed:bg-primary-soft aria-pressed:text-primary-ink',
      rest.className,
    )}
  >
    {icon}
  </Button>
)

const CategoryListButton = () => {
  const { t } = useTranslation()
  return <ToolButton icon={<List />} title={t('pos.cat_bar.list')} onClick={() => openDialog('categories')} />
}

function ReaderToggle() {
  const { t } = useTranslation()
  // The same flag sets the pressed look and the ending of the title, which is also the accessible
  // name, so what is read aloud matches what is seen.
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

/**
 * The menu shows them in this order. as const keeps the literal types for the text key and
 * chooseSort; a new mode also needs a text under pos.sort.
 */
const SORT_MODES = ['manual', 'name_asc', 'name_desc', 'price_asc', 'price_desc'] as const

function SortButton({ view }: { view: CatalogueView }) {
  const { t } = useTranslation()
  // Any mode but manual colours the button, so a sorted catalogue is noticed with the menu closed.
  const [mode] = usePosField('sortMode')
  // Kept in the screen store and not locally, because chooseSort closes the menu by resetting it
  // along with the new mode.
  const [open, setOpen] = usePosField('sortMenuOpen')
  const [search] = usePosField('search')
  const anchor = useRef<HTMLSpanElement>(null)
  // It keeps its place, or its neighbours would move from one category to the next.
  const useless = Boolean(search) || view.filteredProducts.length < 2
  // invisible hides the button but leaves its space, and it can't be clicked either. With one
  // article or any search text it is hidden; with two articles and no search it shows.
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
  // Empties the selection both on entering and on leaving, so articles picked in an earlier round
  // can't be part of the next deletion.
  const toggleSelection = () => {
    setSelectMode(!selectMode)
    // A new set and not a cleared one, since subscribers notice the change by its reference.
    usePosScreenStore.setState({ selectedProductIds: new Set() })
  }
  return (
    <>
      <EditTool
        icon={<Plus />}
        title={t('pos.catalog_edit.tile_new_category_title')}
        label={t('pos.catalog_edit.tile_new_category')}
        onClick={() => openDialog('category', { category: 'new' })}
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
        onClick={() => openDialog('trash')}
      />
    </>
  )
}

/**
 * The order of the props in EditTool matters: variant and aria-label come before the spread, so a
 * tool can override them, while className comes after it and is fixed.
 */
interface EditToolProps extends ButtonProps {
  icon: ReactNode
  /**
   * On Android it isn't drawn but still names the button through aria-label.
   */
  label: string
}

/** On a tablet the bar is one line, and the icon has to do. */
const EditTool = ({ icon, label, ...rest }: EditToolProps) => (
  <Button variant="outline" aria-label={label} {...rest} className="h-11 px-3 [&_svg]:size-4.5">
    {icon}
    {!isAndroid() && label}
  </Button>
)
