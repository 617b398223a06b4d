/*
 * Two ways to enter a number, both without state of their own: they show the value they get and
 * report the wanted one through onChange. The number changes on screen only when the parent passes
 * it back. Stepper moves by one within its limits, while QuickPicks reports one of its given
 * numbers and knows no limits.
 */
import { Minus, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './button'

interface StepperProps {
  value: number
  min?: number
  max?: number
  /** Below the number, such as its unit. */
  unit?: ReactNode
  /**
   * The buttons show nothing but an icon, so these labels are their only names for a screen
   * reader.
   */
  lessLabel: string
  moreLabel: string
  disabled?: boolean
  onChange: (value: number) => void
}

/** A whole number between a minus and a plus that a thumb hits. */
export function Stepper(props: StepperProps) {
  // The range is kept by disabling the buttons, not by correcting the value. With the default min,
  // minus is off at 1; with max 5, plus reports 5 from 4 and is off once 5 comes back.
  const {
    value,
    min = 1,
    max = Number.POSITIVE_INFINITY,
    unit,
    lessLabel,
    moreLabel,
    disabled,
    onChange,
  } = props
  return (
    <div className="flex items-center justify-between gap-3">
      <Button
        variant="secondary"
        className="size-14 rounded-xl px-0"
        aria-label={lessLabel}
        disabled={disabled || value <= min}
        onClick={() => onChange(value - 1)}
      >
        <Minus className="size-6" />
      </Button>
      <p className="min-w-0 text-center" aria-live="polite">
        <span className="block text-4xl font-semibold leading-none tabular-nums">{value}</span>
        {unit && <span className="mt-1 block text-sm text-muted-foreground">{unit}</span>}
      </p>
      <Button
        variant="secondary"
        className="size-14 rounded-xl px-0"
        aria-label={moreLabel}
        disabled={disabled || value >= max}
        onClick={() => onChange(value + 1)}
      >
        <Plus className="size-6" />
      </Button>
    </div>
  )
}

interface QuickPicksProps {
  label: string
  /**
   * Must not repeat a number, since each one is the React key of its button.
   */
  values: readonly number[]
  value: number
  disabled?: boolean
  onChange: (value: number) => void
}

/** The usual numbers, one tap each. */
export const QuickPicks = ({ label, values, value, disabled, onChange }: QuickPicksProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a grid everywhere.
  <div role="group" aria-label={label} className="grid grid-cols-4 gap-2">
    {values.map((number) => (
      <Button
        key={number}
        variant={number === value ? 'default' : 'outline'}
        aria-pressed={number === value}
        disabled={disabled}
        className="h-12 text-lg tabular-nums"
        onClick={() => onChange(number)}
      >
        {number}
      </Button>
    ))}
  </div>
)
