/*
 * Offers two ways to remove a customer: a deletion that starts with one tap, and an erasure that
 * first asks for confirmation in place of the buttons. Both call `onGone` only after they
 * succeeded, and the caller then decides where to go. A failed deletion goes to `report`, while a
 * failed erasure is told inside the question, which stays open for another try.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Notice } from '../../ui/notice'
import { report } from '../message'
import { staff } from '../sale'
import type { Customer } from '../screen'

/**
 * The reasons that get the offline text; any other is shown inside the general failure text.
 */
const OFFLINE = ['network_error', 'not_activated']

/** Deleted, a customer is only hidden; erased, nobody gets them back. */
export function CustomerRemoval({ customer, onGone }: { customer: Customer; onGone: () => Promise<void> }) {
  const { t } = useTranslation()
  const [asking, setAsking] = useState(false)
  const [running, setRunning] = useState(false)
  const [error, setError] = useState('')
  const question = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The question takes the place of the buttons and is taller, so it may reach below the visible
    // part of the dialog. An effect is needed because the ref is only set once the question is
    // drawn.
    if (asking) question.current?.scrollIntoView({ block: 'nearest' })
  }, [asking])

  async function erase() {
    setRunning(true)
    // A second try starts without the message of the first.
    setError('')
    try {
      const answer = await api.invoke('customers:erase', {
        id: customer.id,
        label: t('privacy.erased_name'),
        staffId: staff()?.id,
      })
      // Awaited here, so that the buttons stay disabled until `onGone` has finished too.
      if (answer.ok) return await onGone()
      setError(
        OFFLINE.includes(answer.reason)
          ? t('privacy.erase_offline')
          : t('privacy.erase_failed', { reason: answer.reason || '?' }),
      )
    } catch (fault) {
      // Reached when the call throws instead of answering with a reason.
      setError(t('privacy.erase_failed', { reason: messageOf(fault) }))
    } finally {
      setRunning(false)
    }
  }

  if (!asking) {
    return (
      <div className="mt-5 flex flex-wrap gap-2">
        <Button
          variant="ghost"
          className="text-destructive-ink"
          onClick={() => void report(api.deleteCustomer(customer.id).then(onGone))}
        >
          <Trash2 className="size-5" aria-hidden />
          {t('pos.customer_delete')}
        </Button>
        <Button variant="ghost" className="text-destructive-ink" onClick={() => setAsking(true)}>
          {t('privacy.erase_btn')}
        </Button>
      </div>
    )
  }
  return (
    <div ref={question} role="alert" className="mt-5">
      <Notice tone="error" title={t('privacy.erase_confirm_title')}>
        <p>{t('privacy.erase_confirm_body')}</p>
        {error && <p className="mt-2 font-semibold">{error}</p>}
        <div className="mt-3 flex flex-wrap gap-2">
          <Button
            variant="outline"
            disabled={running}
            onClick={() => {
              setAsking(false)
              // Otherwise the old error would be there again when the question is next opened.
              setError('')
            }}
          >
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" disabled={running} onClick={() => void erase()}>
            {t(running ? 'privacy.erase_running' : 'privacy.erase_confirm_btn')}
          </Button>
        </div>
      </Notice>
    </div>
  )
}
