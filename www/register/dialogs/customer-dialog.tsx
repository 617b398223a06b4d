/*
 * Finds, creates, edits and removes customers, and links one to the order. One component draws two
 * views, the list and, while `editing` is set, a form; the search text and the list live above
 * both, so going back finds them as they were. Whatever changes the customer of this sale ends in
 * `pick`, which saves the order, links and closes, while a change to somebody else ends in `done`,
 * which searches again and returns to the list. The search and a single refresh both fill the
 * list, and the refs `wanted` and `listed` settle which answer is shown and whether rows keep
 * their place.
 */
import { ArrowLeft, NotebookPen, Pencil, UserMinus, UserPlus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'
import { saveChanges } from '../../state/form-changes'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { Initial } from '../../ui/initial'
import { ListRow } from '../../ui/list-row'
import { Notice } from '../../ui/notice'
import { persistOrder } from '../cart/saving'
import { linkCustomer } from '../codes/codes'
import { report } from '../message'
import { type Customer, usePosField } from '../screen'
import { customerOf, emptyForm, formOf } from './customer-fields'
import { CustomerFields } from './customer-form'
import { inPlace } from './customer-list'
import { CustomerRemoval } from './customer-removal'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'

const SEARCH_MS = 150

/** Who the sale is for. */
export default function CustomerDialog({ onClose }: DialogLife) {
  const { t, i18n } = useTranslation()
  const [{ customer }, setMeta] = usePosField('orderMeta')
  // Whoever is tapped shows at once in the sale, but moves no row of this list.
  const [current] = useState(customer)
  const [search, setSearch] = useState('')
  const [list, setList] = useState<readonly Customer[]>([])
  /** The form that is open: for a known customer, or for a new one. */
  const [editing, setEditing] = useState<Customer | 'new' | null>(null)
  const [form, setForm] = useState(() => emptyForm(i18n.resolvedLanguage))
  const [saving, setSaving] = useState(false)
  // The text last asked for. It is a ref because an answer that comes later must compare with the
  // newest text, not with the one of the render it started in.
  const wanted = useRef('')
  /** For which text the list is. */
  const listed = useRef<string>(undefined)

  // Links the customer, or nobody for null, and closes. The order is saved first because the link
  // needs its id. If that or the link fails, `onClose` isn't reached and the dialog stays open for
  // another try.
  async function pick(customer: Customer | null) {
    const orderId = await persistOrder()
    try {
      await linkCustomer(customer, orderId)
    } catch (error) {
      // Puts back the customer that the sale had when the dialog opened, then passes the error on
      // to whoever reports it.
      setMeta((meta) => ({ ...meta, customer: current }))
      throw error
    }
    onClose()
  }
  const show = (found: readonly Customer[]) => {
    // The same text as the list on screen means that this is only a newer answer to it, so the
    // rows keep their place. For another text the old places mean nothing and the answer is taken
    // as it comes. The first answer counts as another text, as `listed` is still undefined.
    const again = listed.current === wanted.current
    listed.current = wanted.current
    setList((shown) => (again ? inPlace(shown, found) : found))
  }
  const find = async (text: string) => {
    wanted.current = text
    const found = await api.listCustomers({ search: text || undefined, limit: 30 })
    // Answers may overtake each other. If "an" is asked and then "ann", a late answer to "an"
    // finds "ann" in `wanted` and is dropped.
    if (wanted.current === text) show(found)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when it opens.
  useEffect(() => {
    // Set when the dialog goes, so that a late refresh neither searches nor fills a list that is
    // no longer there.
    let closed = false
    // If the refresh fails, nothing is said and the list stays with what the search found.
    api.refreshCustomers({ limit: 200 }).then(
      // The back office may answer when somebody is already looking through what they searched.
      (fresh) => {
        if (closed || !fresh) return
        // The refresh answers for no search text, so its rows would be wrong under a typed one.
        // The search is asked again instead, now that the customers are fresh.
        if (wanted.current) return find(wanted.current)
        show(fresh)
      },
      () => {},
    )
    return () => {
      closed = true
    }
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new text is searched.
  useEffect(() => {
    // Each key stops the timer of the one before, so a search starts only after 150 ms without
    // typing. The first run has an empty text and fills the list when the dialog opens. A failed
    // search leaves the rows as they are.
    const timer = setTimeout(() => void find(search).catch(() => {}), SEARCH_MS)
    return () => clearTimeout(timer)
  }, [search])

  /** The order shows what was changed of its customer. */
  async function done(changed: Customer, now: Customer | null) {
    // Links the customer again with the new details, or takes them off the order when `now` is
    // null, and closes. For anybody else the order isn't touched.
    if (changed.id === current?.id) return pick(now)
    await find(search)
    setEditing(null)
  }
  async function save() {
    if (editing === 'new') {
      const { id } = await api.createCustomer(customerOf(form))
      // Creating gives only an id that is used here; the customer is read back whole before being
      // linked.
      return pick(await api.getCustomer(id))
    }
    if (!editing) return
    // The customer as the form first showed them, put through the same conversions as what is
    // saved now. A missing phone that became an empty text is thus the same on both sides and
    // doesn't count as a change.
    const opened = customerOf(formOf(editing, i18n.resolvedLanguage))
    await saveChanges(customerOf(form), opened, (changes) => api.updateCustomer(editing.id, changes))
    // Only the customer of this sale is read again, since `done` uses its second argument for
    // nobody else.
    await done(editing, editing.id === current?.id ? await api.getCustomer(editing.id) : null)
  }
  /** Two quick taps are one customer. */
  function submit() {
    // Disables the save button until the whole chain has ended, whether it succeeded or not.
    setSaving(true)
    void report(save()).finally(() => setSaving(false))
  }

  if (editing) {
    const isNew = editing === 'new'
    return (
      <Dialog
        width="md"
        title={
          <DialogTitle
            kicker=""
            title={t(isNew ? 'pos.customer_new' : 'pos.customer_edit_title')}
            detail={t(isNew ? 'pos.customer_new_hint' : 'pos.customer_edit_hint')}
          />
        }
        closeLabel={t('common.close')}
        onClose={onClose}
        footer={
          <>
            <Button size="lg" variant="secondary" onClick={() => setEditing(null)}>
              <ArrowLeft className="size-5" aria-hidden />
              {t('common.back')}
            </Button>
            <Button size="lg" disabled={saving || !form.name.trim()} onClick={submit}>
              {t(isNew ? 'pos.customer_create_associate' : 'common.save')}
            </Button>
          </>
        }
      >
        <CustomerFields form={form} onChange={(patch) => setForm((before) => ({ ...before, ...patch }))} />
        {!isNew && <CustomerRemoval customer={editing} onGone={() => done(editing, null)} />}
      </Dialog>
    )
  }

  return (
    <Dialog
      width="md"
      title={
        <DialogTitle kicker="" title={t('pos.customer_associate')} detail={t('pos.customer_search_hint')} />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      className="h-[min(44rem,100%)]"
      footer={
        <Button
          size="lg"
          variant="outline"
          onClick={() => {
            // Clears all that was typed or loaded before, except the language.
            setForm((before) => emptyForm(before.language))
            setEditing('new')
          }}
        >
          <UserPlus className="size-5" aria-hidden />
          {t('pos.customer_new')}
        </Button>
      }
    >
      <div className="dialog-top">
        <TextField
          className="h-12"
          aria-label={t('pos.customer_search_placeholder')}
          placeholder={t('pos.customer_search_placeholder')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      </div>
      {current?.notes?.trim() && (
        <Notice tone="warning" icon={NotebookPen} title={t('pos.customer_notes')} className="mt-3">
          <p className="whitespace-pre-line">{current.notes.trim()}</p>
        </Notice>
      )}
      {current && (
        <Button
          variant="ghost"
          className="mt-2 h-auto min-h-touch max-w-full whitespace-normal py-1 text-left text-destructive-ink"
          onClick={() => void report(pick(null))}
        >
          <UserMinus className="size-5" aria-hidden />
          {t('pos.customer_remove', { name: current.name })}
        </Button>
      )}
      <div className="mt-3 flex flex-col gap-1">
        {list.length === 0 && (
          <p className="py-8 text-center text-muted-foreground">{t('pos.customer_none')}</p>
        )}
        {list.map((customer) => (
          <div key={customer.id} className="flex items-center gap-1">
            <ListRow
              className="min-h-16 min-w-0 flex-1"
              selected={customer.id === current?.id}
              leading={<Initial name={customer.name} />}
              title={customer.name}
              detail={
                <>
                  {customer.phone || customer.email || '—'} ·{' '}
                  {t('pos.customer_visits', { count: customer.visits ?? 0 })}
                  {customer.notes?.trim() && (
                    <span
                      className="flex items-center gap-1.5 text-warning-ink"
                      title={customer.notes.trim()}
                    >
                      <NotebookPen className="size-3.5 shrink-0" aria-label={t('pos.customer_notes')} />
                      <span className="truncate">{customer.notes.trim()}</span>
                    </span>
                  )}
                </>
              }
              onClick={() => void report(pick(customer))}
            />
            <Button
              variant="ghost"
              size="icon"
              className="size-12"
              aria-label={t('common.edit')}
              title={t('common.edit')}
              onClick={() => {
                // Filled before the form opens, because `form` still holds whatever was edited
                // last.
                setForm(formOf(customer, i18n.resolvedLanguage))
                setEditing(customer)
              }}
            >
              <Pencil className="size-5" />
            </Button>
          </div>
        ))}
      </div>
    </Dialog>
  )
}
