/*
 * Shows the tables of the selected room as a grid or a map and leads from a table to its order.
 * The floor store holds the view, the room, the edit mode and the open dialog, so the header, the
 * room bar and the body agree without passing these to one another. Tables keeps that store up to
 * date through followFloor for as long as the page is mounted. A tap travels up through onOpen to
 * tapTable, which gets a navigate function to leave the page with. Buttons that change the plan
 * mostly just open a dialog, which FloorDialogs then renders.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import {
  Check,
  DoorOpen,
  LayoutGrid,
  Map as MapIcon,
  Pencil,
  Plus,
  QrCode,
  ShoppingCart,
  Trash2,
} from 'lucide-react'
import { Suspense, useCallback, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useFlag } from '../state/config'
import { usePeerTablesStore } from '../state/peer-tables'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { lazyPage } from '../ui/lazy-page'
import { LoadingScreen } from '../ui/loading-screen'
import { Places } from '../ui/places'
import { Segmented } from '../ui/segmented'
import { markOf, useBookingStore } from './booking-link'
import { chooseView, followFloor, openDialog, selectRoom, toggleEditing, useFloorStore } from './floor'
import { FloorDialogs } from './floor-dialogs'
import { useMayEditFloor } from './may-edit'
import { startCounterSale, tapTable } from './opening'
import { isTableOccupied } from './state'
import { TableCard } from './table-card'

/**
 * Fetched by a dynamic import, which is why the map is rendered inside a Suspense boundary with
 * the loading screen as its fallback.
 */
const FloorMap = lazyPage(() => import('./floor-map'))

/** The home of table service: every table with its state, and the way to its order. */
export default function Tables() {
  const navigate = useNavigate()
  const withBookings = useFlag('module.zoltbook')
  // followFloor returns the function that stops it, and the effect hands that to React as its
  // cleanup. When the booking flag changes, the old follower stops before a new one starts with
  // the new value.
  useEffect(() => followFloor(withBookings), [withBookings])
  // Both callbacks keep their identity between renders as long as navigate does, so the grid and
  // the map aren't handed a new onOpen each time. The promises are dropped on purpose, since a
  // click handler has nobody to wait for them.
  const go = useCallback((path: string) => void navigate(path), [navigate])
  const open = useCallback((table: ListedTable, pay?: boolean) => void tapTable(go, table, pay), [go])
  const loading = useFloorStore((floor) => floor.loading)
  const view = useFloorStore((floor) => floor.view)
  return (
    <div className="flex h-full flex-col">
      <Header onCounterSale={() => void startCounterSale(go)} />
      <RoomBar />
      {loading ? (
        <LoadingScreen />
      ) : view === 'map' ? (
        <Suspense fallback={<LoadingScreen />}>
          <FloorMap onOpen={open} />
        </Suspense>
      ) : (
        <TableGrid onOpen={open} />
      )}
      <FloorDialogs go={go} />
    </div>
  )
}

/**
 * The switch writes the view to the floor store through chooseView, and Tables reads it there to
 * pick the body. The counter sale comes in as a callback because it needs the page's navigate
 * function.
 */
function Header({ onCounterSale }: { onCounterSale: () => void }) {
  const { t } = useTranslation()
  const view = useFloorStore((floor) => floor.view)
  return (
    <header className="flex flex-wrap items-center gap-x-3 gap-y-2 px-4 pt-4 pb-3">
      <div className="min-w-0 flex-1 basis-52">
        <h1 className="text-2xl font-semibold leading-tight">{t('tables.title')}</h1>
        <Counts />
      </div>
      <Segmented
        label={t('tables.title')}
        value={view}
        onChange={chooseView}
        options={[
          { value: 'grid', label: <ViewLabel icon={LayoutGrid} text={t('tables.view_grid')} /> },
          { value: 'map', label: <ViewLabel icon={MapIcon} text={t('tables.view_map')} /> },
        ]}
      />
      <Button size="lg" title={t('tables.counter_sale_title')} onClick={onCounterSale}>
        <ShoppingCart className="size-4" />
        {t('tables.counter_sale')}
      </Button>
    </header>
  )
}

const ViewLabel = ({ icon: Icon, text }: { icon: typeof LayoutGrid; text: string }) => (
  <>
    <Icon className="size-4" />
    {text}
  </>
)

/**
 * Free and occupied cover the selected room only: 8 tables with 3 occupied give 5 free. Reserved
 * counts the marked tables of all rooms, so it can be higher than the number of tables in view.
 */
function Counts() {
  const { t } = useTranslation()
  const tables = useFloorStore((floor) => floor.tables)
  const roomId = useFloorStore((floor) => floor.roomId)
  const peers = usePeerTablesStore((state) => state.tables)
  // Taken whole, without a selector, because markOf needs the full booking state; any change in
  // that store renders the counts again.
  const bookings = useBookingStore()
  const withBookings = useFlag('module.zoltbook')
  const room = tables.filter((table) => table.room_id === roomId)
  // A table that no other till has reported has no entry in peers, so isTableOccupied must cope
  // with undefined there.
  const occupied = room.filter((table) => isTableOccupied(table, peers.get(table.id))).length
  const reserved = withBookings ? tables.filter((table) => markOf(table, bookings)).length : 0
  const counts = [
    t('tables.free_count', { count: room.length - occupied }),
    t('tables.occupied_count', { count: occupied }),
  ]
  // The stale notice takes the place of the reserved number, so an outdated count isn't shown as
  // current. With fresh data and nothing reserved the paragraph is empty but keeps its minimum
  // height.
  return (
    <div className="text-sm text-muted-foreground tabular-nums">
      <p>{counts.join(' · ')}</p>
      {/* Keeps its line: what the booking service says moves no table. */}
      {withBookings && (
        <p
          role="status"
          className={mergeClassNames('min-h-5', bookings.isStale && 'font-medium text-warning-ink')}
        >
          {bookings.isStale
            ? t('tables.reservations_stale')
            : reserved > 0 && t('tables.reserved_count_zoltbook', { count: reserved })}
        </p>
      )}
    </div>
  )
}

/** The shop's rooms, and beside them what changes the plan. */
function RoomBar() {
  const { t } = useTranslation()
  const rooms = useFloorStore((floor) => floor.rooms)
  const roomId = useFloorStore((floor) => floor.roomId)
  // Without rooms the switch is left out and the tools stay at the right edge; with rooms, its
  // automatic margin pushes them there.
  return (
    <div className="flex flex-wrap items-center justify-end gap-x-1 gap-y-2 px-4 pb-3">
      {rooms.length > 0 && (
        <Segmented
          label={t('tables.rooms.title')}
          value={roomId ?? ''}
          onChange={selectRoom}
          className="mr-auto"
          options={rooms.map(({ id, name }) => ({ value: id, label: <span className="px-2">{name}</span> }))}
        />
      )}
      <PlanTools />
    </div>
  )
}

/**
 * The QR button depends on its module flag and the trash on there being deleted tables; neither
 * asks for the right to edit. Rooms, new tables and the layout mode do ask for it, and the layout
 * mode also needs the map view.
 */
function PlanTools() {
  const { t } = useTranslation()
  // Selecting a boolean here, and only the length of the deleted list below, renders the tools
  // again just when those results change.
  const isMap = useFloorStore((floor) => floor.view === 'map')
  const editing = useFloorStore((floor) => floor.editing)
  const deleted = useFloorStore((floor) => floor.deleted.length)
  const mayEdit = useMayEditFloor()
  const selfOrder = useFlag('module.self_order')
  return (
    <>
      {selfOrder && (
        <Tool title={t('selforder.qr_title')} icon={QrCode} onClick={() => openDialog({ kind: 'qr' })}>
          {t('selforder.qr_btn')}
        </Tool>
      )}
      {deleted > 0 && (
        <Tool title={t('tables.trash_btn_title')} icon={Trash2} onClick={() => openDialog({ kind: 'trash' })}>
          {t('tables.trash_btn', { count: deleted })}
        </Tool>
      )}
      {mayEdit && (
        <>
          <Tool
            title={t('tables.manage_rooms_title')}
            icon={DoorOpen}
            onClick={() => openDialog({ kind: 'rooms' })}
          >
            {t('tables.manage_rooms')}
          </Tool>
          <Tool icon={Plus} onClick={() => openDialog({ kind: 'table', table: null })}>
            {t('tables.add_table')}
          </Tool>
          {isMap && (
            <Tool
              title={t('tables.layout_edit_title')}
              icon={editing ? Check : Pencil}
              pressed={editing}
              onClick={toggleEditing}
            >
              {t(editing ? 'tables.layout_done' : 'tables.layout_edit')}
            </Tool>
          )}
        </>
      )}
    </>
  )
}

interface ToolProps {
  title?: string
  icon: typeof Plus
  /**
   * Set only for a tool that switches something on and off. Left undefined, it leaves out
   * aria-pressed, so a plain action isn't announced as a toggle.
   */
  pressed?: boolean
  onClick: () => void
  children: string
}

/**
 * The rest holds title and onClick, which go to the button unchanged.
 */
const Tool = ({ icon: Icon, pressed, children, ...rest }: ToolProps) => (
  <Button variant={pressed ? 'default' : 'ghost'} className="h-touch px-3" aria-pressed={pressed} {...rest}>
    <Icon className="size-4" />
    {children}
  </Button>
)

function TableGrid({ onOpen }: { onOpen: (table: ListedTable, pay?: boolean) => void }) {
  const { t } = useTranslation()
  const tables = useFloorStore((floor) => floor.tables)
  const roomId = useFloorStore((floor) => floor.roomId)
  const mayEdit = useMayEditFloor()
  // The room as key mounts Places anew on a change of room, so nothing it or its scroll position
  // held carries over. Cards and the add tile are spread into one flat array, which makes the tile
  // one more place after the last table.
  return (
    <Places
      key={roomId}
      label={t('tables.title')}
      className="grid min-h-0 flex-1 auto-rows-min grid-cols-[repeat(auto-fill,minmax(11.5rem,1fr))] gap-3 overflow-y-auto px-4 pt-1 pb-4"
    >
      {[
        ...tables
          .filter((table) => table.room_id === roomId)
          .map((table) => <TableCard key={table.id} table={table} onOpen={onOpen} />),
        ...(mayEdit ? [<AddTable key="add" />] : []),
      ]}
    </Places>
  )
}

/**
 * A null table asks the dialog for a new one, just as the tool in the room bar does, so both ways
 * lead to the same form.
 */
function AddTable() {
  const { t } = useTranslation()
  return (
    <button
      type="button"
      onClick={() => openDialog({ kind: 'table', table: null })}
      className="flex h-full min-h-36 w-full flex-col items-center justify-center gap-2 rounded-2xl border-2 border-dashed border-input text-sm font-medium text-muted-foreground transition-colors hover:bg-accent"
    >
      <Plus className="size-6" />
      {t('tables.add_table')}
    </button>
  )
}
