/*
 * Shows the form for a new table, or for an existing one when a table is passed in. The fields
 * live in local state and the preview follows them, but nothing is written before save. Saving
 * turns the chosen class and shape into measures and then goes to createTable, or through
 * saveChanges to changeTable. When a write fails, the dialog stays open with what was typed.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { saveChanges } from '../state/form-changes'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { Field, TextField } from '../ui/field'
import { Segmented } from '../ui/segmented'
import { QuickPicks, Stepper } from '../ui/stepper'
import { closeDialog, loadFloor, useFloorStore } from './floor'
import { changeTable, createTable, reportUnsaved } from './plan-edits'
import { type Shape, SIZE_CLASSES, type Size, sizeClassOf, sizeOf, TABLE_SIZES } from './sizes'

/**
 * The largest box the preview may fill; the proportions of the table are kept inside it.
 */
const PREVIEW: Size = { width: 140, height: 100 }

/** A new table, or everything that can be said of one. */
export function TableDialog({ table }: { table: ListedTable | null }) {
  const { t } = useTranslation()
  // Passed as a function so that the name is worked out at the first render alone. Tables added
  // later do not change the suggestion.
  const [name, setName] = useState(() => table?.name ?? nextName())
  const [seats, setSeats] = useState(table?.seats ?? 4)
  const [shape, setShape] = useState<Shape>(table?.shape ?? 'rect')
  const [size, setSize] = useState(() => (table ? sizeClassOf(sizeOf(table)) : 'M'))
  const [saving, setSaving] = useState(false)
  const trimmed = name.trim()

  async function save() {
    // Enter in the name field calls save directly, past the disabled button, so the conditions are
    // checked again here.
    if (!trimmed || seats < 1 || saving) return
    setSaving(true)
    const classSize = TABLE_SIZES[size][shape]
    const form = { name: trimmed, seats, shape, ...classSize }
    try {
      // createTable closes the dialog and reloads the floor itself. The await matters: without it
      // the finally block would end saving at once, and a failed call would miss the catch.
      if (!table) return await createTable(form)
      // One that was drawn in another size keeps it until somebody chooses one.
      const keepsSize = table.shape === shape && sizeClassOf(sizeOf(table)) === size
      // The form holds class measures, which may differ from the drawn ones. A rectangle of 100 by
      // 70 counts as M, so with shape and class untouched the opened values are given 120 by 80 as
      // well. Both sides then agree on the size, and it does not pass for a change.
      const opened = keepsSize ? { ...table, ...classSize } : table
      const saved = await saveChanges(form, opened, (changes) => changeTable(table.id, changes))
      // changeTable reports a failed write itself, so no second message is shown. The dialog stays
      // open for another try.
      if (saved === false) return
      closeDialog()
      await loadFloor()
    } catch (error) {
      reportUnsaved(error)
    } finally {
      setSaving(false)
    }
  }

  return (
    <Dialog
      title={table ? t('tables.form.title_edit', { name: table.name }) : t('tables.form.title_create')}
      onClose={closeDialog}
      closeLabel={t('common.close')}
      footer={
        <>
          <Button variant="secondary" size="lg" disabled={saving} onClick={closeDialog}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={saving || !trimmed} onClick={() => void save()}>
            {table ? t('tables.form.save_changes') : t('tables.form.create_seats', { seats })}
          </Button>
        </>
      }
    >
      <div className="mb-4 flex h-32 items-center justify-center rounded-xl bg-muted">
        <Preview shape={shape} size={TABLE_SIZES[size][shape]} name={trimmed || 'T?'} />
      </div>
      <div className="flex flex-col gap-4">
        <Field label={t('tables.form.name_label')}>
          {(control) => (
            <TextField
              {...control}
              value={name}
              maxLength={20}
              placeholder="T1"
              onChange={(event) => setName(event.target.value)}
              onKeyDown={(event) => event.key === 'Enter' && void save()}
            />
          )}
        </Field>
        <Group label={t('tables.form.shape_label')}>
          <Segmented
            label={t('tables.form.shape_label')}
            value={shape}
            onChange={setShape}
            options={[
              { value: 'rect', label: t('tables.form.shape_rect') },
              { value: 'circle', label: t('tables.form.shape_circle') },
            ]}
          />
        </Group>
        <Group label={t('tables.form.size_label')} hint={t('tables.form.size_hint')}>
          <Segmented
            label={t('tables.form.size_label')}
            value={size}
            onChange={setSize}
            options={SIZE_CLASSES.map((value) => ({ value, label: value }))}
          />
        </Group>
        <Group label={t('tables.form.capacity_label')}>
          <Stepper
            value={seats}
            unit={t('tables.form.seats_max')}
            lessLabel={t('tables.inline.seats_minus_title')}
            moreLabel={t('tables.inline.seats_plus_title')}
            onChange={setSeats}
          />
          <QuickPicks
            label={t('tables.form.capacity_label')}
            values={[2, 4, 6, 8]}
            value={seats}
            onChange={setSeats}
          />
        </Group>
      </div>
    </Dialog>
  )
}

/**
 * Counts the tables of the selected room, so a room with 3 tables suggests T4. The user can
 * overwrite it.
 */
const nextName = () => {
  const { tables, roomId } = useFloorStore.getState()
  return `T${tables.filter((table) => table.room_id === roomId).length + 1}`
}

/**
 * Puts a caption, and a hint if there is one, around controls that are given their own label for
 * accessibility, since the caption is a plain span.
 */
const Group = ({ label, hint, children }: { label: string; hint?: string; children: React.ReactNode }) => (
  <div className="flex flex-col gap-2">
    <span className="text-sm font-medium">{label}</span>
    {children}
    {hint && <span className="text-sm text-muted-foreground">{hint}</span>}
  </div>
)

function Preview({ shape, size, name }: { shape: Shape; size: Size; name: string }) {
  // The tighter side decides, and the 1 keeps small tables from being enlarged. An XL rectangle of
  // 200 by 120 gets 0.7 from the width and is drawn at 140 by 84; an XL circle gets 0.5 from the
  // height and is drawn at 100 by 100.
  const scale = Math.min(1, PREVIEW.width / size.width, PREVIEW.height / size.height)
  return (
    <span
      style={{ width: size.width * scale, height: size.height * scale }}
      className={mergeClassNames(
        'flex items-center justify-center overflow-hidden border-2 border-primary/45 bg-card-solid px-1 text-sm font-semibold',
        shape === 'circle' ? 'rounded-full' : 'rounded-xl',
      )}
    >
      <span className="truncate">{name}</span>
    </span>
  )
}
