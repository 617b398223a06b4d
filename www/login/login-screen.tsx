/*
 * Leads a cashier through code and PIN, and goes to "/" as soon as the auth store reports a login.
 * The state of the attempt lives in a store made by createLogin; the components here draw it and
 * pass input on. Keypad and keyboard end in the same methods of that store. Its step decides which
 * head is drawn and whether the pad reflects the code or the PIN, while lock, error, welcome and
 * unread add the waiting text, the refusal, the greeting or the notices.
 */
import { ArrowLeft } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatWait } from '../format/time'
import { DeviceStatusIndicator } from '../idle/device-status-indicator'
import { isOnButton } from '../shell/keys'
import { useAppVersion } from '../state/app-version'
import { CASHIER_CODE_LENGTH, useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { AppLogo } from '../ui/app-logo'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Initial } from '../ui/initial'
import { DigitPad, PinDots } from '../ui/numpad'
import { Redirect } from '../ui/redirect'
import { Spinner } from '../ui/spinner'
import { useKeys } from '../ui/use-keys'
import { useNow } from '../ui/use-now'
import { LanguageSwitcher } from './language-switcher'
import { createLogin, type Login } from './login'
import { NoticesSheet } from './notices-sheet'
import { SidePanel } from './side-panel'
import { SyncProgressToast } from './sync-progress-toast'

/**
 * preparePages should keep its identity between renders, because the effect that calls it depends
 * on it and would run again during the PIN step. Nobody awaits its promise, so it has to deal with
 * its own failures.
 */
interface LoginProps {
  /** Fetches the pages that open after the login. */
  preparePages(flags: ReadonlySet<string>): Promise<void>
  /** What whoever comes next should know. */
  news: ReactNode
}

/**
 * The page is a component of its own so that its store and key handling exist only while nobody is
 * logged in. After the redirect they are gone, and the next login starts empty.
 */
export function LoginScreen(props: LoginProps) {
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  return isAuthenticated ? <Redirect to="/" /> : <LoginPage {...props} />
}

function LoginPage({ preparePages, news }: LoginProps) {
  const { t } = useTranslation()
  // Handed over uncalled, createLogin runs when the page mounts and not at each render. What has
  // been typed therefore lasts as long as the page does.
  const [store] = useState(createLogin)
  const login = useStore(store)
  const version = useAppVersion()
  // Every step other than "code" is drawn and handled as the PIN step.
  const atCode = login.step === 'code'

  // While the PIN is typed the pages get ready.
  useEffect(() => {
    // The flags are read once, on entering the step; a later change of them does not start this
    // again. Going back to the code and forward once more does, so preparePages may be called
    // several times.
    if (!atCode) void preparePages(useConfigStore.getState().flags)
  }, [atCode, preparePages])

  useKeys((event) => {
    const { key } = event
    // The anchors let single digits through and keep out keys such as "F1". Enter on a button
    // falls through to the last branch and stays with that button, which would otherwise act along
    // with login.enter. Escape empties the code in the first step and leads back to the cashier in
    // the second.
    if (/^\d$/.test(key)) login.digit(key)
    else if (key === 'Backspace') login.backspace()
    else if (key === 'Enter' && !isOnButton(event)) login.enter()
    else if (key === 'Escape') atCode ? login.clear() : login.changeCashier()
    else return
    // Reached only by the keys handled above; the others have left with undefined.
    return true
  })

  // The step as key mounts the head anew at each change, which makes its animation play again; the
  // pad lies outside and is kept. A lock disables the pad in both steps, a running check only
  // while the PIN is entered.
  return (
    <div className="flex h-full">
      <SidePanel version={version} />
      <main className="relative flex min-w-0 flex-1 flex-col overflow-y-auto bg-card">
        <div className="flex shrink-0 items-center justify-end gap-4 p-4 low:p-2">
          <div className="mr-auto flex flex-wrap gap-x-4 gap-y-1">{news}</div>
          <DeviceStatusIndicator />
          <LanguageSwitcher />
        </div>
        <div className="flex flex-1 flex-col items-center justify-center px-6 pb-8 low:pb-2">
          <header className="mb-6 flex items-center gap-3 lg:hidden">
            <AppLogo className="size-9" />
            <p className="font-semibold">
              {t('login.title')}
              <span className="block text-xs font-normal text-muted-foreground">
                {version && `v${version}`}
              </span>
            </p>
          </header>
          {/* Only the head changes between the steps: the keypad stays under the finger. */}
          <div className="tall:[zoom:1.2] relative w-full max-w-[22rem]">
            <div
              key={login.step}
              className={mergeClassNames(
                'flex h-36 flex-col low:h-32 items-center justify-end text-center',
                login.direction === 'forward' && 'animate-from-right',
                login.direction === 'back' && 'animate-from-left',
              )}
            >
              {atCode ? <CodeHead login={login} /> : <PinHead login={login} />}
            </div>
            <Status login={login} />
            <DigitPad
              disabled={(login.busy && !atCode) || Boolean(login.lock)}
              empty={!(atCode ? login.code : login.pin)}
              deleteLabel={t('common.delete')}
              onDigit={login.digit}
              onClear={login.clear}
              onDelete={login.backspace}
              corner={atCode ? undefined : <span />}
            />
            <div className="flex h-14 items-end justify-center">
              {!atCode && (
                <Button
                  variant="ghost"
                  className="animate-fade text-muted-foreground"
                  onClick={login.changeCashier}
                >
                  <ArrowLeft className="size-4" />
                  {t('login.change_code')}
                </Button>
              )}
            </div>
            {login.welcome && <Welcome name={login.staff?.name ?? ''} />}
          </div>
        </div>
      </main>
      <SyncProgressToast />
      {login.unread && <NoticesSheet {...login.unread} onAcknowledge={login.acknowledge} />}
    </div>
  )
}

/**
 * Draws a fixed number of places, so the digits don't shift while typing: after "12" the first two
 * show 1 and 2, the rest a dash.
 */
function CodeHead({ login: { code, error } }: { login: Login }) {
  const { t } = useTranslation()
  return (
    <>
      <h1 className="text-2xl font-semibold tracking-tight">{t('login.who_are_you')}</h1>
      <p className="mt-1 text-sm text-muted-foreground">{t('login.cashier_code_hint')}</p>
      <p className="mt-4 text-2xs font-semibold tracking-widest text-muted-foreground low:mt-1.5">
        {t('login.cashier_code_label')}
      </p>
      <p
        role="status"
        aria-label={t('login.cashier_code_label')}
        className={mergeClassNames(
          'flex h-12 items-center justify-center gap-3 text-4xl font-semibold tabular-nums',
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
    </>
  )
}

/**
 * PinDots gets the number of digits and not the PIN itself. staff may be absent, hence the empty
 * name as a fallback.
 */
function PinHead({ login: { staff, code, pin, error } }: { login: Login }) {
  const { t } = useTranslation()
  return (
    <>
      <div className="flex max-w-full items-center gap-3">
        <Initial name={staff?.name ?? ''} color={staff?.color} className="size-14 text-xl" />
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
    </>
  )
}

/** Why nobody got in, or how long the keypad waits. */
function Status({ login: { error, lock } }: { login: Login }) {
  const { t } = useTranslation()
  // A time that moves each second is needed only for the countdown, so without a lock the interval
  // is 0.
  const now = useNow(lock ? 1000 : 0)
  // Rounded up, so that 4,200 ms left read as 5 seconds and 0 appears only once the time is over.
  const seconds = lock ? Math.ceil((lock.until - now) / 1000) : 0
  // A lock hides the error, and lock.locked chooses just the wording. The height is fixed, so a
  // message that comes or goes does not move the keypad below.
  return (
    <p
      role="alert"
      className={mergeClassNames(
        'flex h-14 items-center justify-center text-balance pb-2 low:h-11 low:pb-1 text-center text-sm font-medium leading-tight',
        lock ? 'text-warning-ink' : 'text-destructive-ink',
      )}
    >
      {lock
        ? t(lock.locked ? 'login.pin_locked' : 'login.pin_wait', { wait: formatWait(seconds) })
        : error && t(error)}
    </p>
  )
}

/** Comes a moment later, so that a refusal does not flash a greeting. */
function Welcome({ name }: { name: string }) {
  const { t } = useTranslation()
  // Placed against the box around head and keypad, it covers both and reaches a little beyond
  // their edges.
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
