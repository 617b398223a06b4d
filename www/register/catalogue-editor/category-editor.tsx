/*
 * Edits one category, or makes a new one, in a FormDialog. The fields live in local state, filled
 * from the given category or from defaults. Saving checks the name, builds one record and either
 * sends the changes or creates the category; a deletion goes through the same form action. Both
 * end in onSaved, which closes the dialog and then reloads the catalogue.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { contrastTextColor } from '../../format/colour'
import { CategoryIconPicker } from '../../icons/category-icon-picker'
import { api } from '../../shell/api'
import { saveChanges } from '../../state/form-changes'
import { Field, TextField } from '../../ui/field'
import { TouchSelect } from '../../ui/touch-select'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import type { DialogLife } from '../dialogs/dialogs'
import { report } from '../message'
import type { Category } from '../screen'
import { FormDialog, useFormAction } from './form-dialog'

const CATEGORY_SWATCHES = [
  '#F97316',
  '#EAB308',
  '#EF4444',
  '#22C55E',
  '#3B82F6',
  '#A855F7',
  '#EC4899',
  '#06B6D4',
  '#84CC16',
  '#92400E',
]
/**
 * Equal to the first swatch, letter for letter, so a new category opens with that swatch marked;
 * the mark compares strings exactly. The product editor uses it too, for a category added there.
 */
export const DEFAULT_CATEGORY_COLOR = '#F97316'

const PRINTERS = ['kitchen', 'bar', 'receipt', 'none'] as const

interface CategoryEditorProps extends DialogLife {
  category: Category | 'new'
}

export default function CategoryEditor({ category, onClose }: CategoryEditorProps) {
  const { t } = useTranslation()
  // null stands for a new category; it decides the title, the starting values, the call that saves
  // and whether deletion is offered.
  const known = category === 'new' ? null : category
  const form = useFormAction()
  // The reload is not awaited, so the form action ends without it, and a reload that fails goes to
  // report instead of showing as a failed save.
  const onSaved = () => {
    onClose()
    void report(reloadCatalog())
  }
  const [name, setName] = useState(known?.name ?? '')
  const [icon, setIcon] = useState(known?.icon ?? '')
  // A stored colour is kept even if it is none of the swatches; then no swatch is marked.
  const [color, setColor] = useState(known ? known.color : DEFAULT_CATEGORY_COLOR)
  const [printer, setPrinter] = useState<(typeof PRINTERS)[number]>(known?.printer_target ?? 'kitchen')

  const save = () => {
    if (!name.trim()) return form.refuse('pos.catalog_edit.err_name_required')
    // An icon that was cleared is sent as null, not as an empty string.
    const data = { name: name.trim(), color, icon: icon.trim() || null, printer_target: printer }
    return form.run(async () => {
      if (known) await saveChanges(data, known, (changes) => api.updateCategory(known.id, changes))
      else await api.createCategory(data)
      // Reached after the write has succeeded; a rejection skips it, so the dialog stays open with
      // what was typed.
      onSaved()
    }, 'err_save_failed')
  }

  return (
    <FormDialog
      title={
        known ? t('pos.catalog_edit.edit_category', { name: known.name }) : t('pos.catalog_edit.new_category')
      }
      form={form}
      onClose={onClose}
      onSave={() => void save()}
      deletion={
        known && {
          question: t('pos.catalog_edit.delete_category_confirm'),
          remove: () => api.deleteCategory(known.id).then(onSaved),
        }
      }
    >
      <Field label={t('pos.catalog_edit.label_name')}>
        {(control) => (
          <TextField {...control} autoFocus value={name} onChange={(event) => setName(event.target.value)} />
        )}
      </Field>
      <Field label={t('pos.catalog_edit.label_icon')}>
        {() => <CategoryIconPicker value={icon} onChange={setIcon} color={color} />}
      </Field>
      <Field label={t('pos.catalog_edit.label_color')}>
        {() => (
          <div className="flex flex-wrap gap-2">
            {CATEGORY_SWATCHES.map((swatch) => (
              <button
                key={swatch}
                type="button"
                aria-label={swatch}
                aria-pressed={swatch === color}
                onClick={() => setColor(swatch)}
                style={{ background: swatch, color: contrastTextColor(swatch) }}
                className="flex size-11 items-center justify-center rounded-lg aria-pressed:ring-2 aria-pressed:ring-foreground aria-pressed:ring-offset-2 aria-pressed:ring-offset-card-solid"
              >
                {swatch === color && <Check className="size-5" />}
              </button>
            ))}
          </div>
        )}
      </Field>
      <Field label={t('pos.catalog_edit.label_printer')}>
        {(control) => (
          <TouchSelect
            {...control}
            value={printer}
            onChange={(event) => setPrinter(event.target.value as typeof printer)}
          >
            {PRINTERS.map((target) => (
              <option key={target} value={target}>
                {t(`pos.catalog_edit.printer_${target}`)}
              </option>
            ))}
          </TouchSelect>
        )}
      </Field>
    </FormDialog>
  )
}
