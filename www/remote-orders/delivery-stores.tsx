/*
 * Shows a bar with the delivery shops, where each can be paused, resumed or given another
 * preparation time. The shops come from the delivery page's store, and every change goes back
 * through it, so a new state appears here only once the shops were read again.
 */
import type { DeliveryStore } from '@zoltpos/cloud-sync/orders/remote-orders'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { deliveryPlatformLabel } from '../state/delivery'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { TouchSelect } from '../ui/touch-select'
import { PAUSE_MINUTES, pauseStore, resumeStore, setPrepTime, useDeliveryPage } from './delivery-board'

const PREP_MINUTES = [10, 15, 20, 25, 30, 45, 60]

/** Each platform's shop: whether it takes orders, and how long they take. */
export function StoreBar() {
  const stores = useDeliveryPage((page) => page.stores)
  // Before the first successful read, or without any shop, there is no bar at all.
  if (stores.length === 0) return null
  return (
    <ul className="mb-4 flex flex-wrap gap-3">
      {stores.map((store) => (
        <Store key={store.id} store={store} />
      ))}
    </ul>
  )
}

function Store({ store }: { store: DeliveryStore }) {
  const { t, i18n } = useTranslation()
  // Shared by all shops: a change to one disables the controls of the others too.
  const busy = useDeliveryPage((page) => page.storeBusy)
  const { id, platform, name, state, prep_minutes } = store
  const stateKey = `delivery.store_${state}`
  // The shop's own time joins the usual ones, so the select can show it: 35 lands between 30 and
  // 45, while 20 isn't doubled. The compare function is needed because a plain sort compares
  // numbers as text.
  const choices = [...new Set([...PREP_MINUTES, ...(prep_minutes ? [prep_minutes] : [])])].sort(
    (a, b) => a - b,
  )
  // Any state but 'online' and 'paused' gets a badge and neither button. With no time known the
  // select starts on a dash, whose empty value becomes 0 and is never sent.
  return (
    <li className="panel flex flex-wrap items-center gap-3 rounded-2xl border px-4 py-2 shadow-sm">
      <span className="font-medium">
        {[deliveryPlatformLabel(platform), name].filter(Boolean).join(' · ')}
      </span>
      <Badge variant={state === 'online' ? 'success' : 'secondary'}>
        {i18n.exists(stateKey) ? t(stateKey as TextKey) : state}
      </Badge>
      {state === 'online' && (
        <Button variant="outline" className="h-touch" disabled={busy} onClick={() => void pauseStore(id)}>
          {t('delivery.store_pause', { min: PAUSE_MINUTES })}
        </Button>
      )}
      {state === 'paused' && (
        <Button className="h-touch" disabled={busy} onClick={() => void resumeStore(id)}>
          {t('delivery.store_resume')}
        </Button>
      )}
      <span className="flex items-center gap-2 text-sm text-muted-foreground">
        {t('delivery.prep_time')}
        <TouchSelect
          aria-label={t('delivery.prep_time')}
          className="w-32"
          value={prep_minutes ?? ''}
          disabled={busy}
          onChange={({ target }) => Number(target.value) > 0 && void setPrepTime(id, Number(target.value))}
        >
          {!prep_minutes && <option value="">—</option>}
          {choices.map((min) => (
            <option key={min} value={min}>
              {t('delivery.prep_minutes', { min })}
            </option>
          ))}
        </TouchSelect>
      </span>
    </li>
  )
}
