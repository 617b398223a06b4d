/*
 * Gives the catalogue editors a shared frame and a shared way to run a change. An editor creates
 * the action with useFormAction and passes it to FormDialog, which reads busy and error from it to
 * lock the footer buttons and show the message. Saving is started by the editor, deletion by the
 * dialog itself, and both go through the same run.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../../shell/i18n/keys'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'

/** One thing at a time; what failed stands in the dialog, which keeps what was typed. */
export function useFormAction() {
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // A failure of the action is caught here and the promise still resolves, so callers can drop it
  // with void. They can't tell success from the result: what must follow a success belongs inside
  // the action.
  const run = async (action: () => Promise<unknown>, failed: 'err_save_failed' | 'err_delete_failed') => {
    setError('')
    setBusy(true)
    try {
      await action()
    } catch (fault) {
      console.error('[POS] catalogue change failed:', fault)
      setError(t(`pos.catalog_edit.${failed}`, { msg: messageOf(fault) }))
    } finally {
      // Also after a failure, so that the buttons work again for another try.
      setBusy(false)
    }
  }
  // refuse shows a message without starting anything; the next run clears it.
  return { busy, error, refuse: (key: TextKey, names = {}) => setError(t(key, names)), run }
}

interface FormDialogProps {
  title: string
  form: ReturnType<typeof useFormAction>
  onClose: () => void
  onSave: () => void
  /** For what exists already: the question before it goes, and what deletes it. */
  deletion: { question: string; remove: () => Promise<unknown> } | null
  children: ReactNode
}

export function FormDialog({ title, form, onClose, onSave, deletion, children }: FormDialogProps) {
  const { t } = useTranslation()
  // The first Delete just sets this, which adds the question and swaps the footer; the second one
  // runs the deletion. The fields stay mounted meanwhile, so Cancel leads back to them as typed.
  // The keys of the swapped buttons keep React from reusing a button of the other footer in their
  // place.
  const [asking, setAsking] = useState(false)
  const { busy, error } = form
  return (
    <Dialog
      width="md"
      title={title}
      onClose={onClose}
      closeLabel={t('common.close')}
      footer={
        asking ? (
          <>
            <Button key="keep" variant="outline" size="lg" disabled={busy} onClick={() => setAsking(false)}>
              {t('common.cancel')}
            </Button>
            <Button
              key="delete"
              variant="destructive"
              size="lg"
              disabled={busy}
              onClick={() => deletion && void form.run(deletion.remove, 'err_delete_failed')}
            >
              {t('common.delete')}
            </Button>
          </>
        ) : (
          <>
            {deletion && (
              <Button
                variant="ghost"
                size="lg"
                className="text-destructive-ink"
                disabled={busy}
                onClick={() => setAsking(true)}
              >
                {t('common.delete')}
              </Button>
            )}
            <Button variant="outline" size="lg" disabled={busy} onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button size="lg" disabled={busy} onClick={onSave}>
              {t('common.save')}
            </Button>
          </>
        )
      }
    >
      <div className="flex flex-col gap-4">
        {children}
        {asking && (
          <p role="alert" className="rounded-xl bg-destructive-soft px-4 py-3 text-sm text-destructive-ink">
            {deletion?.question}
          </p>
        )}
        {error && (
          <p role="alert" className="text-sm font-medium text-destructive-ink">
            {error}
          </p>
        )}
      </div>
    </Dialog>
  )
}
