/*
 * A controlled row built as one button, so that a tap on the label, the hint or the track does the
 * same. It keeps no state: a press reports the opposite of on, and the knob slides once the parent
 * passes that back.
 */
import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'

interface SwitchProps {
  on: boolean
  onChange: (on: boolean) => void
  label: ReactNode
  hint?: ReactNode
  disabled?: boolean
  className?: string
}

/** Something that is on or off. The whole row takes the finger. */
export function Switch({ on, onChange, label, hint, disabled, className }: SwitchProps) {
  // With Tailwind's usual 4 px steps, the knob of 24 px starts 2 px from the left of a 48 px
  // track. Moving it by 20 px leaves 2 px on the right as well, so a change of one size needs the
  // others changed too.
  return (
    <button
      type="button"
      role="switch"
      aria-checked={on}
      disabled={disabled}
      onClick={() => onChange(!on)}
      className={mergeClassNames(
        'flex min-h-touch w-full items-center gap-4 rounded-lg py-1.5 text-left disabled:opacity-50',
        className,
      )}
    >
      <span className="min-w-0 flex-1">
        <span className="block text-sm font-medium">{label}</span>
        {hint && <span className="block text-sm text-muted-foreground">{hint}</span>}
      </span>
      <span
        className={mergeClassNames(
          'relative h-7 w-12 shrink-0 rounded-full bg-input transition-colors duration-150',
          on && 'bg-primary',
        )}
      >
        <span
          className={mergeClassNames(
            'absolute top-0.5 left-0.5 size-6 rounded-full bg-white shadow-sm transition-transform duration-150',
            on && 'translate-x-5',
          )}
        />
      </span>
    </button>
  )
}
