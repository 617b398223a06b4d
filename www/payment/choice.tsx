import type { ComponentProps } from 'react'
import { mergeClassNames } from '../ui/class-names'

/** One of a few answers that are all in sight, large enough to be hit without a second look. */
export const Choice = ({ chosen, className, ...rest }: ComponentProps<'button'> & { chosen: boolean }) => (
  <button
    type="button"
    aria-pressed={chosen}
    {...rest}
    className={mergeClassNames(
      'flex min-w-0 flex-col items-center justify-center gap-2 rounded-xl border-2 px-1 text-center leading-tight font-semibold transition-colors',
      chosen ? 'border-primary bg-primary-soft text-primary-ink' : 'border-input hover:bg-accent',
      className,
    )}
  />
)
