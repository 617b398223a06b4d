/*
 * Shows the code with which a phone pairs, next to the phones that wait for approval and those
 * that have it. Its state lives in a store made for this one dialog: mounting opens the store,
 * which asks for a code, and unmounting withdraws that code. Meanwhile the phones are polled, and
 * the buttons beside them go through `resolve`, which reads the list again afterwards.
 */
import { RefreshCw, Smartphone, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatTime } from '../../format/time'
import { useLivePoll } from '../../state/live-poll'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { Field } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Notice } from '../../ui/notice'
import { Places } from '../../ui/places'
import { QrImage } from '../../ui/qr-image'
import { TouchSelect } from '../../ui/touch-select'
import type { DialogLife } from '../dialogs/dialogs'
import {
  createPhonePairing,
  isCloudPairing,
  type Phone,
  type PhonePairing,
  pairingCode,
} from './phone-pairing'

/**
 * Shared by the code and the grey square that stands in for it, so the layout does not jump when
 * the code arrives.
 */
const QR_SIZE = 260
const POLL_MS = 2000

export default function PhonePairingDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // The function itself is passed, not its result: React calls it for the first render and keeps
  // that store. With a new store per render the effect below would withdraw and ask for codes
  // again and again.
  const [store] = useState(createPhonePairing)
  const link = useStore(store)
  // `open` answers the function that withdraws the code, and returning it makes it the effect's
  // cleanup. An effect body in braces without a return would leave the code and its renewal timer
  // alive after closing.
  useEffect(() => store.getState().open(), [store])
  // A poll that fails leaves the phones of the last good one on screen, because `readPhones` only
  // stores an array.
  useLivePoll(link.readPhones, { intervalMs: POLL_MS })
  // A phone with a status other than these two is listed nowhere.
  const pending = link.phones.filter(({ status }) => status === 'pending')
  const approved = link.phones.filter(({ status }) => status === 'approved')
  return (
    <Dialog
      width="lg"
      title={t('phone_pair.title')}
      closeLabel={t('common.close')}
      onClose={onClose}
      // One that grew with its phones would move them.
      className="upright:h-[min(56rem,100%)]"
    >
      <div className="flex gap-8 upright:flex-col">
        <Code link={link} />
        <div className="min-w-0 flex-1">
          <Phones title={t('phone_pair.pending')} phones={pending}>
            {({ id }) => (
              <>
                <Button variant="success" onClick={() => void link.resolve(id, 'approve')}>
                  {t('phone_pair.approve')}
                </Button>
                <Button
                  variant="ghost"
                  size="icon"
                  aria-label={t('common.cancel')}
                  onClick={() => void link.resolve(id, 'reject')}
                >
                  <X className="size-5" />
                </Button>
              </>
            )}
          </Phones>
          <Phones title={t('phone_pair.approved')} phones={approved}>
            {({ id, last_seen_at }) => (
              <>
                {last_seen_at && (
                  <span className="text-sm text-muted-foreground tabular-nums">
                    {formatTime(last_seen_at)}
                  </span>
                )}
                <Button variant="outline" onClick={() => void link.resolve(id, 'revoke')}>
                  {t('phone_pair.revoke')}
                </Button>
              </>
            )}
          </Phones>
        </div>
      </div>
    </Dialog>
  )
}

function Code({ link }: { link: PhonePairing }) {
  const { t } = useTranslation()
  // For a code on the till's own network, `address` is taken from the URL that came back, so the
  // select shows the network the code is really for, even if another one was asked for.
  const { pairing, networks, address, error } = link
  // Without a pairing this is false, so the hint for the local network shows until the first code
  // is there. The network select also needs `pairing`, and more than one network to choose from.
  const isCloud = isCloudPairing(pairing)
  return (
    <section className="flex w-72 shrink-0 flex-col items-center gap-3 text-center upright:w-full">
      <div className="rounded-xl border bg-white p-2">
        {pairing ? (
          <QrImage text={pairingCode(pairing)} size={QR_SIZE} alt={t('phone_pair.code_label')} />
        ) : (
          <span className="block rounded bg-black/15" style={{ width: QR_SIZE, height: QR_SIZE }} />
        )}
      </div>
      <div>
        <p className="text-sm text-muted-foreground">{t('phone_pair.code_label')}</p>
        <p data-selectable className="font-mono text-3xl font-bold tracking-[0.2em]">
          {pairing?.code ?? '—'}
        </p>
        <p data-selectable className="break-all text-xs text-muted-foreground">
          {pairing?.url}
        </p>
      </div>
      {error && (
        <Notice tone="error" className="text-left">
          {error}
        </Notice>
      )}
      {pairing && !isCloud && networks.length > 1 && (
        <Field
          label={t('phone_pair.network_label')}
          hint={t('phone_pair.network_hint')}
          className="w-full text-left"
        >
          {(control) => (
            <TouchSelect
              {...control}
              value={address}
              onChange={({ target }) => void link.start(target.value)}
            >
              {networks.map(({ ip, name }) => (
                <option key={ip} value={ip}>
                  {`${ip} — ${name}`}
                </option>
              ))}
            </TouchSelect>
          )}
        </Field>
      )}
      <Button variant="secondary" onClick={() => void link.renew()}>
        <RefreshCw className="size-4" />
        {t('phone_pair.refresh')}
      </Button>
      <p className="text-pretty text-sm text-muted-foreground">
        {t(isCloud ? 'phone_pair.hint_cloud' : 'phone_pair.hint')}
      </p>
    </section>
  )
}

interface PhonesProps {
  title: string
  phones: Phone[]
  /**
   * Called once for each phone, to make the buttons at the end of its row.
   */
  children: (phone: Phone) => ReactNode
}

/**
 * The number in the heading counts the phones passed in, so an empty list reads 0 above a dash.
 */
const Phones = ({ title, phones, children }: PhonesProps) => (
  <section className="mb-6">
    <h3 className="border-b pb-2 font-semibold">
      {title} ({phones.length})
    </h3>
    <Places className="divide-y divide-border" empty={<p className="px-3 py-3 text-muted-foreground">—</p>}>
      {phones.map((phone) => (
        <ListRow
          key={phone.id}
          className="px-0"
          leading={<Smartphone className="size-5 text-muted-foreground" aria-hidden />}
          title={phone.device_name || 'Phone'}
          trailing={children(phone)}
        />
      ))}
    </Places>
  </section>
)
