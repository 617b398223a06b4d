/*
 * Asks whether outdated tills should be sent an update, and passes the answer to the shell. Each
 * report replaces the list of tills, and the dialog is open as long as that list isn't empty. An
 * answer may first store a lasting choice, then sends if asked to, and finally empties the list. A
 * failed call leaves the question open.
 */
import type { OutdatedPeer } from '@zoltpos/pos-core/events'
import { MonitorDown } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { type Translate, translator } from '../shell/i18n/translator'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Spinner } from '../ui/spinner'
import { Unasked } from '../ui/unasked'

/** Offers to bring tills up to date that can't reach the back office themselves. */
export function PeerUpdatePrompt() {
  const [peers, setPeers] = useState<OutdatedPeer[]>([])
  // The setter is the listener itself, so a report isn't added to the previous one: an empty
  // report closes the dialog.
  useEffect(() => api.onBridgeOutdated(setPeers), [])
  return (
    peers.length > 0 && (
      <Unasked>
        <Question peers={peers} onClose={() => setPeers([])} />
      </Unasked>
    )
  )
}

function Question({ peers, onClose }: { peers: OutdatedPeer[]; onClose: () => void }) {
  const { t } = useTranslation()
  const [remember, setRemember] = useState(false)
  const [sending, setSending] = useState(false)

  // With "don't ask" ticked, sending stores 'always' and then pushes, while "later" stores 'never'
  // and pushes nothing. Unticked, "later" makes no call at all and just closes.
  const answer = async (send: boolean) => {
    // Locks both buttons and the tick box, so there is one answer at a time and `remember` can't
    // change halfway. After success it needs no reset, as closing unmounts the question.
    setSending(true)
    try {
      // Comes before the push: if it fails, nothing is sent. If only the push fails, the mode is
      // already stored, and another try with the box still ticked stores it again.
      if (remember) await api.invoke('bridge:set-mode', send ? 'always' : 'never')
      if (send) await api.invoke('bridge:push', peers)
      onClose()
    } catch {
      // The question stays, to be answered again.
      setSending(false)
    }
  }

  return (
    <Dialog
      on="peerUpdate"
      icon={<MonitorDown className="size-6 shrink-0 text-primary-ink" />}
      title={t('bridge.title', { count: peers.length })}
      footer={
        <>
          <Button variant="secondary" size="lg" disabled={sending} onClick={() => void answer(false)}>
            {t('bridge.later')}
          </Button>
          <Button
            size="lg"
            className="h-auto min-h-12 whitespace-normal leading-tight"
            disabled={sending}
            onClick={() => void answer(true)}
          >
            {sending && <Spinner className="size-4 border-current/30 border-t-current" />}
            {t(sending ? 'bridge.sending' : 'bridge.send')}
          </Button>
        </>
      }
    >
      <p className="text-muted-foreground">{t('bridge.body', { count: peers.length })}</p>
      <ul className="mt-4 flex flex-col gap-2.5">
        {peers.map((peer) => (
          <li key={peer.url} className="rounded-xl border px-4 py-3">
            <p className="font-semibold">{peerLabel(peer, translator.t)}</p>
            {peer.appOutdated && (
              <p className="mt-1 text-sm text-muted-foreground">
                {peer.version && peer.latest
                  ? t('bridge.app_detail', { current: peer.version, latest: peer.latest })
                  : t('bridge.app_detail_unknown')}
              </p>
            )}
            {peer.dataOutdated && (
              <p className="mt-1 text-sm text-muted-foreground">{t('bridge.data_detail')}</p>
            )}
          </li>
        ))}
      </ul>
      <label className="mt-3 flex min-h-touch cursor-pointer items-center gap-3 text-sm">
        <input
          type="checkbox"
          checked={remember}
          disabled={sending}
          onChange={({ target }) => setRemember(target.checked)}
          className="size-5 shrink-0 accent-primary"
        />
        {t('bridge.dont_ask')}
      </label>
    </Dialog>
  )
}

/** What the shop calls the till: its name, its number, or else its address. */
export function peerLabel(
  { url, register_name, register_number }: Pick<OutdatedPeer, 'url'> & Partial<OutdatedPeer>,
  t: Translate,
): string {
  // A missing name and one of blanks both fall through to the number.
  const name = register_name?.trim()
  // The number is added only when there is one; 0 counts as none, here and below.
  if (name) return register_number ? `${name} (n°${register_number})` : name
  if (register_number) return t('bridge.register_n', { n: register_number })
  return /^https?:\/\/([^/]+)/.exec(url)?.[1] ?? url
}
