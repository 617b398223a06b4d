/*
 * Moves the party at the current table to another one, or puts several tables on one bill. A
 * single tap moves or joins; the longer way first collects tables and then asks where their bill
 * goes. Both end in the same function, which saves the cart, calls the shell and, if that works,
 * points the cart at the resulting order and leaves for the home screen. Refusals and errors stay
 * in the dialog, so the cashier can try again.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { ArrowLeft, ArrowRight, Combine } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Answer, api } from '../../shell/api'
import { formatFiscalError } from '../../state/fiscal-texts'
import { usePeerTablesStore } from '../../state/peer-tables'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { Notice } from '../../ui/notice'
import { useCartStore } from '../cart/cart'
import { persistAllNewItems } from '../cart/saving'
import { goHome } from '../leaving'
import { staff } from '../sale'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

type Table = Answer<'db:tables:list'>[number]
/**
 * In 'single' a tap moves the party at once, in 'pick' it marks a table, in 'target' it says where
 * the marked ones go.
 */
type Mode = 'single' | 'pick' | 'target'

/**
 * Refusals that have a text of their own. Any other reason is told as something that changed
 * meanwhile.
 */
const REFUSALS = {
  source_has_payments: 'pos.transfer_err_source_has_payments',
  source_has_discount: 'pos.transfer_err_source_has_discount',
  different_customers: 'pos.transfer_err_different_customers',
} as const

/** A party changes its table, or several tables get one bill. */
export default function TableTransfer({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const tableId = useCartStore((cart) => cart.tableId)
  const [tables, setTables] = useState<readonly Table[]>([])
  const [mode, setMode] = useState<Mode>('single')
  // Holds the other tables only, never the current one, which is why counts and merges add it.
  const [picked, setPicked] = useState<readonly string[]>([])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Tables taken on other tills, which the list from this till's shell may not show as having an
  // order.
  const peers = usePeerTablesStore((state) => state.tables)
  /** Here or on another till: a party that comes to this table joins its bill. */
  const isSeated = ({ id, order }: Table) => Boolean(order ?? peers.get(id)?.occupied)
  // Loads the list once, when the dialog opens. A null or failed answer leaves it empty. The void
  // keeps the promise from being returned, since React would take a returned value for the
  // cleanup.
  useEffect(
    () =>
      void api.getTables().then(
        (list) => setTables(list ?? []),
        () => {},
      ),
    [],
  )
  // The current table is left out in all modes. Marked tables are left out only while the target
  // is chosen, because they are about to be emptied: from t1 with t2 and t3 marked, neither of the
  // three is offered.
  const shown = tables.filter(({ id }) => id !== tableId && !(mode === 'target' && picked.includes(id)))
  // Going back from 'target' to 'pick' keeps the marks, going back to 'single' drops them. That
  // matters beyond the display, as move() merges whenever marks are left.
  const turnTo = (next: Mode) => {
    setError('')
    setMode(next)
    if (next === 'single') setPicked([])
  }

  async function move(target: Table) {
    // Without a current table there is nothing to move, and a second tap must not start a second
    // transfer.
    if (!tableId || busy) return
    setBusy(true)
    setError('')
    try {
      // What isn't written yet would stay behind.
      await persistAllNewItems()
      // The marks decide, not the mode: with t2 and t3 marked, t1, t2 and t3 are merged into the
      // target; with none, t1 alone is transferred. The staff member is passed along where there
      // is one.
      const answer = picked.length
        ? await api.mergeTables([tableId, ...picked], target.id, staff()?.id)
        : await api.transferTable(tableId, target.id, staff()?.id)
      if (answer.ok) {
        // A 'noop' changed nothing, so the cart keeps its order. Otherwise it has to follow the
        // order to the target, whose id may be that of a bill already there.
        if (answer.mode !== 'noop')
          useCartStore.getState().setOrder(answer.targetOrderId, target.id, target.name)
        onClose()
        // Returns while still busy, so the tables can't be tapped again on the way out.
        return goHome()
      }
      // A fiscal error brings a code and a message in place of a reason, so it has to be told
      // apart before the reason is read.
      if ('fiscal_error' in answer) setError(formatFiscalError(answer.code, answer.message))
      else {
        const known = REFUSALS[answer.reason as keyof typeof REFUSALS]
        setError(known ? t(known) : t('pos.transfer_failed', { reason: t('pos.gone_meanwhile') }))
      }
    } catch (fault) {
      // Also catches a failed save, in which case the transfer wasn't asked for at all.
      setError(t('pos.transfer_failed', { reason: messageOf(fault) }))
    }
    // Reached after a refusal or an error only, and makes the buttons usable for another try.
    setBusy(false)
  }

  const press = (table: Table) => {
    // Outside 'pick' a tap acts at once, without a question. In 'pick' a second tap takes the mark
    // off again.
    if (mode !== 'pick') return void move(table)
    const { id } = table
    setPicked(picked.includes(id) ? picked.filter((one) => one !== id) : [...picked, id])
  }
  const caption = (table: Table) => {
    const seated = isSeated(table)
    // A seated table announces a merge and a free one a move, since the same tap has a different
    // outcome for each.
    if (mode !== 'pick') return t(seated ? 'pos.transfer_merge' : 'pos.transfer_move')
    if (picked.includes(table.id)) return t('pos.transfer_multi_picked')
    return t(seated ? 'pos.transfer_multi_add' : 'pos.transfer_multi_free')
  }
  const hints = {
    single: 'pos.transfer_hint',
    pick: 'pos.transfer_multi_pick_hint',
    target: 'pos.transfer_multi_target_hint',
  } as const

  // The footer leads one step on or back. The button to the next step counts the current table
  // too, so two marks are shown as 3, and it stays disabled until there is at least one.
  return (
    <Dialog
      width="lg"
      title={
        <DialogTitle
          kicker=""
          title={t(mode === 'single' ? 'pos.transfer_title' : 'pos.transfer_multi_title')}
          detail={t(hints[mode])}
        />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        mode === 'single' ? (
          <Button size="lg" variant="outline" disabled={busy} onClick={() => turnTo('pick')}>
            <Combine className="size-5" aria-hidden />
            {t('pos.transfer_multi_start')}
          </Button>
        ) : (
          <>
            <Button
              size="lg"
              variant="secondary"
              disabled={busy}
              onClick={() => turnTo(mode === 'target' ? 'pick' : 'single')}
            >
              <ArrowLeft className="size-5" aria-hidden />
              {t('common.back')}
            </Button>
            {mode === 'pick' && (
              <Button
                size="lg"
                className="h-auto min-h-12 shrink whitespace-normal"
                disabled={busy || !picked.length}
                onClick={() => turnTo('target')}
              >
                {t('pos.transfer_multi_next', { count: picked.length + 1 })}
                <ArrowRight className="size-5" aria-hidden />
              </Button>
            )}
          </>
        )
      }
    >
      {error && (
        <div role="alert" className="mb-4">
          <Notice tone="error">{error}</Notice>
        </div>
      )}
      {shown.length === 0 && (
        <p className="py-10 text-center text-muted-foreground">{t('pos.transfer_no_tables')}</p>
      )}
      <div className="grid grid-cols-[repeat(auto-fill,minmax(7.5rem,1fr))] gap-2.5">
        {shown.map((table) => {
          const isPicked = picked.includes(table.id)
          // While marking, a free table is disabled, as it has no bill to add. The pressed state
          // is given in that mode only, because elsewhere the button acts instead of toggling.
          return (
            <button
              key={table.id}
              type="button"
              aria-pressed={mode === 'pick' ? isPicked : undefined}
              disabled={busy || (mode === 'pick' && !isSeated(table))}
              onClick={() => press(table)}
              className={mergeClassNames(
                'flex min-h-20 flex-col items-center justify-center gap-1 rounded-xl border-2 bg-card p-2 text-center transition-colors',
                'hover:bg-accent disabled:opacity-40',
                isSeated(table) && 'border-warning/50 bg-warning-soft',
                isPicked && 'border-primary bg-primary-soft',
              )}
            >
              <span className="break-words text-lg font-semibold leading-tight">{table.name}</span>
              <span className="text-xs text-muted-foreground">{caption(table)}</span>
            </button>
          )
        })}
      </div>
    </Dialog>
  )
}
