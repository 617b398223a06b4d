import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { TriangleAlert, X } from 'lucide-react'
import { memo, type PointerEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { mergeClassNames } from '../ui/class-names'
import { openDialog } from './floor'
import { useMapEditing } from './map-editing'
import { sizeOf } from './sizes'
import { LOOKS, STATES, useTableView } from './table-card'

interface FloorTableShapeProps {
  table: ListedTable
  editing: boolean
  onOpen: (table: ListedTable, pay?: boolean) => void
  onPress: (table: ListedTable, kind: 'drag' | 'resize', event: PointerEvent) => void
}

/** One table on the map. While another one is dragged it is not drawn anew. */
export const FloorTableShape = memo(function FloorTableShape(props: FloorTableShapeProps) {
  const { table, editing, onOpen, onPress } = props
  const { t } = useTranslation()
  const { mark, view } = useTableView(table)
  const gesture = useMapEditing((state) => (state.gesture?.tableId === table.id ? state.gesture : null))
  const selected = useMapEditing((state) => state.selectedId === table.id) && editing
  const { x, y } = gesture?.kind === 'drag' ? gesture : table
  const { width, height } = gesture?.kind === 'resize' ? gesture : sizeOf(table)
  const names = { name: table.name, seats: table.seats }
  const hint = editing
    ? t('tables.floor_table.tooltip_edit', names) +
      t(
        gesture && !gesture.snapping
          ? 'tables.floor_table.tooltip_snap_off'
          : 'tables.floor_table.tooltip_snap_on',
      )
    : t(table.order ? 'tables.floor_table.tooltip_view_occupied' : 'tables.floor_table.tooltip_view', names)
  return (
    <div
      style={{ left: x, top: y, width, height, rotate: table.rotation ? `${table.rotation}deg` : undefined }}
      className={mergeClassNames('absolute', (gesture || selected) && 'z-10', editing && 'touch-none')}
    >
      <button
        type="button"
        title={hint}
        aria-label={`${table.name}, ${t(STATES[view.kind])}`}
        onContextMenu={editing ? (event) => event.preventDefault() : undefined}
        onClick={editing ? undefined : () => onOpen(table)}
        onPointerDown={editing ? (event) => onPress(table, 'drag', event) : undefined}
        className={mergeClassNames(
          '@container flex size-full flex-col items-center justify-center gap-0.5 overflow-hidden border-2 px-1 text-center leading-tight shadow-sm',
          table.shape === 'circle' ? 'rounded-full' : 'rounded-xl',
          LOOKS[view.kind].tile,
          editing ? 'cursor-grab' : 'transition-transform active:scale-[.97]',
          gesture?.kind === 'drag' && 'cursor-grabbing opacity-90 shadow-lg',
          selected && 'outline-2 outline-offset-3 outline-ring',
        )}
      >
        <span className="max-w-full truncate font-semibold">{table.name}</span>
        {table.order ? (
          <span
            className={mergeClassNames(
              // A table is as large as it is, whatever the type.
              'text-[min(0.875rem,16cqw)] font-medium tabular-nums',
              view.paid > 0 && 'text-success-ink',
            )}
          >
            {formatMoney(view.due)}
          </span>
        ) : mark && !view.occupied ? (
          <span className="flex max-w-full flex-col text-[min(0.6875rem,14cqw)] leading-tight text-warning-ink">
            <span className="flex flex-wrap justify-center gap-x-1">
              {t('tbl.reserved')} <b className="font-semibold tabular-nums">{mark.slotTime.slice(0, 5)}</b>
            </span>
            {/* A round table is narrower down there. */}
            <span className={table.shape === 'circle' ? 'truncate px-3' : 'truncate px-1'}>
              {mark.guestName}
            </span>
          </span>
        ) : (
          <span className="text-xs text-muted-foreground tabular-nums">{table.seats}</span>
        )}
      </button>
      {view.openBills > 1 && (
        <span
          title={t('tables.conflict_title')}
          className="absolute -top-2 -left-2 flex size-6 items-center justify-center rounded-full bg-destructive text-destructive-foreground"
        >
          <TriangleAlert className="size-3.5" />
        </span>
      )}
      {editing && !selected && !view.occupied && (
        <button
          type="button"
          aria-label={t('tables.delete_table_label')}
          onClick={() => openDialog({ kind: 'delete', table })}
          onPointerDown={(event) => event.stopPropagation()}
          className="absolute -top-3 -right-3 flex size-8 items-center justify-center rounded-full border bg-card-solid text-muted-foreground shadow-sm before:absolute before:-inset-2"
        >
          <X className="size-4" />
        </button>
      )}
      {selected && (
        <span
          title={t(
            table.shape === 'circle'
              ? 'tables.floor_table.resize_circle_title'
              : 'tables.floor_table.resize_rect_title',
          )}
          onPointerDown={(event) => onPress(table, 'resize', event)}
          className="absolute -right-3 -bottom-3 size-6 cursor-nwse-resize touch-none rounded-full border-2 border-white bg-ring shadow-md before:absolute before:-inset-3"
        />
      )}
      {gesture?.kind === 'resize' && (
        <span className="absolute -top-9 left-1/2 -translate-x-1/2 whitespace-nowrap rounded-md bg-foreground px-2 py-1 text-sm font-medium text-background tabular-nums">
          {Math.round(width)} × {Math.round(height)}
        </span>
      )}
    </div>
  )
})
