/*
 * Lets somebody see and change the stock status of menu products on the delivery platforms. The
 * list that was read stays as it came, and choices are kept beside it by product id, so a save
 * sends only where the two differ. Saving, resetting and replacing share one way out, which reads
 * the list again once it was accepted. What is shown afterwards is therefore what was answered,
 * not what was tapped.
 */
import type { OnMenu } from '@zoltpos/cloud-sync/orders/remote-orders'
import { matchesSearch } from '@zoltpos/pos-core/catalog'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { TextField } from '../ui/field'
import { Segmented } from '../ui/segmented'
import { Notice } from './board-frame'

const STATUSES = {
  available: 'delivery.stock_available',
  unavailable: 'delivery.stock_unavailable',
  hidden: 'delivery.stock_hidden',
} as const satisfies Record<string, TextKey>
type Status = keyof typeof STATUSES

/**
 * Reasons with a text of their own; another reason, or no answer, gets the general failure text.
 */
const REFUSALS: Record<string, TextKey> = {
  too_soon: 'delivery.stock_too_soon',
  menu_not_sent: 'delivery.stock_no_menu',
}

/** What the platforms offer today. */
export function DeliveryAvailabilityDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const [products, setProducts] = useState<OnMenu[] | null>(null)
  const [edits, setEdits] = useState<Record<string, Status>>({})
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState<{ ok: boolean; text: string } | null>(null)
  const [search, setSearch] = useState('')
  // A choice wins over the status that was read. Going from available to hidden and back leaves an
  // entry in `edits`, but the product drops out of `changed`, because both are equal again.
  const statusOf = ({ id, status }: OnMenu) => edits[id] ?? status
  const changed = (products ?? []).filter((product) => statusOf(product) !== product.status)
  // The search narrows only what is listed. `changed` looks at the whole list, so choices that the
  // search has put out of sight are sent too.
  const found = (products ?? []).filter((product) => matchesSearch(product, search))

  const load = useCallback(async () => {
    setBusy(true)
    const answer = await api.invoke('delivery:availability').catch(() => null)
    setBusy(false)
    // A read drops the choices that were not sent yet, whether it was started by the refresh
    // button or by a save.
    setEdits({})
    if (answer?.ok) {
      setProducts(answer.products)
      setMessage(null)
    } else {
      // A failed first read turns null into an empty list, which ends the loading text. A later
      // failure keeps the products that are already shown.
      setProducts((before) => before ?? [])
      setMessage({ ok: false, text: t('delivery.stock_load_failed') })
    }
    return !!answer?.ok
  }, [t])
  // `void` keeps the promise from React, which would take it for a cleanup function. A new `t`
  // makes a new `load`, and so another read.
  useEffect(() => void load(), [load])

  async function send(list: OnMenu[], replace: boolean) {
    setBusy(true)
    setMessage(null)
    const changes = list.map((product) => ({ product_id: product.id, status: statusOf(product) }))
    const answer = await api.invoke('delivery:availability-set', changes, replace).catch(() => null)
    if (!answer?.ok) {
      // Only this way out has to end the busy state itself; after an accepted change `load` does
      // it.
      setBusy(false)
      return setMessage({ ok: false, text: t(REFUSALS[answer?.reason ?? ''] ?? 'delivery.stock_failed') })
    }
    // `load` clears the message when it succeeds, so the result is written after it. When it
    // fails, its own error stays on screen and the result isn't shown. A partial failure is told
    // before a queued change.
    if (!(await load())) return
    if (answer.failed) setMessage({ ok: false, text: t('delivery.stock_partial') })
    else setMessage({ ok: true, text: t(answer.queued ? 'delivery.stock_queued' : 'delivery.stock_saved') })
  }

  return (
    <Dialog
      width="lg"
      title={t('delivery.stock_title')}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" size="lg" onClick={onClose}>
            {t('delivery.cancel')}
          </Button>
          <Button size="lg" disabled={busy || changed.length === 0} onClick={() => void send(changed, false)}>
            {t('delivery.stock_save')}
          </Button>
        </>
      }
    >
      <p className="mb-3 text-muted-foreground">{t('delivery.stock_intro')}</p>
      <div className="mb-3 flex flex-wrap gap-2">
        <Button variant="outline" className="h-touch" disabled={busy} onClick={() => void load()}>
          {t('delivery.stock_refresh')}
        </Button>
        <Button
          variant="outline"
          className="h-touch"
          disabled={busy || !products?.length}
          onClick={() => void send([], true)}
        >
          {t('delivery.stock_reset')}
        </Button>
        <Button
          variant="outline"
          className="h-touch"
          disabled={busy || !products?.length}
          onClick={() =>
            void send(
              (products ?? []).filter((product) => statusOf(product) !== 'available'),
              true,
            )
          }
        >
          {t('delivery.stock_replace')}
        </Button>
      </div>
      {message && <Notice tone={message.ok ? 'info' : 'error'}>{message.text}</Notice>}
      <TextField
        aria-label={t('delivery.stock_search')}
        placeholder={t('delivery.stock_search')}
        className="my-3"
        value={search}
        onChange={({ target }) => setSearch(target.value)}
      />
      {!products && <p className="py-6 text-center text-muted-foreground">{t('delivery.stock_loading')}</p>}
      {products && found.length === 0 && (
        <p className="py-6 text-center text-muted-foreground">{t('delivery.stock_empty')}</p>
      )}
      <ul>
        {found.map((product) => (
          <li key={product.id} className="flex flex-wrap items-center gap-3 border-b py-2 last:border-0">
            <span className="min-w-40 flex-1">
              <span className="block font-medium">{product.name}</span>
              <span className="text-sm text-muted-foreground">{product.category}</span>
            </span>
            <Segmented<Status>
              label={product.name}
              value={statusOf(product)}
              onChange={(status) => setEdits({ ...edits, [product.id]: status })}
              options={(Object.keys(STATUSES) as Status[]).map((value) => ({
                value,
                label: t(STATUSES[value]),
                disabled: busy,
              }))}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
