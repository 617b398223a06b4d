/*
 * Draws the recovery page from two sources: the `status` prop, which is read as it came, and a
 * recovery store made from it once. The store holds the phase, the code and the error, and `State`
 * turns them into one of three panels. Control goes the other way through `start`, which the last
 * panel calls; the store then asks, polls and changes phase on its own, and the page only redraws.
 * Trying again and quitting go round the store, so they work in each phase. The language buttons
 * change i18next, and the texts follow through `useTranslation`.
 */
import { CircleCheck, KeyRound, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { api } from '../shell/api'
import { SUPPORTED_LANGUAGES } from '../shell/i18n/languages'
import { relaunchApp } from '../state/device-mode'
import { AppLogo } from '../ui/app-logo'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Spinner } from '../ui/spinner'
import { createRecovery, type Recovery, type RecoveryStatus, recoveryReasonKey } from './recovery'

/** All that a till can show whose database stays closed. It needs neither a login nor a store of the till. */
export default function DbRecoveryScreen({ status }: { status: RecoveryStatus }) {
  const { t } = useTranslation()
  // Made in the initialiser, so that one store lives as long as the page. Made anew on each
  // render, it would lose the phase, and the polling would belong to a store that nobody draws. A
  // later `status` therefore doesn't restart the recovery.
  const [recovery] = useState(() => createRecovery(status))
  // `attach` polls at once only for a request that was open before the page came; otherwise
  // `start` begins it. What it returns serves as the effect's cleanup and clears the timer when
  // the page goes.
  useEffect(() => recovery.attach(), [recovery])

  // `useStore` stands inside the JSX but runs on every render, so the order of hooks holds. Each
  // change of the store redraws from here.
  return (
    <div className="flex h-full flex-col overflow-y-auto bg-background">
      <LanguageSwitch />
      <main className="mx-auto flex w-full max-w-xl flex-1 flex-col justify-center gap-5 px-6 pb-10">
        <header className="flex items-center gap-4">
          <AppLogo className="size-12" />
          <p className="flex items-center gap-2 rounded-full bg-warning-soft px-3.5 py-1.5 text-sm font-semibold text-warning-ink">
            <TriangleAlert className="size-4" />
            {t('dbRecovery.badge')}
          </p>
        </header>
        <div className="flex flex-col gap-3 text-pretty">
          <h1 className="text-balance text-3xl font-semibold tracking-tight">{t('dbRecovery.title')}</h1>
          <p className="text-muted-foreground">{t(recoveryReasonKey(status.reason))}</p>
          <p className="font-medium">{t('dbRecovery.safe')}</p>
        </div>
        {/* As high in every state, so that nothing moves under the finger. */}
        <div className="flex min-h-60 flex-col justify-center *:flex-1">
          <State recovery={useStore(recovery.store)} keyId={status.keyId} />
        </div>
        <div className="grid grid-cols-2 gap-3">
          <Button variant="outline" className="h-12" onClick={() => relaunchApp('db-recovery:retry')}>
            {t('dbRecovery.retry')}
          </Button>
          <Button variant="outline" className="h-12" onClick={quit}>
            {t('dbRecovery.quit')}
          </Button>
        </div>
      </main>
    </div>
  )
}

/** The main process ends before it can answer. */
const quit = () => void api.invoke('db-recovery:quit').catch(() => {})

/**
 * The order of the checks matters: recovered first, then a code to show, and what is left (idle,
 * starting, error) shares the panel with the start button.
 */
function State({ recovery, keyId }: { recovery: Recovery; keyId: string | null }) {
  const { t } = useTranslation()
  const { phase, code, error, start } = recovery

  // Offers no button, since the store relaunches the till by itself shortly after it reaches this
  // phase.
  if (phase === 'recovered')
    return (
      <p
        role="status"
        className="flex items-center justify-center gap-3 rounded-xl border-2 border-success bg-success-soft p-5 font-semibold text-success-ink"
      >
        <CircleCheck className="size-6 shrink-0" />
        {t('dbRecovery.recovered')}
      </p>
    )

  // Without a code there is nothing to read out, so an empty one falls through to the start
  // button. The indent of 0.2em equals the letter spacing that trails the last digit and keeps the
  // code centred. Of the key's id the first 12 characters appear, and the line is left out when
  // the id is null.
  if (phase === 'waiting' && code)
    return (
      <section className="panel border flex flex-col items-center justify-center gap-4 rounded-xl p-6 text-center">
        <p>{t('dbRecovery.code_intro')}</p>
        <p
          aria-live="polite"
          className="select-all font-mono text-5xl font-semibold tracking-[0.2em] [text-indent:0.2em]"
        >
          {code}
        </p>
        <p className="flex items-center gap-3 text-sm text-muted-foreground">
          <Spinner className="size-5" />
          {t('dbRecovery.waiting')}
        </p>
        {keyId && (
          <p className="font-mono text-xs text-muted-foreground">
            {t('dbRecovery.key_ref')} {keyId.slice(0, 12)}
          </p>
        )}
      </section>
    )

  // `start` clears the error before it asks, so an old message goes away as soon as the button is
  // pressed again. The button is disabled while starting, and the store ignores a second call in
  // that phase too.
  return (
    <section className="panel border flex flex-col justify-center gap-4 rounded-xl p-6">
      {error && (
        <p role="alert" className="font-medium text-destructive-ink">
          {t(error)}
        </p>
      )}
      <p className="text-muted-foreground">{t('dbRecovery.technician_hint')}</p>
      <Button size="lg" className="h-14 w-full" disabled={phase === 'starting'} onClick={() => void start()}>
        {phase === 'starting' ? (
          <Spinner className="size-5 border-current/30 border-t-current" />
        ) : (
          <KeyRound className="size-5" />
        )}
        {t('dbRecovery.start')}
      </Button>
    </section>
  )
}

function LanguageSwitch() {
  const { i18n } = useTranslation()
  return (
    <div className="flex shrink-0 justify-end gap-1.5 p-4">
      {SUPPORTED_LANGUAGES.map(({ code, name }) => {
        // `resolvedLanguage` is the language whose texts are really in use. The detected one may
        // carry a region, as in `de-AT`, and would then match no button with a plain code.
        const current = code === i18n.resolvedLanguage
        return (
          <button
            key={code}
            type="button"
            title={name}
            aria-pressed={current}
            onClick={() => void i18n.changeLanguage(code)}
            className={mergeClassNames(
              'size-touch rounded-full text-xs font-semibold transition-colors hover:bg-accent',
              current ? 'bg-primary-soft text-primary-ink' : 'text-muted-foreground',
            )}
          >
            {code.toUpperCase()}
          </button>
        )
      })}
    </div>
  )
}
