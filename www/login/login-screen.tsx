import { ArrowLeft } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Navigate } from 'react-router'
import { useStore } from 'zustand'
import { formatWait } from '../format/time'
import { DeviceStatusIndicator } from '../idle/device-status-indicator'
import { api } from '../shell/api'
import { CASHIER_CODE_LENGTH, useAuthStore } from '../state/auth'
import { AppLogo } from '../ui/app-logo'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Initial } from '../ui/initial'
import { DigitPad, PinDots } from '../ui/numpad'
import { Spinner } from '../ui/spinner'
import { useKeys } from '../ui/use-keys'
import { useNow } from '../ui/use-now'
import { LanguageSwitcher } from './language-switcher'
import { createLogin, type Login } from './login'
import { NoticesSheet } from './notices-sheet'
import { SidePanel } from './side-panel'
import { SyncProgressToast } from './sync-progress-toast'

export function LoginScreen() {
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  return isAuthenticated ? <Navigate to="/" replace /> : <LoginPage />
}

function LoginPage() {
  const { t } = useTranslation()
  const [store] = useState(createLogin)
  const login = useStore(store)
  const version = useVersion()

  useKeys(({ key }) => {
    if (/^\d$/.test(key)) login.digit(key)
    else if (key === 'Backspace') login.backspace()
    else if (key === 'Enter') login.enter()
    else if (key === 'Escape') login.step === 'code' ? login.clear() : login.changeCashier()
    else return
    return true
  })

  return (
    <div className="flex h-full">
      <SidePanel version={version} />
      <main className="relative flex min-w-0 flex-1 flex-col overflow-y-auto bg-card">
        <div className="flex shrink-0 items-center justify-end gap-4 p-4">
          <DeviceStatusIndicator />
          <LanguageSwitcher />
        </div>
        <div className="flex flex-1 flex-col items-center justify-center px-6 pb-8">
          <header className="mb-6 flex items-center gap-3 lg:hidden">
            <AppLogo className="size-9" />
            <p className="font-semibold">
              {t('login.title')}
              <span className="block text-xs font-normal text-muted-foreground">
                {version && `v${version}`}
              </span>
            </p>
          </header>
          <div className="tall:[zoom:1.2] relative w-full max-w-[22rem]">
            {login.step === 'code' ? <CodeStep login={login} /> : <PinStep login={login} />}
            {login.welcome && <Welcome name={login.staff?.name ?? ''} />}
          </div>
        </div>
      </main>
      <SyncProgressToast />
      {login.unread && <NoticesSheet {...login.unread} onAcknowledge={login.acknowledge} />}
    </div>
  )
}

/** Both steps have the same heights, so that the keypad stays under the finger. */
const HEAD = 'flex h-36 flex-col items-center justify-end text-center short:h-32'
const STATUS =
  'flex h-12 items-center justify-center text-balance text-center text-sm font-medium leading-tight'

function CodeStep({ login }: { login: Login }) {
  const { t } = useTranslation()
  const { code, error, busy } = login
  return (
    <section className="animate-from-left">
      <div className={HEAD}>
        <h1 className="text-2xl font-semibold tracking-tight">{t('login.who_are_you')}</h1>
        <p className="mt-1 text-sm text-muted-foreground">{t('login.cashier_code_hint')}</p>
        <p
          role="status"
          aria-label={t('login.cashier_code_label')}
          className={mergeClassNames(
            'mt-4 flex h-12 items-center justify-center gap-3 text-4xl font-semibold tabular-nums',
            error && 'animate-refuse text-destructive-ink',
          )}
        >
          {Array.from({ length: CASHIER_CODE_LENGTH }, (_, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the digits are their places.
            <span key={at} className={mergeClassNames('w-7', !code[at] && 'font-light text-input')}>
              {code[at] ?? '–'}
            </span>
          ))}
        </p>
      </div>
      <p className={mergeClassNames(STATUS, 'text-destructive-ink')} role="alert">
        {error && t(error)}
      </p>
      <DigitPad
        disabled={busy}
        empty={!code}
        deleteLabel={t('common.delete')}
        onDigit={login.digit}
        onClear={login.clear}
        onDelete={login.backspace}
      />
      <div className="h-14" />
    </section>
  )
}

function PinStep({ login }: { login: Login }) {
  const { t } = useTranslation()
  const { staff, code, pin, error, busy, lock } = login
  const now = useNow(lock ? 1000 : 0)
  const seconds = lock ? Math.max(0, Math.ceil((lock.until - now) / 1000)) : 0
  const waiting =
    lock && t(lock.locked ? 'login.pin_locked' : 'login.pin_wait', { wait: formatWait(seconds) })
  return (
    <section className="animate-from-right">
      <div className={HEAD}>
        <div className="flex max-w-full items-center gap-3">
          <Initial name={staff?.name ?? ''} color={staff?.color} className="size-12" />
          <p className="min-w-0 truncate text-left text-xl font-semibold">
            {staff?.name}
            <span className="block text-sm font-normal text-muted-foreground">
              {t('login.code_short')} {code}
            </span>
          </p>
        </div>
        <div className="mt-4 flex h-12 items-center">
          <PinDots typed={pin.length} wrong={Boolean(error)} />
        </div>
      </div>
      <p
        className={mergeClassNames(STATUS, error ? 'text-destructive-ink' : 'text-warning-ink')}
        role="alert"
      >
        {error ? t(error) : waiting}
      </p>
      <DigitPad
        disabled={busy || Boolean(lock)}
        empty={!pin}
        deleteLabel={t('common.delete')}
        onDigit={login.digit}
        onClear={login.backspace}
        onDelete={login.backspace}
        corner={<span />}
      />
      <div className="flex h-14 items-end justify-center">
        <Button variant="ghost" className="text-muted-foreground" onClick={login.changeCashier}>
          <ArrowLeft className="size-4" />
          {t('login.change_code')}
        </Button>
      </div>
    </section>
  )
}

/** Comes a moment later, so that a refusal does not flash a greeting. */
function Welcome({ name }: { name: string }) {
  const { t } = useTranslation()
  return (
    <div
      role="status"
      className="absolute -inset-4 flex animate-fade flex-col items-center justify-center gap-5 bg-card-solid"
      style={{ animationDelay: '250ms' }}
    >
      <Spinner className="size-9" />
      <p className="text-xl font-semibold">{t('login.welcome', { name })}</p>
    </div>
  )
}

function useVersion() {
  const [version, setVersion] = useState('')
  useEffect(() => {
    api.invoke('app:version').then(
      (answer) => setVersion(String(answer ?? '')),
      () => {},
    )
  }, [])
  return version
}
