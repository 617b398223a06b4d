/*
 * Two dialogs of the floor plan: one asks before a table is deleted, the other lists the deleted
 * tables and offers to restore them. Neither keeps state of its own: the table to delete comes in
 * as a prop, the list from the floor store. The work itself is handed to the plan edits.
 */
import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { useTranslation } from 'react-i18next'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { ListRow } from '../ui/list-row'
import { closeDialog, useFloorStore } from './floor'
import { deleteTable, restoreTable } from './plan-edits'

/**
 * Delete only starts the edit and doesn't wait for it, and nothing here closes the dialog
 * afterwards; cancelling does so directly.
 */
export function DeleteTableDialog({ table }: { table: ListedTable }) {
  const { t } = useTranslation()
  return (
    <Dialog
      role="alertdialog"
      title={t('tables.delete_confirm.title', { name: table.name })}
      onClose={closeDialog}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={closeDialog}>
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" size="lg" onClick={() => void deleteTable(table)}>
            {t('common.delete')}
          </Button>
        </>
      }
    >
      <p>{t('tables.delete_confirm.body')}</p>
      <p className="mt-2 text-sm text-muted-foreground">{t('tables.delete_confirm.receipts_note')}</p>
    </Dialog>
  )
}

export function DeletedTablesDialog() {
  const { t } = useTranslation()
  // Selecting this one field spares the dialog a new render when other parts of the floor change.
  // Rows are keyed by id, and a table without a room name shows a dash.
  const deleted = useFloorStore((floor) => floor.deleted)
  return (
    <Dialog width="md" title={t('tables.recycle.title')} onClose={closeDialog} closeLabel={t('common.close')}>
      <p className="mb-3 text-muted-foreground">{t('tables.recycle.hint')}</p>
      {deleted.length === 0 && (
        <p className="py-8 text-center text-muted-foreground">{t('tables.recycle.empty')}</p>
      )}
      <ul className="flex flex-col gap-1">
        {deleted.map(({ id, name, room_name, seats }) => (
          <li key={id}>
            <ListRow
              leading={<Badge variant="secondary">{name}</Badge>}
              title={room_name || '—'}
              detail={t('tables.recycle.seats_hint', { seats })}
              trailing={
                <Button variant="outline" className="h-touch" onClick={() => void restoreTable(id)}>
                  {t('tables.recycle.restore_btn')}
                </Button>
              }
            />
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
