/*
 * Draws the PIN dialog while the punch store holds a punch, and takes digits from the screen and
 * the keyboard alike. The typed digits live only in this component; the store knows who is
 * clocked, whether a call is running and what was refused. The digits are wiped after a refusal
 * and when the punch ends.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { Dialog } from '../ui/dialog'
import { DigitPad, NumpadKey, PinDots } from '../ui/numpad'
import { cancelPunch, type PunchAction, usePunch } from './punch'

const PIN_LENGTH = 4

const HINTS: Record<PunchAction, TextKey> = {
  in: 'time_clock.pin_hint_in',
  out: 'time_clock.pin_hint_out',
  break_start: 'time_clock.pin_hint_break_start',
  break_end: 'time_clock.pin_hint_break_end',
}

/** Asks the person who is clocked, not the cashier. The fourth digit submits. */
export function PinPad({ onSubmit }: { onSubmit: (pin: string) => void }) {
  const { t } = useTranslation()
  const { punch, error, busy } = usePunch()
  const [pin, setPin] = useState('')
  // Depends on the error object and not on its text, so the same refusal twice in a row empties
  // the dots both times.
  useEffect(() => {
    if (error) setPin('')
  }, [error])
  // Whoever comes next begins anew.
  useEffect(() => {
    if (!punch) setPin('')
  }, [punch])
  // Has to stay below the hooks, which React wants called in the same order at every render.
  if (!punch) return null

  const type = (digit: string) => {
    // Further digits are ignored while a call runs or once four are typed, so one PIN is not
    // submitted twice.
    if (busy || pin.length >= PIN_LENGTH) return
    setPin(pin + digit)
    // `pin` still holds the old three digits here, since `setPin` shows only at the next render;
    // hence the sum is passed on.
    if (pin.length + 1 === PIN_LENGTH) onSubmit(pin + digit)
  }
  const erase = () => !busy && setPin(pin.slice(0, -1))
  const { name, action } = punch
  return (
    <Dialog
      title={t('time_clock.pin_title', { name })}
      onClose={cancelPunch}
      onKey={({ key }) => {
        if (/^\d$/.test(key)) type(key)
        else if (key === 'Backspace') erase()
        else return
        // True tells the dialog that the key was used; other keys end with undefined above.
        return true
      }}
    >
      <p className="mb-5 text-muted-foreground">{t(HINTS[action], { name })}</p>
      <PinDots typed={pin.length} wrong={!!error && !pin} />
      <p role="alert" className="my-3 min-h-12 text-center text-destructive-ink">
        {error?.text}
      </p>
      <DigitPad
        onDigit={type}
        onClear={() => setPin('')}
        onDelete={erase}
        deleteLabel={t('common.delete')}
        disabled={busy}
        empty={!pin}
        corner={
          <NumpadKey label={t('common.cancel')} disabled={busy} onClick={cancelPunch} className="text-base" />
        }
      />
    </Dialog>
  )
}
