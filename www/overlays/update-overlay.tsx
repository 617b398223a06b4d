/*
 * Shows where an update stands, from the download to the finished installation. useProgress keeps
 * the latest news of the updater, and News picks one view for its phase and for the rights of
 * whoever is logged in. The cards for a waiting or failed update also ask whether the till goes on
 * by itself, and can be put away for their version. Apart from all this, the texts for the
 * installer's splash are sent ahead, because they must be there before the interface closes.
 */
import type { UpdateProgress } from '@zoltpos/pos-core/events'
import { CircleCheck, Download, PackageCheck, RotateCcw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { type Translate, translator } from '../shell/i18n/translator'
import { isCurrentStaffPrivileged, useAuthStore } from '../state/auth'
import {
  formatByteSize,
  formatEta,
  installUpdate,
  readDismissedUpdateVersion,
  updateErrorText,
  writeDismissedUpdateVersion,
} from '../state/updates'
import { Button } from '../ui/button'
import { Layer } from '../ui/layer'
import { Spinner } from '../ui/spinner'
import { useKeys } from '../ui/use-keys'
import { NewsCard } from './news-card'

/** Follows the updater: a card while it prepares, the whole screen while it installs. */
export function UpdateOverlay() {
  // Runs whatever the phase is, so the texts are handed over before an installation starts.
  useSplashLabels()
  return <News />
}

function News() {
  const progress = useProgress()
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  const privileged = useAuthStore(isCurrentStaffPrivileged)
  const { phase, version = '' } = progress
  // The order matters: installing and done come before the login check and so appear for nobody
  // logged in too. Downloading and ready need a login, an error also needs a privileged one, and
  // an idle updater shows nothing.
  if (phase === 'installing') return <Installing {...progress} />
  if (phase === 'done') return <Done key={version} version={version} />
  if (!isAuthenticated) return null
  if (phase === 'downloading') return <Downloading {...progress} />
  // The rights are part of the key because the card reads its dismissal only when it mounts. If an
  // unprivileged person puts it away and a privileged one logs in, the card starts afresh and
  // shows.
  if (phase === 'ready')
    return <Ready key={`${version} ${privileged}`} version={version} privileged={privileged} />
  if (phase === 'error' && privileged) return <Postponed key={version} {...progress} />
  return null
}

function useProgress(): UpdateProgress {
  const [progress, setProgress] = useState<UpdateProgress>({ phase: 'idle' })
  useEffect(() => {
    // Set by the first news, and by the cleanup too. It keeps the slower answer to updateProgress
    // from overwriting newer news, or from arriving after the component is gone.
    let heard = false
    // Listening starts before the question for the known state, so no news can slip through
    // between the two.
    const stop = api.onUpdateProgress((news) => {
      heard = true
      setProgress(news)
    })
    api.updateProgress().then(
      (known) => {
        if (!heard && known) setProgress(known)
      },
      () => {},
    )
    return () => {
      heard = true
      stop()
    }
  }, [])
  return progress
}

/** The installer speaks while the interface is closed, so it gets its texts before. */
function useSplashLabels() {
  const { i18n, t } = useTranslation()
  const lang = i18n.resolvedLanguage
  useEffect(() => {
    const labels = {
      title: t('update.splash.title'),
      closing: t('update.splash.closing'),
      installing: t('update.splash.installing'),
      restarting: t('update.splash.restarting'),
      hint: t('update.splash.hint'),
      lang,
    }
    // Sent again when the language changes. A failure is ignored and doesn't disturb the
    // interface.
    api.invoke('update:splash-labels', labels).catch(() => {})
  }, [lang, t])
}

function Installing({ version = '', countdown = 0 }: UpdateProgress) {
  return (
    <Layer on="installing" className="inset-0 animate-fade overflow-y-auto bg-background">
      <InstallingNotice version={version} countdown={countdown} />
    </Layer>
  )
}

/**
 * A countdown of 0 leaves its line empty but keeps the line's height, so the texts around it don't
 * jump.
 */
function InstallingNotice({ version, countdown }: { version: string; countdown: number }) {
  const { t } = useTranslation()
  // Nothing that is typed now would be kept.
  useKeys(() => true, { covers: true })
  return (
    <div
      role="status"
      className="mx-auto flex min-h-full max-w-xl flex-col items-center justify-center gap-5 p-8 text-center"
    >
      <Spinner className="size-12" />
      <h1 className="text-balance text-3xl font-semibold tracking-tight">{t('update.applying_title')}</h1>
      <p className="text-pretty text-muted-foreground">{t('update.applying_body', { version })}</p>
      <p className="h-16 text-6xl font-light tabular-nums leading-none">{countdown > 0 && countdown}</p>
      <div className="panel border w-full rounded-2xl p-6 text-left">
        <ol className="flex flex-col gap-2">
          <li>1. {t('update.step_close')}</li>
          <li>2. {t('update.step_install')}</li>
          <li>3. {t('update.step_relaunch')}</li>
        </ol>
        <p className="mt-4 text-sm font-medium text-warning-ink">{t('update.step_note')}</p>
      </div>
    </div>
  )
}

const DONE_MS = 10_000

function Done({ version }: { version: string }) {
  const { t } = useTranslation()
  // The phase can stay at done long after the card has served, so the card hides itself, by the
  // timer or by its close button.
  const [shown, setShown] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setShown(false), DONE_MS)
    return () => clearTimeout(timer)
  }, [])
  return (
    shown && (
      <NewsCard
        icon={<CircleCheck className="text-success-ink" />}
        title={t('update.done_title', { version })}
        closeLabel={t('common.close')}
        onClose={() => setShown(false)}
      >
        {t('update.done_body')}
      </NewsCard>
    )
  )
}

function Downloading(progress: UpdateProgress) {
  const { t } = useTranslation()
  // Without a percentage the figure is left out and the bar rests at 33 % of its width. A real 0
  // still shows as 0 % with an empty bar.
  const { version = '', percent } = progress
  return (
    <NewsCard
      icon={<Download className="text-primary-ink" />}
      title={t('update.downloading', { version })}
      aside={percent !== undefined && `${percent} %`}
    >
      <div className="my-2 h-1.5 overflow-hidden rounded-full bg-secondary">
        <div
          className="h-full rounded-full bg-primary transition-[width] duration-300"
          style={{ width: `${percent ?? 33}%` }}
        />
      </div>
      <span className="tabular-nums">{downloadLine(progress, translator.t)}</span>
    </NewsCard>
  )
}

/** "12.5 MB / 50.0 MB · 1.2 MB/s · 30 s", as far as it is known. */
export function downloadLine({ received, total, speedBps, etaSec }: UpdateProgress, t: Translate): string {
  // A total that is missing or 0 drops out together with its slash, leaving only what was
  // received.
  const size = `${formatByteSize(received, t)}${total ? ` / ${formatByteSize(total, t)}` : ''}`
  // Unknown parts are filtered out before joining, so no separator is left over: without total and
  // remaining time the line reads "12.5 MB · 1.2 MB/s".
  return [size, speedBps && `${formatByteSize(speedBps, t)}/s`, formatEta(etaSec, t)]
    .filter(Boolean)
    .join(' · ')
}

function Ready({ version, privileged }: { version: string; privileged: boolean }) {
  const { t } = useTranslation()
  // Without privileges the dismissal holds for this card only and isn't stored, so it doesn't hide
  // the update from those who can install it.
  const [dismissed, dismiss] = useDismissed(version, privileged)
  const [state, setState] = useState<'idle' | 'installing' | { failed: string }>('idle')
  // The state serves as the step, so starting an installation, or its failure, asks again whether
  // the till goes on by itself.
  const goesOn = useGoesOn(state)
  // Whoever can't install it has nothing to do.
  if (dismissed || !(privileged || goesOn)) return null

  const install = async () => {
    setState('installing')
    const { ok, waits, text } = await installUpdate()
    // On success the state stays at installing, which keeps the button disabled until the next
    // phase replaces the card. An installation that has to wait goes back to idle, other failures
    // show their text, and both leave the button ready for another press.
    if (!ok) setState(waits ? 'idle' : { failed: text })
  }
  return (
    <NewsCard
      icon={<PackageCheck className="text-primary-ink" />}
      title={t('update.ready_title', { version })}
      closeLabel={t('update.dismiss')}
      onClose={dismiss}
    >
      {typeof state === 'object' ? (
        <span role="alert" className="font-medium text-destructive-ink">
          {state.failed}
        </span>
      ) : (
        t(goesOn === false ? 'update.ready_by_hand' : 'update.ready_body')
      )}
      {privileged && (
        <Button
          className="mt-3 h-touch w-full"
          disabled={state === 'installing'}
          onClick={() => void install()}
        >
          {t(state === 'installing' ? 'update.installing' : 'update.install_now')}
        </Button>
      )}
    </NewsCard>
  )
}

function Postponed({ version = '', message }: UpdateProgress) {
  const { t } = useTranslation()
  const [dismissed, dismiss] = useDismissed(version)
  // A new message asks again. Until the answer is there the card speaks of a retry; the error's
  // own text appears if the till doesn't go on by itself, or at once for web_update_failed.
  const goesOn = useGoesOn(message)
  if (dismissed) return null
  return (
    <NewsCard
      icon={<RotateCcw className="text-warning-ink" />}
      title={t('update.retry_title')}
      closeLabel={t('update.dismiss')}
      onClose={dismiss}
    >
      {message === 'web_update_failed' || goesOn === false
        ? updateErrorText(message)
        : t('update.retry_body')}
    </NewsCard>
  )
}

/** Whether the till installs it by itself; asked again with every `step`. */
function useGoesOn(step: unknown): boolean | undefined {
  // Undefined until the first answer, so callers can tell "not yet known" from a no. Only an
  // explicit false counts as no: a missing config, a missing field or a failed question all give
  // true.
  const [goesOn, setGoesOn] = useState<boolean>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a step may change the answer.
  useEffect(
    () =>
      void api.invoke('update:config:get').then(
        (config) => setGoesOn(config?.goesOn !== false),
        () => setGoesOn(true),
      ),
    [step],
  )
  return goesOn
}

/** News of one version, once put away, stay away until the next one: for everybody, if somebody could act on them. */
function useDismissed(version: string, forAll = true) {
  // Storage is read once, at mounting. A caller whose version can change therefore has to put it
  // into the component's key, or the old answer stays.
  const [dismissed, setDismissed] = useState(() => version !== '' && version === readDismissedUpdateVersion())
  const dismiss = () => {
    if (forAll) writeDismissedUpdateVersion(version)
    // Storage isn't watched, so the card on screen needs its own state to disappear.
    setDismissed(true)
  }
  return [dismissed, dismiss] as const
}
