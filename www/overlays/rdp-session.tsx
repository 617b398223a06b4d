/*
 * Shows a pill over the screen for a remote assistance session, with the technician's name, the
 * host's status and, if known, the time the session runs until. The caller hands in the state; the
 * banner itself only remembers whether it is shrunk and whether a cut is under way. Cutting asks
 * for the end through the api and never hides the banner, which stays until the caller stops
 * rendering it. ViewOnly judges from the same state, and on Android from the store, whether to
 * mark that the technician can't act.
 */
import type { RdpState } from '@zoltpos/pos-core/remote-assistance'
import { EyeOff, ScreenShare } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { formatRdpUntil, getNativeRdpHost, useRdpStore } from '../state/rdp'
import { Layer } from '../ui/layer'
import { Spinner } from '../ui/spinner'

interface RdpSessionBannerProps {
  state: RdpState
  staffName: string | null
}

/**
 * The layer lets presses through to the page, so the pill has to take them back for itself;
 * without pointer-events-auto neither size could be pressed.
 */
const PILL = 'pointer-events-auto rounded-full bg-destructive text-destructive-foreground shadow-lg'

/** As long as somebody from outside sees this screen, it says so. Only its own buttons take presses. */
export function RdpSessionBanner({ state, staffName }: RdpSessionBannerProps) {
  const { t } = useTranslation()
  const [small, setSmall] = useState(false)
  const [cutting, setCutting] = useState(false)
  const { session, host } = state
  // An empty name falls back to the unknown technician just as a missing one does, which ?? would
  // not do.
  const active = t('rdp.sessionActive', { name: session?.technician_name || t('rdp.unknownTechnician') })

  const cut = async () => {
    // Disables the button until the answer is there, so a second press can't send the request
    // twice. A failed request is swallowed, and the button then comes back for another try.
    setCutting(true)
    await api.invoke('rdp:end-session', { staffName }).catch(() => {})
    setCutting(false)
  }

  return (
    <Layer
      on="assistanceBanner"
      // Below the strip of the training mode.
      className="pointer-events-none inset-x-0 top-8 flex animate-slide-down justify-center px-4"
    >
      {small ? (
        <button
          type="button"
          title={active}
          aria-label={active}
          onClick={() => setSmall(false)}
          className={`${PILL} flex size-touch items-center justify-center`}
        >
          <ScreenShare className="size-5 animate-breathe" />
        </button>
      ) : (
        <div className={`${PILL} flex min-w-0 max-w-4xl items-center gap-1 p-1 pl-2 text-sm`}>
          <button
            type="button"
            title={t('rdp.minimize')}
            onClick={() => setSmall(true)}
            className="flex min-h-touch min-w-0 items-center gap-3 rounded-full px-3 text-left leading-tight"
          >
            <ScreenShare className="size-5 shrink-0" />
            <span>
              <b className="font-semibold">{active}</b>
              {` · ${t(`rdp.hostStatus_${host?.status ?? 'idle'}`)}`}
              {session?.until && ` · ${t('rdp.sessionUntil', { time: formatRdpUntil(session.until) })}`}
            </span>
          </button>
          <ViewOnly state={state} />
          <button
            type="button"
            disabled={cutting}
            onClick={() => void cut()}
            className="flex min-h-touch min-w-24 shrink-0 items-center justify-center rounded-full bg-white px-5 font-semibold text-black"
          >
            {cutting ? <Spinner className="size-5" /> : t('rdp.cut')}
          </button>
        </div>
      )}
    </Layer>
  )
}

/** The technician sees the screen, and can't act. */
function ViewOnly({ state: { host, hostKind } }: { state: RdpState }) {
  const { t } = useTranslation()
  const accessibility = useRdpStore((store) => store.nativeAccessibility)
  const tablet = hostKind === 'android'
  // Only an explicit false brings up the mark. As long as the answer is unknown, such as with a
  // host of null, nothing is claimed. On Android host.input isn't looked at, elsewhere the
  // accessibility flag isn't.
  if (tablet ? accessibility !== false : host?.input !== false) return null

  const label = t(tablet ? 'rdp.viewOnlyAndroid' : 'rdp.viewOnly')
  // Null away from the tablet, so the settings button appears only where the shell offers that
  // method.
  const native = tablet ? getNativeRdpHost() : null
  const openSettings = () => {
    try {
      native?.rdpOpenAccessibilitySettings?.()
    } catch {
      // The tablet's shell can't; the technician still sees.
    }
  }
  return (
    <>
      <span role="img" title={label} aria-label={label} className="mx-2 shrink-0">
        <EyeOff className="size-5" />
      </span>
      {native?.rdpOpenAccessibilitySettings && (
        <button
          type="button"
          onClick={openSettings}
          className="min-h-touch shrink-0 rounded-full bg-black/20 px-4 font-semibold"
        >
          {t('rdp.enableControl')}
        </button>
      )}
    </>
  )
}
