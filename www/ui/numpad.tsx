import { Delete } from 'lucide-react'
import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'

const VARIANTS = {
  num: 'border-transparent bg-muted hover:bg-accent',
  warn: 'border-transparent bg-destructive-soft text-destructive-ink',
  ok: 'border-transparent bg-success-soft text-base text-success-ink',
}

interface NumpadKeyProps {
  label: ReactNode
  onClick: () => void
  variant?: keyof typeof VARIANTS
  wide?: boolean
  disabled?: boolean
  /** What a reader says for a sign. */
  name?: string
  className?: string
}

/** One key of a numeric keypad. */
export function NumpadKey({
  label,
  onClick,
  variant = 'num',
  wide,
  disabled,
  name,
  className,
}: NumpadKeyProps) {
  return (
    <button
      type="button"
      onClick={onClick}
      // It takes no focus: whoever goes on with the keyboard types into the page, not into this key.
      onMouseDown={(event) => event.preventDefault()}
      disabled={disabled}
      aria-label={name}
      className={mergeClassNames(
        'flex h-[72px] items-center justify-center rounded-xl border-2 px-2 text-2xl font-semibold tabular-nums',
        'short:h-[54px] low:h-[46px]',
        'transition-[scale,background-color,opacity] duration-100 active:scale-95 active:bg-secondary',
        // A check that takes a moment must not make the keypad flicker.
        'disabled:pointer-events-none disabled:opacity-40 disabled:[transition-delay:0s,0s,200ms]',
        VARIANTS[variant],
        wide && 'col-span-2',
        className,
      )}
    >
      {label}
    </button>
  )
}

interface DigitPadProps {
  onDigit: (digit: string) => void
  onClear: () => void
  onDelete: () => void
  deleteLabel: string
  disabled?: boolean
  /** Nothing to clear or delete. */
  empty?: boolean
  /** Stands where "C" is. */
  corner?: ReactNode
  className?: string
}

/** Ten digits, clear and delete: for codes and PINs. */
export function DigitPad(props: DigitPadProps) {
  const nothing = props.disabled || props.empty
  return (
    <div className={mergeClassNames('grid grid-cols-3 gap-2.5 low:gap-1.5', props.className)}>
      {['1', '2', '3', '4', '5', '6', '7', '8', '9'].map((digit) => (
        <NumpadKey key={digit} label={digit} disabled={props.disabled} onClick={() => props.onDigit(digit)} />
      ))}
      {props.corner ?? (
        <NumpadKey label="C" disabled={nothing} onClick={props.onClear} className="text-muted-foreground" />
      )}
      <NumpadKey label="0" disabled={props.disabled} onClick={() => props.onDigit('0')} />
      <NumpadKey
        label={<Delete className="size-6" />}
        name={props.deleteLabel}
        disabled={nothing}
        onClick={props.onDelete}
        className="text-muted-foreground"
      />
    </div>
  )
}

/** How many digits of a PIN are typed, without showing them. */
export function PinDots({ typed, length = 4, wrong }: { typed: number; length?: number; wrong?: boolean }) {
  return (
    <div className={mergeClassNames('flex justify-center gap-4', wrong && 'animate-refuse')}>
      {Array.from({ length }, (_, at) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the dots are their places.
          key={at}
          className={mergeClassNames(
            'size-4 rounded-full border-2 border-input transition-colors duration-100',
            at < typed && 'border-primary bg-primary',
            wrong && 'border-destructive bg-destructive',
          )}
        />
      ))}
    </div>
  )
}
