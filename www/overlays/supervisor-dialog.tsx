/*
 * Asks for a supervisor's code and then the PIN, for the one right that the supervisor store holds
 * as pending. Digits, step and error live in the dialog, while submitting and cancelling go to the
 * store. The dialog has no closing of its own: it is gone once the store has no pending question.
 * Keyboard, digit pad and footer buttons share the same three functions, each of which refuses to
 * work while a check is running.
 */
import { ShieldCheck } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatWait } from '../format/time'
import { isOnButton } from '../shell/keys'
import {
  probePinLock,
  SUPERVISOR_CODE_MAX_DIGITS,
  SUPERVISOR_PIN_DIGITS,
  type SupervisorRight,
  useSupervisorStore,
} from '../state/supervisor'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { DigitPad } from '../ui/numpad'

export function SupervisorDialog() {
  const pending = useSupervisorStore((state) => state.pending)
  // Each question gets a fresh component through its id, so no digits, step or error of one carry
  // over to the next.
  return pending && <Question key={pending.id} action={pending.action} />
}

function Question({ action }: { action: SupervisorRight }) {
  const { t } = useTranslation()
  const { submit, cancel } = useSupervisorStore()
  const [step, setStep] = useState<'code' | 'pin'>('code')
  // Both entries are kept apart, so the code is still there when the PIN is submitted, and when
  // somebody steps back to it.
  const [typed, setTyped] = useState({ code: '', pin: '' })
  const [error, setError] = useState('')
  const [busy, setBusy] = useState(false)
  const value = typed[step]
  const longest = step === 'code' ? SUPERVISOR_CODE_MAX_DIGITS : SUPERVISOR_PIN_DIGITS

  // Takes the whole new value rather than one digit, so adding, deleting and clearing all come
  // through here. What exceeds the limit is cut off at the end: with a limit of 4, '1234' and a
  // further 5 stay '1234'. An edit also takes away the last error.
  const type = (text: string) => {
    if (busy) return
    setTyped((both) => ({ ...both, [step]: text.slice(0, longest) }))
    setError('')
  }
  const back = () => {
    if (busy) return
    // From the code there is nothing to go back to, so the whole question is cancelled. From the
    // PIN the code stays and only the PIN is dropped.
    if (step === 'code') return cancel()
    setStep('code')
    setTyped({ ...typed, pin: '' })
    setError('')
  }
  const next = async () => {
    if (busy) return
    // The footer button is disabled without a value, but Enter gets here all the same and is told
    // what is missing.
    if (!value) return setError(t(step === 'code' ? 'supervisor.need_code' : 'supervisor.need_pin'))
    if (step === 'code') return setStep('pin')
    setBusy(true)
    try {
      // Success returns from inside the try, so the finally below still clears the PIN and ends
      // the busy state.
      if (await submit(typed.code, typed.pin)) return
      // Asked only after a refusal, to tell a wrong PIN from a lock or a waiting time. If this
      // question or the submit itself throws, the message is that the check failed.
      const lock = await probePinLock(typed.code)
      const wait = lock && formatWait(lock.retryAfterS)
      setError(
        lock
          ? t(lock.locked ? 'login.pin_locked' : 'login.pin_wait', { wait: wait ?? '' })
          : t('supervisor.invalid'),
      )
    } catch {
      setError(t('login.check_failed'))
    } finally {
      // The code is kept, so another attempt needs only the PIN.
      setTyped((both) => ({ ...both, pin: '' }))
      setBusy(false)
    }
  }

  // The PIN appears as one dot per digit, the code in plain digits.
  const shown = step === 'code' ? value : '•'.repeat(value.length)
  return (
    <Dialog
      on="supervisor"
      icon={<ShieldCheck className="size-6 text-primary-ink" />}
      title={t('supervisor.title')}
      onKey={(event) => {
        const { key } = event
        // A button in focus handles Enter and space by itself; taking Enter here as well would run
        // next on top of the button's own action.
        if (isOnButton(event) && (key === 'Enter' || key === ' ')) return
        if (/^\d$/.test(key)) type(value + key)
        else if (key === 'Backspace') type(value.slice(0, -1))
        else if (key === 'Delete') type('')
        else if (key === 'Enter') void next()
        else if (key === 'Escape') back()
        else if (key === 'Tab') return
        // No key of a supervisor's code reaches the page.
        return true
      }}
      footer={
        <>
          <Button variant="secondary" size="lg" disabled={busy} onClick={back}>
            {t(step === 'code' ? 'common.cancel' : 'common.back')}
          </Button>
          <Button size="lg" disabled={busy || !value} onClick={() => void next()}>
            {t(busy ? 'supervisor.checking' : step === 'code' ? 'common.next' : 'supervisor.confirm')}
          </Button>
        </>
      }
    >
      <p className="text-sm text-muted-foreground">
        {t('supervisor.body')} <b className="text-foreground">{t(`supervisor.act.${action}`)}</b>
      </p>
      <div className="mt-4 flex items-baseline justify-between text-sm">
        <span className="font-medium">{t(step === 'code' ? 'supervisor.code' : 'supervisor.pin')}</span>
        <span className="text-muted-foreground">{step === 'code' ? '1 / 2' : '2 / 2'}</span>
      </div>
      <p
        role="status"
        className={mergeClassNames(
          'mt-1.5 flex h-12 items-center justify-center rounded-lg border border-input text-2xl font-semibold tracking-[0.2em] tabular-nums',
          !value && 'text-base font-normal tracking-normal text-muted-foreground',
          error && 'animate-refuse border-destructive',
        )}
      >
        {shown || t(step === 'code' ? 'supervisor.code_ph' : 'supervisor.pin_ph')}
      </p>
      <p
        role="alert"
        className="flex h-11 items-center justify-center text-center text-sm low:h-9 font-medium leading-tight text-destructive-ink"
      >
        {error}
      </p>
      <DigitPad
        disabled={busy}
        empty={!value}
        deleteLabel={t('common.delete')}
        onDigit={(digit) => type(value + digit)}
        onClear={() => type('')}
        onDelete={() => type(value.slice(0, -1))}
      />
    </Dialog>
  )
}
