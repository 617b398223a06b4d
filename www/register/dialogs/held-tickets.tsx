/*
 * Lists the parked sales and brings one back into the cart, either by a tap on its row or by a
 * typed code. Both ways end in resume, which works only while the cart is empty and no other
 * resume is running. The list is fetched once when the dialog opens, and typing a code does not
 * have to wait for it. The dialog closes only after a resume that answers ok.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { formatDateTime } from '../../format/time'
import { type Answer, api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field, TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Notice } from '../../ui/notice'
import { useCartStore } from '../cart/cart'
import { report } from '../message'
import { resumeHold } from '../special/holds'
import type { DialogLife } from './dialogs'

/**
 * The shortest code that can be submitted; the button and the form's submit handler both check it.
 */
const SHORTEST = 5
const LONGEST = 16

/** Parked sales of this till, and the code of any other. */
export default function HeldTickets({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const isFree = useCartStore((cart) => cart.items.length === 0)
  // Null means still loading and shows the loading text. A failed call or an answer that is no
  // array becomes an empty list, so the dialog never waits forever.
  const [held, setHeld] = useState<Answer<'hold:list'> | null>(null)
  const [code, setCode] = useState('')
  const [resuming, setResuming] = useState(false)
  const locked = !isFree || resuming
  useEffect(() => {
    api.invoke('hold:list').then(
      (list) => setHeld(Array.isArray(list) ? list : []),
      () => setHeld([]),
    )
  }, [])

  async function resume(chosen: string) {
    if (locked) return
    setResuming(true)
    // A refusal leaves the dialog open, and the next line then unlocks it for another try.
    await report(resumeHold(chosen).then(({ ok }) => ok && onClose()))
    setResuming(false)
  }

  return (
    <Dialog width="md" title={t('hold.resume_title')} closeLabel={t('common.close')} onClose={onClose}>
      {!isFree && (
        <Notice tone="warning" className="mb-4">
          {t('hold.cart_not_empty')}
        </Notice>
      )}
      <form
        className="flex items-end gap-3"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page. The code is
          // already cleaned while typing: "hold-12 34" is stored as "HOLD1234", cut at LONGEST
          // after the other signs are gone.
          event.preventDefault()
          if (code.length >= SHORTEST) void resume(code)
        }}
      >
        <Field label={t('hold.code_label')} className="min-w-0 flex-1">
          {(control) => (
            <TextField
              {...control}
              autoFocus
              className="h-12 font-mono tracking-wider"
              placeholder="HOLD…"
              value={code}
              onChange={({ target }) =>
                setCode(
                  target.value
                    .toUpperCase()
                    .replace(/[^A-Z0-9]/g, '')
                    .slice(0, LONGEST),
                )
              }
            />
          )}
        </Field>
        <Button type="submit" size="lg" disabled={locked || code.length < SHORTEST}>
          {t('hold.resume_btn')}
        </Button>
      </form>
      <div className="mt-4 flex flex-col gap-2">
        {!held && <p className="py-6 text-center text-muted-foreground">{t('common.loading')}</p>}
        {held?.length === 0 && (
          <p className="py-6 text-center text-muted-foreground">{t('hold.list_empty')}</p>
        )}
        {held?.map((ticket) => (
          <ListRow
            key={ticket.id}
            className="min-h-16 border"
            disabled={locked}
            title={<span className="font-mono">{ticket.code}</span>}
            detail={[
              formatDateTime(ticket.created_at),
              ticket.staff_name && t('hold.cashier', { name: ticket.staff_name }),
              t('pos.special.old_ticket_lines', { count: ticket.item_count }),
            ]
              .filter(Boolean)
              .join(' · ')}
            trailing={<b className="tabular-nums">{formatMoney(ticket.total)}</b>}
            onClick={() => void resume(ticket.code)}
          />
        ))}
      </div>
    </Dialog>
  )
}
