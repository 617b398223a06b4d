/*
 * Lets the user choose, replace or remove a category's icon. The field resolves the stored value
 * to show the present icon and its name, and opens a dialog with the built-in icons in groups,
 * narrowed by a search. The field owns the search text and the open state; the dialog reports back
 * through callbacks. A picked key is converted to the stored form before it reaches the form's
 * `onChange`.
 */
import { searchText } from '@zoltpos/pos-core/spelling'
import { ImageIcon, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { FIELD, TextField } from '../ui/field'
import { BuiltInIcon, CategoryIcon } from './category-icon'
import { CATEGORY_ICON_GROUPS, resolveCategoryIcon, toIconValue } from './resolve-icon'

/**
 * The key is put together at run time and the cast silences the type check, so the compiler does
 * not notice an icon without a translated name. The same holds for the groups below.
 */
const nameOf = (key: string) => `cat_icons.names.${key}` as TextKey
const groupOf = (id: string) => `cat_icons.groups.${id}` as TextKey

interface CategoryIconPickerProps {
  value: string | null | undefined
  /** The new icon value; empty when it was removed. */
  onChange: (value: string) => void
  color?: string | null
}

/** The icon field of a category's form. */
export function CategoryIconPicker({ value, onChange, color }: CategoryIconPickerProps) {
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)
  // Kept while the picker is closed: it opens on the same search.
  const [search, setSearch] = useState('')
  // Null when the value yields no icon. The field then shows a placeholder picture, muted text and
  // no remove button.
  const icon = resolveCategoryIcon(value)
  // Three cases: no icon, a built-in drawing with a translated name, or a text icon, which has no
  // name of its own and gets a general label.
  const text = !icon
    ? t('pos.catalog_edit.icon_none')
    : icon.kind === 'svg'
      ? t(nameOf(icon.key))
      : t('pos.catalog_edit.icon_legacy')
  return (
    <div className="flex gap-2">
      <button
        type="button"
        onClick={() => setOpen(true)}
        className={mergeClassNames(FIELD, 'flex min-w-0 flex-1 items-center gap-3 text-left')}
      >
        <span
          className="flex size-9 shrink-0 items-center justify-center rounded-lg bg-muted text-lg"
          style={color ? { color } : undefined}
        >
          {icon ? <CategoryIcon icon={value} /> : <ImageIcon className="size-5 text-muted-foreground" />}
        </span>
        <span className={mergeClassNames('min-w-0 flex-1 text-sm', !icon && 'text-muted-foreground')}>
          {text}
        </span>
      </button>
      {icon && (
        <Button
          variant="ghost"
          size="icon"
          className="self-center"
          title={t('pos.catalog_edit.remove_icon')}
          aria-label={t('pos.catalog_edit.remove_icon')}
          onClick={() => onChange('')}
        >
          <X className="size-5" />
        </Button>
      )}
      {open && (
        <Picker
          chosen={icon?.kind === 'svg' ? icon.key : null}
          search={search}
          onSearch={setSearch}
          onClose={() => setOpen(false)}
          onPick={(key) => {
            // Picking clears the search, so the next opening starts with the full list; closing
            // without a pick keeps it.
            setOpen(false)
            setSearch('')
            onChange(toIconValue(key))
          }}
        />
      )}
    </div>
  )
}

interface PickerProps {
  /**
   * Null when there is no icon or a text icon; no tile is marked then.
   */
  chosen: string | null
  search: string
  onSearch: (search: string) => void
  onPick: (key: string) => void
  onClose: () => void
}

function Picker({ chosen, search, onSearch, onPick, onClose }: PickerProps) {
  const { t } = useTranslation()
  // Query and translated names pass through the same searchText, so both sides are compared in the
  // same form.
  const query = searchText(search)
  // An icon matches by its translated name or by its raw key, and any part of either will do: "up"
  // finds a key such as "cup". An empty query is contained in every string and keeps all icons.
  // Groups left without icons are dropped, so no heading stands alone, and an empty result brings
  // up the no-match text.
  const groups = CATEGORY_ICON_GROUPS.map(({ id, icons }) => ({
    id,
    icons: icons.filter((key) => searchText(t(nameOf(key))).includes(query) || key.includes(query)),
  })).filter(({ icons }) => icons.length > 0)
  return (
    <Dialog
      width="lg"
      title={t('pos.catalog_edit.choose_icon')}
      onClose={onClose}
      closeLabel={t('common.close')}
      className="h-[88vh] max-w-2xl"
    >
      <TextField
        type="search"
        value={search}
        placeholder={t('pos.catalog_edit.icon_search')}
        aria-label={t('pos.catalog_edit.icon_search')}
        onChange={(event) => onSearch(event.target.value)}
      />
      {groups.length === 0 && (
        <p className="py-12 text-center text-muted-foreground">{t('pos.catalog_edit.icon_no_match')}</p>
      )}
      {groups.map(({ id, icons }) => (
        <section key={id} className="mt-5">
          <h3 className="mb-2 text-sm font-semibold text-muted-foreground">{t(groupOf(id))}</h3>
          <div className="grid grid-cols-[repeat(auto-fill,minmax(5.5rem,1fr))] gap-2">
            {icons.map((key) => (
              <button
                key={key}
                type="button"
                aria-pressed={key === chosen}
                onClick={() => onPick(key)}
                className={mergeClassNames(
                  'flex min-h-[88px] flex-col items-center gap-1.5 rounded-lg border border-transparent bg-muted px-1 pt-3 pb-2 transition-colors hover:bg-accent',
                  key === chosen && 'border-primary bg-primary-soft text-primary-ink',
                )}
              >
                <BuiltInIcon name={key} className="size-8" />
                <span className="line-clamp-2 text-center text-xs leading-tight">{t(nameOf(key))}</span>
              </button>
            ))}
          </div>
        </section>
      ))}
    </Dialog>
  )
}
