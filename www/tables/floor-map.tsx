import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { Plus } from 'lucide-react'
import { type PointerEvent, useCallback, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isTyping } from '../shell/keys'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { leaveField } from '../ui/leave-field'
import { useKeys } from '../ui/use-keys'
import { openDialog, useFloorStore } from './floor'
import { FloorTableShape } from './floor-table-shape'
import type { Pointer } from './layout-editing'
import {
  deselect,
  endEditing,
  finish,
  follow,
  pressKey,
  startDrag,
  startResize,
  useMapEditing,
} from './map-editing'
import { useMayEditFloor } from './may-edit'
import { SelectedTableBar } from './selected-table-bar'
import { canvasSize } from './sizes'

const leave = () => {
  leaveField()
  deselect()
}

interface FloorMapProps {
  onOpen: (table: ListedTable, pay?: boolean) => void
}

/** The room to scale: a centimetre is a pixel. */
export default function FloorMap({ onOpen }: FloorMapProps) {
  const allTables = useFloorStore((floor) => floor.tables)
  const room = useFloorStore((floor) => floor.rooms.find(({ id }) => id === floor.roomId))
  const editing = useFloorStore((floor) => floor.editing)
  const mayEdit = useMayEditFloor()
  const frame = useRef<HTMLDivElement>(null)
  const finger = useRef<number>(undefined)
  const tables = allTables.filter((table) => table.room_id === room?.id)
  const { width, height } = canvasSize(room)

  useEffect(() => (editing ? endEditing : undefined), [editing])
  useKeys((event) => !isTyping(event) && pressKey(event), { enabled: editing })

  const pointerAt = useCallback((event: PointerEvent): Pointer => {
    const { left, top } = frame.current!.getBoundingClientRect()
    const { scrollLeft, scrollTop } = frame.current!
    return { x: event.clientX - left + scrollLeft, y: event.clientY - top + scrollTop, exact: event.altKey }
  }, [])
  const press = useCallback(
    (table: ListedTable, kind: 'drag' | 'resize', event: PointerEvent) => {
      event.stopPropagation()
      // A second finger would throw the table to where that came down.
      if (useMapEditing.getState().gesture) return
      finger.current = event.pointerId
      frame.current!.setPointerCapture(event.pointerId)
      if (kind === 'drag') startDrag(table, pointerAt(event), { width, height })
      else startResize(table, pointerAt(event))
    },
    [pointerAt, width, height],
  )

  const end = (event: PointerEvent) => event.pointerId === finger.current && finish(pointerAt(event))

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {editing && <EditingBar tables={tables} mayEdit={mayEdit} />}
      <div
        ref={frame}
        className="relative min-h-0 flex-1 overflow-auto border-t bg-muted"
        onPointerDown={editing ? () => useMapEditing.getState().gesture || leave() : undefined}
        onPointerMove={(event) => event.pointerId === finger.current && follow(pointerAt(event))}
        onPointerUp={end}
        onPointerCancel={end}
      >
        <div
          style={{ width, height, backgroundSize: '40px 40px' }}
          className={mergeClassNames(
            'relative bg-card-solid',
            'bg-[linear-gradient(to_right,hsl(var(--border)/.6)_1px,transparent_1px),linear-gradient(to_bottom,hsl(var(--border)/.6)_1px,transparent_1px)]',
          )}
        >
          {tables.map((table) => (
            <FloorTableShape key={table.id} table={table} editing={editing} onOpen={onOpen} onPress={press} />
          ))}
        </div>
        {tables.length === 0 && <EmptyRoom mayEdit={mayEdit} />}
      </div>
    </div>
  )
}

function EmptyRoom({ mayEdit }: { mayEdit: boolean }) {
  const { t } = useTranslation()
  return (
    <div className="absolute inset-0 flex flex-col items-center justify-center gap-2 p-6 text-center">
      <p className="text-lg font-semibold">{t('tables.map.empty_title')}</p>
      <p className="text-muted-foreground">{t('tables.map.empty_hint')}</p>
      {mayEdit && (
        <Button size="lg" className="mt-3" onClick={() => openDialog({ kind: 'table', table: null })}>
          <Plus className="size-5" />
          {t('tables.map.add_first_table')}
        </Button>
      )}
    </div>
  )
}

/** As high without a selected table as with one: the map would move from under the second tap. */
function EditingBar({ tables, mayEdit }: { tables: ListedTable[]; mayEdit: boolean }) {
  const selectedId = useMapEditing((state) => state.selectedId)
  const selected = tables.find(({ id }) => id === selectedId)
  const table = selected ?? tables[0]
  return (
    <div className="grid *:col-start-1 *:row-start-1">
      {table && (
        <div className={selected ? undefined : 'invisible'}>
          <SelectedTableBar key={`${table.id} ${table.name}`} table={table} mayDuplicate={mayEdit} />
        </div>
      )}
      {!selected && <EditHint />}
    </div>
  )
}

function EditHint() {
  const { t } = useTranslation()
  const keys = [
    ['←↑→↓', t('tables.kbd_move')],
    ['Del', t('tables.kbd_delete')],
    ['Esc', t('tables.kbd_deselect')],
  ]
  return (
    <div className="flex min-h-16 flex-wrap items-center gap-x-5 gap-y-1 px-4 py-2 text-sm text-muted-foreground">
      <span className="min-w-60 flex-1">{t('tables.map.edit_hint')}</span>
      {keys.map(([key, text]) => (
        <span key={key} className="flex items-center gap-1.5">
          <kbd className="rounded border bg-card px-1.5 py-0.5 font-mono text-xs">{key}</kbd>
          {text}
        </span>
      ))}
    </div>
  )
}
