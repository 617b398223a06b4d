/*
 * Draws a row of buttons that acts as a radio group. It keeps no state: the marked button follows
 * `value`, and a press only reports through `onChange`, so the mark moves once the parent passes
 * the new value down.
 */
import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'

interface SegmentedProps<Value extends string> {
  label: string
  value: Value
  /**
   * Values serve as keys and must be unique; two equal ones would also both be marked.
   */
  options: readonly { value: Value; label: ReactNode; disabled?: boolean }[]
  onChange: (value: Value) => void
  className?: string
}

/** One choice out of a few that are all in sight. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  // `Value` is inferred from the props, so `onChange` receives the caller's own union of strings.
  // Pressing the marked button reports its value again.
  return (
    <div
      role="radiogroup"
      aria-label={props.label}
      className={mergeClassNames('flex flex-wrap gap-1 rounded-lg bg-secondary p-1', props.className)}
    >
      {props.options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a native radio button is too small for a finger.
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === props.value}
          disabled={option.disabled}
          onClick={() => props.onChange(option.value)}
          className={mergeClassNames(
            'flex min-h-touch min-w-fit flex-1 items-center justify-center gap-2 rounded-md px-3 text-center text-sm',
            'font-medium leading-tight text-muted-foreground transition-colors disabled:opacity-40',
            option.value === props.value &&
              'bg-card-solid text-foreground shadow-sm dark:bg-muted-foreground/30',
          )}
        >
          {option.label}
        </button>
      ))}
    </div>
  )
}
