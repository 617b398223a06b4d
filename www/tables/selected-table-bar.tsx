/*
 * Draws the bar of controls for the table selected on the map. Seats, shape and size are written
 * at once through editSelected, and the name once its field loses focus. Apart from the name
 * draft, the values shown come from the table passed in, so the bar follows the store and not a
 * form of its own. Copying, deleting and deselecting are left to the map editing module, and the
 * advanced button opens the table dialog.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { Circle, Copy, Minus, Plus, Settings2, Square, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { TextField } from '../ui/field'
import { Segmented } from '../ui/segmented'
import { openDialog } from './floor'
import { deleteSelected, deselect, duplicateSelected, editSelected } from './map-editing'
import { type Shape, SIZE_CLASSES, sizeClassOf, sizeOf, TABLE_SIZES } from './sizes'
import { useTableView } from './table-card'

/** Everything about the selected table, written as soon as it is chosen. */
export function SelectedTableBar({ table, mayDuplicate }: { table: ListedTable; mayDuplicate: boolean }) {
  const { t } = useTranslation()
  // The view counts a table as occupied for an order of its own as well as for one on a peer, and
  // either disables the delete button below.
  const { view } = useTableView(table)
  // The draft takes table.name at mounting and not on later renders, so showing another table
  // needs a fresh mount.
  const [name, setName] = useState(table.name)
  // The class is not stored but worked out from the longest side: 110 by 70 counts as M. Choosing
  // a shape therefore also writes the matching measures, so an M rectangle of 120 by 80 becomes a
  // circle of 100 by 100, which still reads as M.
  const size = sizeClassOf(sizeOf(table))
  const edit = (change: Parameters<typeof editSelected>[1]) => void editSelected(table.id, change)
  // Runs on blur; Enter merely blurs the field, so that both ways save through one path. A blank
  // name, or one equal to the stored name after trimming, writes nothing and resets the field to
  // the stored name.
  const saveName = () => {
    const wanted = name.trim()
    if (wanted && wanted !== table.name) edit({ name: wanted })
    else setName(table.name)
  }
  return (
    <div className="flex min-h-16 flex-wrap items-center gap-2 px-4 py-2">
      <TextField
        aria-label={t('tables.form.name_label')}
        className="w-36"
        maxLength={20}
        value={name}
        onChange={(event) => setName(event.target.value)}
        onBlur={saveName}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      <div className="flex items-center rounded-lg bg-secondary">
        <SeatButton
          label={t('tables.inline.seats_minus_title')}
          disabled={table.seats <= 1}
          onClick={() => edit({ seats: table.seats - 1 })}
          icon={Minus}
        />
        <span className="min-w-14 text-center text-sm tabular-nums">
          <b className="text-base font-semibold">{table.seats}</b> {t('tables.inline.seats_label')}
        </span>
        <SeatButton
          label={t('tables.inline.seats_plus_title')}
          onClick={() => edit({ seats: table.seats + 1 })}
          icon={Plus}
        />
      </div>
      <Segmented<Shape>
        label={t('tables.form.shape_label')}
        value={table.shape}
        onChange={(shape) => edit({ shape, ...TABLE_SIZES[size][shape] })}
        options={[
          {
            value: 'rect',
            label: <Square aria-label={t('tables.inline.shape_rect_title')} className="size-5" />,
          },
          {
            value: 'circle',
            label: <Circle aria-label={t('tables.inline.shape_circle_title')} className="size-5" />,
          },
        ]}
      />
      <Segmented
        label={t('tables.form.size_label')}
        value={size}
        onChange={(wanted) => edit(TABLE_SIZES[wanted][table.shape])}
        options={SIZE_CLASSES.map((value) => ({ value, label: value }))}
      />
      {mayDuplicate && (
        <Button
          variant="outline"
          className="h-touch"
          title={t('tables.inline.duplicate_title')}
          onClick={() => void duplicateSelected(table)}
        >
          <Copy className="size-4" />
          {t('tables.inline.duplicate_btn')}
        </Button>
      )}
      <Button
        variant="outline"
        className="h-touch"
        title={t('tables.inline.advanced_title')}
        onClick={() => openDialog({ kind: 'table', table })}
      >
        <Settings2 className="size-4" />
        {t('tables.inline.advanced_btn')}
      </Button>
      <Button
        variant="outline"
        className="h-touch text-destructive-ink"
        disabled={view.occupied}
        title={t(view.occupied ? 'tables.inline.delete_title_occupied' : 'tables.inline.delete_title_free')}
        onClick={() => deleteSelected(table)}
      >
        <Trash2 className="size-4" />
        {t('tables.inline.delete_btn')}
      </Button>
      <Button
        variant="ghost"
        size="icon"
        className="ml-auto size-touch"
        aria-label={t('tables.inline.deselect_title')}
        title={t('tables.inline.deselect_title')}
        onClick={deselect}
      >
        <X className="size-5" />
      </Button>
    </div>
  )
}

interface SeatButtonProps {
  label: string
  disabled?: boolean
  onClick: () => void
  /**
   * Takes the component itself and not an element, so that SeatButton sets the size. It is renamed
   * to Icon there because JSX reads a lowercase tag as an HTML element.
   */
  icon: typeof Plus
}

const SeatButton = ({ label, disabled, onClick, icon: Icon }: SeatButtonProps) => (
  <Button
    variant="ghost"
    className="size-touch px-0"
    aria-label={label}
    title={label}
    disabled={disabled}
    onClick={onClick}
  >
    <Icon className="size-4" />
  </Button>
)
