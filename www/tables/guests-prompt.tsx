import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Spinner } from '../ui/spinner'
import { QuickPicks, Stepper } from '../ui/stepper'
import { closeDialog } from './floor'
import { type Go, openFreeTable } from './opening'

const QUICK = [1, 2, 3, 4, 5, 6, 7, 8]

export function GuestsPrompt({ table, go }: { table: ListedTable; go: Go }) {
  const { t } = useTranslation()
  const [guests, setGuests] = useState(Math.max(1, Math.min(2, table.seats)))
  const [busy, setBusy] = useState(false)
  const person = t(guests === 1 ? 'tables.guests.person' : 'tables.guests.people')
  const open = (count: number | null) => {
    if (busy) return
    setBusy(true)
    void openFreeTable(go, table, count).finally(() => setBusy(false))
  }
  return (
    <Dialog
      title={
        <>
          <span className="block text-sm font-normal text-muted-foreground">
            {t('tables.title')} · {table.name}
          </span>
          {t('tables.guests.title')}
        </>
      }
      onClose={closeDialog}
      closeLabel={t('common.close')}
      footer={
        <>
          <Button variant="secondary" size="lg" className="h-14" disabled={busy} onClick={() => open(null)}>
            {t('tables.guests.skip')}
          </Button>
          <Button
            size="lg"
            className="h-14 grow-3! whitespace-normal px-3 leading-tight"
            disabled={busy}
            onClick={() => open(guests)}
          >
            {busy && <Spinner className="size-5" />}
            {t('tables.guests.open_table', { guests, person })}
          </Button>
        </>
      }
    >
      <p className="mb-5 text-muted-foreground">{t('tables.guests.hint')}</p>
      <Stepper
        value={guests}
        unit={person}
        lessLabel={`− ${t('tables.guests.person')}`}
        moreLabel={`+ ${t('tables.guests.person')}`}
        disabled={busy}
        onChange={setGuests}
      />
      <p className="mt-5 mb-2 text-sm font-medium text-muted-foreground">{t('tables.guests.quick_pick')}</p>
      <QuickPicks
        label={t('tables.guests.quick_pick')}
        values={QUICK}
        value={guests}
        disabled={busy}
        onChange={setGuests}
      />
      <p className="mt-4 text-sm text-muted-foreground tabular-nums">
        {t('tables.guests.capacity_hint')} {table.seats}
      </p>
    </Dialog>
  )
}
