import { Suspense } from 'react'
import { lazyPage } from '../ui/lazy-page'
import { DeletedTablesDialog, DeleteTableDialog } from './deleted-tables'
import { closeDialog, useFloorStore } from './floor'
import { GuestsPrompt } from './guests-prompt'
import type { Go } from './opening'
import { RoomsDialog } from './rooms-dialog'
import { TableDialog } from './table-dialog'

const SelfOrderQrSheet = lazyPage(() => import('./qr-sheet'))

export function FloorDialogs({ go }: { go: Go }) {
  const dialog = useFloorStore((floor) => floor.dialog)
  switch (dialog?.kind) {
    case 'guests':
      return <GuestsPrompt key={dialog.table.id} table={dialog.table} go={go} />
    case 'delete':
      return <DeleteTableDialog table={dialog.table} />
    case 'table':
      return <TableDialog key={dialog.table?.id} table={dialog.table} />
    case 'trash':
      return <DeletedTablesDialog />
    case 'rooms':
      return <RoomsDialog />
    case 'qr':
      return (
        <Suspense fallback={null}>
          <SelfOrderQrSheet onClose={closeDialog} />
        </Suspense>
      )
    default:
      return null
  }
}
