/*
 * Draws one bill line with a minus and a plus button around the chosen quantity. It keeps no
 * state: a tap works out the next quantity, holds it between 0 and what is left, and gives it to
 * onChange, so the row changes only when its parent passes a new value.
 */
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { Minus, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { quantityText } from '../../format/quantity'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'

interface PickQuantityProps {
  name: string
  detail: ReactNode
  value: number
  /** What of the line can still be had; less than one for weighed goods. */
  left: number
  /**
   * Stops both buttons, but not the children, which have to be disabled by whoever passes them.
   */
  disabled?: boolean
  /**
   * Gets the new quantity, not the step. With 2.5 left, plus goes from 2 to 2.5, and minus from
   * there to 1.5; with 0.35 left, one tap takes it all.
   */
  onChange: (value: number) => void
  /** Further buttons. */
  children?: ReactNode
}

/** A line of a bill of which some units are chosen. */
export function PickQuantity({ name, detail, value, left, disabled, onChange, children }: PickQuantityProps) {
  return (
    <li className={mergeClassNames('flex items-center gap-2 py-2', value > 0 && 'bg-primary-soft')}>
      <div className="min-w-0 flex-1 px-2">
        <p className="break-words font-medium">{name}</p>
        <p className="text-sm text-muted-foreground tabular-nums">{detail}</p>
      </div>
      <Button
        variant="secondary"
        size="icon"
        className="size-12"
        aria-label={`− ${name}`}
        disabled={disabled || value <= 0}
        onClick={() => onChange(toThousandths(Math.max(0, value - 1)))}
      >
        <Minus className="size-5" />
      </Button>
      <span className="min-w-14 text-center text-lg font-semibold tabular-nums">{quantityText(value)}</span>
      <Button
        variant="secondary"
        size="icon"
        className="size-12"
        aria-label={`+ ${name}`}
        disabled={disabled || value >= left}
        onClick={() => onChange(Math.min(left, value + 1))}
      >
        <Plus className="size-5" />
      </Button>
      {children}
    </li>
  )
}
