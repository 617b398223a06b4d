/*
 * Lists the rooms of the floor store in a dialog and lets the user add, rename, reorder and delete
 * them. The changes go through run, which blocks a second change, calls the api and then reloads
 * the floor, so the list is redrawn from what is stored and not from a local copy. Text being
 * typed lives in local state and is cleared inside the change, after the api call has succeeded.
 */
import type { Room } from '@zoltpos/pos-services/tables/rooms'
import { ArrowDown, ArrowUp, Check, Pencil, Plus, Trash2, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { uiConfirm } from '../state/dialogs'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { TextField } from '../ui/field'
import { closeDialog, loadFloor, useFloorStore } from './floor'

/** Adds, orders, renames and removes the shop's rooms. */
export function RoomsDialog() {
  const { t } = useTranslation()
  const rooms = useFloorStore((floor) => floor.rooms)
  const [added, setAdded] = useState('')
  // Holds the room being renamed with its draft name. It is a single value, so opening another
  // room's field replaces the earlier draft.
  const [renaming, setRenaming] = useState<{ id: string; name: string } | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')

  // Wraps a change with the busy flag, the error text and the reload. It does not rethrow: a
  // failure is logged and shown at the foot of the dialog, and the floor is then not reloaded.
  async function run(change: () => Promise<unknown>) {
    // The buttons are disabled while busy, but Enter in the text fields still gets here, so the
    // check is needed as well.
    if (busy) return
    setBusy(true)
    setError('')
    try {
      await change()
      await loadFloor()
    } catch (failure) {
      console.error('[tables] rooms:', failure)
      setError(t('common.change_failed'))
    } finally {
      setBusy(false)
    }
  }

  const add = () =>
    added.trim() &&
    run(async () => {
      await api.createRoom({ name: added.trim() })
      // Comes after the api call, so that a failed call leaves the typed name in place for another
      // try.
      setAdded('')
    })
  const rename = () =>
    run(async () => {
      // A blank name writes nothing and just closes the field, which keeps the old name.
      if (renaming?.name.trim()) await api.updateRoom(renaming.id, { name: renaming.name.trim() })
      setRenaming(null)
    })
  const move = (from: number, to: number) =>
    run(() => {
      // toSpliced returns new arrays, so the rooms held by the store are not altered. With A, B, C
      // and a move from 2 to 1, C is taken out and put back at 1, which gives A, C, B.
      const moved = rooms.toSpliced(from, 1).toSpliced(to, 0, rooms[from]!)
      // Rooms of the booking service may share a place; they get one each.
      const places = rooms.map(({ sort_order }) => sort_order)
      // Distinct places are kept and dealt out again in the new order; when two are equal, the
      // indexes 0, 1, 2 and so on replace them. Swapping equal places would change nothing.
      const own = new Set(places).size === places.length ? places : [...places.keys()]
      // Writes just the rooms whose place differs. If A, B, C have places 0, 0, 1 and C moves up,
      // the new places are 0, 1, 2 for A, C, B: A and C already fit and B alone is written.
      return Promise.all(
        moved.flatMap(({ id, sort_order }, at) =>
          sort_order === own[at] ? [] : [api.updateRoom(id, { sort_order: own[at] })],
        ),
      )
    })
  async function remove({ id, name }: Room) {
    // Asked outside run, so the dialog is not busy while the question is open.
    if (!(await uiConfirm(t('tables.rooms.confirm_delete', { name })))) return
    await run(async () => {
      const answer = await api.deleteRoom(id)
      if (answer.ok) return
      const hasTables = 'reason' in answer && answer.reason === 'room has active tables'
      // A refusal does not throw, so run still reloads the floor afterwards. The message survives
      // that, since run clears the error at its start and not at its end.
      setError(
        hasTables ? t('tables.rooms.error_has_tables', { name }) : t('tables.rooms.error_delete_failed'),
      )
    })
  }

  return (
    <Dialog
      width="md"
      title={
        <>
          {t('tables.rooms.title')}
          <span className="block text-sm font-normal text-muted-foreground">
            {rooms.length === 1
              ? t('tables.rooms.count_one')
              : t('tables.rooms.count_other', { count: rooms.length })}
          </span>
        </>
      }
      onClose={closeDialog}
      onKey={({ key }) => {
        // With a rename open, Escape drops the draft and answers true. In other cases the handler
        // answers undefined.
        if (key !== 'Escape' || !renaming) return
        setRenaming(null)
        return true
      }}
      footer={
        <Button variant="secondary" size="lg" onClick={closeDialog}>
          {t('common.close')}
        </Button>
      }
    >
      <div className="mb-4 flex gap-2">
        <TextField
          aria-label={t('tables.rooms.add_label')}
          placeholder={t('tables.rooms.add_placeholder')}
          maxLength={40}
          value={added}
          onChange={(event) => setAdded(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && void add()}
        />
        <Button className="h-auto" disabled={busy || !added.trim()} onClick={() => void add()}>
          <Plus className="size-4" />
          {t('tables.rooms.add_btn')}
        </Button>
      </div>
      {rooms.length === 0 && (
        <p className="py-8 text-center text-muted-foreground">{t('tables.rooms.empty')}</p>
      )}
      <ol className="flex flex-col">
        {rooms.map((room, at) => (
          <li key={room.id} className="flex min-h-14 items-center gap-1 border-b py-1 last:border-0">
            {renaming?.id === room.id ? (
              <>
                <TextField
                  ref={(field) => field?.focus()}
                  aria-label={t('tables.rooms.rename_title')}
                  value={renaming.name}
                  onChange={(event) => setRenaming({ id: room.id, name: event.target.value })}
                  onKeyDown={(event) => event.key === 'Enter' && void rename()}
                />
                <Tool label={t('common.save')} disabled={busy} onClick={() => void rename()}>
                  <Check className="size-5" />
                </Tool>
                <Tool label={t('common.cancel')} onClick={() => setRenaming(null)}>
                  <X className="size-5" />
                </Tool>
              </>
            ) : (
              <>
                <span className="w-7 shrink-0 text-center text-sm text-muted-foreground tabular-nums">
                  {at + 1}
                </span>
                <span className="min-w-0 flex-1 truncate font-medium">{room.name}</span>
                <Tool
                  label={t('tables.rooms.move_up_title')}
                  disabled={busy || at === 0}
                  onClick={() => void move(at, at - 1)}
                >
                  <ArrowUp className="size-5" />
                </Tool>
                <Tool
                  label={t('tables.rooms.move_down_title')}
                  disabled={busy || at === rooms.length - 1}
                  onClick={() => void move(at, at + 1)}
                >
                  <ArrowDown className="size-5" />
                </Tool>
                <Tool
                  label={t('tables.rooms.rename_title')}
                  onClick={() => setRenaming({ id: room.id, name: room.name })}
                >
                  <Pencil className="size-4" />
                </Tool>
                <Tool
                  label={t('tables.rooms.delete_room_title')}
                  disabled={busy}
                  onClick={() => void remove(room)}
                >
                  <Trash2 className="size-4 text-destructive-ink" />
                </Tool>
              </>
            )}
          </li>
        ))}
      </ol>
      {error && (
        <p role="alert" className="mt-3 rounded-lg bg-destructive-soft px-3 py-2 text-destructive-ink">
          {error}
        </p>
      )}
    </Dialog>
  )
}

/**
 * The label serves as both the tooltip and the accessible name, because the button shows nothing
 * but an icon.
 */
interface ToolProps {
  label: string
  disabled?: boolean
  onClick: () => void
  children: ReactNode
}

const Tool = ({ label, disabled, onClick, children }: ToolProps) => (
  <Button
    variant="ghost"
    size="icon"
    className="size-touch"
    aria-label={label}
    title={label}
    disabled={disabled}
    onClick={onClick}
  >
    {children}
  </Button>
)
