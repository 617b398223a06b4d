/*
 * Switches remote assistance on and off, shows how ready this host is and withdraws a temporary
 * grant. What the page shows about these comes from the rdp store, which is refreshed on mount,
 * after each toggle or revocation and after the notice is dismissed. Without a state there is only
 * a spinner. Once assistance is enabled, `hostKind` chooses between the tablet's status, polled
 * from its native shell, and the desktop's, taken from the same state.
 */
import type { RdpState } from '@zoltpos/pos-core/remote-assistance'
import { Headset, KeyRound } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { useAuthStore } from '../state/auth'
import { currentNativeRdpStatus, formatRdpUntil, getNativeRdpHost, useRdpStore } from '../state/rdp'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { Notice, type Outcome, OutcomeLine } from '../ui/notice'
import { Spinner } from '../ui/spinner'
import { Hint, OnOff, SettingsCard } from './section'

/**
 * The interval for asking the tablet's shell, in milliseconds.
 */
const STATUS_MS = 2000

export function RdpTab() {
  const { t } = useTranslation()
  const { state, refresh } = useRdpStore()
  const staffName = useAuthStore((auth) => auth.currentStaff?.name ?? null)
  const [busy, setBusy] = useState<'toggle' | 'revoke' | null>(null)
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  useEffect(() => void refresh(), [refresh])

  async function during(action: 'toggle' | 'revoke', act: () => Promise<unknown>) {
    setBusy(action)
    setOutcome(null)
    // An error ends here so that `busy` is released and the refresh still runs. The switch shows
    // the store's `enabled`, not what was tapped: it moves only once the refresh brings the new
    // value, and after a failed call it shows whatever really holds.
    await act().catch(() => {})
    setBusy(null)
    await refresh()
  }
  const revoke = () =>
    during('revoke', async () => {
      // This catch is needed although `during` has one: there the error would be swallowed before
      // an outcome was set, and the person would see nothing. Here a failed call becomes null,
      // which the strict comparison with true reports as a failed revocation.
      const answer = await api.invoke('rdp:revoke-grant', { staffName }).catch(() => null)
      setOutcome({
        ok: answer?.ok === true,
        text: t(answer?.ok === true ? 'rdp.revoked' : 'rdp.revokeFailed'),
      })
    })

  if (!state) {
    return (
      <p className="m-auto flex items-center gap-3 text-muted-foreground">
        <Spinner />…
      </p>
    )
  }
  const { enabled, grant } = state
  return (
    <>
      {state.consentNotice && (
        <Notice tone="info">
          <p>{t('rdp.consent_notice')}</p>
          <Button
            variant="outline"
            className="mt-3"
            onClick={() => void api.invoke('rdp:dismiss-notice').then(refresh, refresh)}
          >
            {t('rdp.consent_notice_ok')}
          </Button>
        </Notice>
      )}
      <SettingsCard title={t('rdp.title')} hint={t('rdp.embeddedHint')} icon={Headset}>
        <OnOff
          label={t('rdp.enabled_title')}
          on={enabled}
          onText={t('rdp.enabled_on')}
          offText={t('rdp.enabled_off')}
          disabled={busy !== null}
          onChange={(on) => void during('toggle', () => api.invoke('rdp:set-enabled', on))}
        />
        <Hint>{t('rdp.enabledHintEmbedded')}</Hint>
        {enabled && (state.hostKind === 'android' ? <TabletHost /> : <DesktopHost state={state} />)}
      </SettingsCard>
      <SettingsCard title={t('rdp.tempGrantTitle')} hint={t('rdp.tempGrantHint')} icon={KeyRound}>
        {grant.active ? (
          <div className="flex flex-wrap items-center justify-between gap-3">
            <p className="font-medium">
              {t('rdp.tempGrantActive', {
                time: formatRdpUntil(grant.until),
                who: grant.granted_by || '—',
              })}
            </p>
            <Button variant="destructive" size="lg" disabled={busy !== null} onClick={() => void revoke()}>
              {busy === 'revoke' && <Spinner className="size-5" />}
              {t('rdp.revoke')}
            </Button>
          </div>
        ) : (
          <p className="text-sm">{t('rdp.tempGrantNone')}</p>
        )}
      </SettingsCard>
      <OutcomeLine outcome={outcome} />
    </>
  )
}

/** The tablet's shell shares the screen; it tells nobody when that changes. */
function TabletHost() {
  const { t } = useTranslation()
  // The function itself is passed, not its result, so React calls it for the first render only;
  // after that the timer supplies the status.
  const [status, setStatus] = useState(currentNativeRdpStatus)
  useEffect(() => {
    const timer = setInterval(() => setStatus(currentNativeRdpStatus()), STATUS_MS)
    // Switching assistance off unmounts this component, and without the cleanup the timer would go
    // on running.
    return () => clearInterval(timer)
  }, [])
  const openSettings = () => {
    try {
      // Both the host and this method may be absent, and then the button does nothing.
      getNativeRdpHost()?.rdpOpenAccessibilitySettings?.()
    } catch {
      // The shell says why.
    }
  }
  // Without a native host the text says so; with one that gives no status yet, 'idle' is shown.
  // The warning needs `accessibility` to be exactly false, so an unknown value doesn't raise it.
  return (
    <>
      <p className="text-sm">
        {t('rdp.androidHost')}
        <span className="block text-muted-foreground">
          {getNativeRdpHost()
            ? t('rdp.androidHostStatus', { status: t(`rdp.hostStatus_${status?.status ?? 'idle'}`) })
            : t('rdp.androidHostMissing')}
        </span>
      </p>
      {status?.accessibility === false && (
        <Warning text={t('rdp.viewOnlyAndroid')} button={t('rdp.enableControl')} onClick={openSettings} />
      )}
    </>
  )
}

/**
 * Looked up by the names in `state.permissions`; a further permission needs its text here.
 */
const PERMISSION_TEXTS = {
  screen: 'rdp.macScreenPermission',
  accessibility: 'rdp.macAccessibilityPermission',
} as const

/**
 * One warning is shown per entry in `state.permissions`, and its button sends that same name back
 * to open the matching system settings. An empty list shows none. Missing input is told
 * separately, as it leaves the host view-only.
 */
function DesktopHost({ state }: { state: RdpState }) {
  const { t } = useTranslation()
  return (
    <>
      <Badge
        variant={state.online ? 'success' : 'warning'}
        className="self-start whitespace-normal px-3 py-1"
      >
        {t(state.online ? 'rdp.readyForRequests' : 'rdp.offline')}
      </Badge>
      {!state.host.input && <Notice tone="warning">{t('rdp.viewOnly')}</Notice>}
      {state.permissions.map((permission) => (
        <Warning
          key={permission}
          text={t(PERMISSION_TEXTS[permission])}
          button={t('rdp.openSystemSettings')}
          onClick={() => void api.invoke('rdp:open-permission', permission).catch(() => {})}
        />
      ))}
    </>
  )
}

const Warning = ({ text, button, onClick }: { text: string; button: string; onClick: () => void }) => (
  <Notice tone="warning">
    <p>{text}</p>
    <Button variant="outline" className="mt-3" onClick={onClick}>
      {button}
    </Button>
  </Notice>
)
