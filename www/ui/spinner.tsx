/*
 * A spinning ring with one coloured edge, hidden from screen readers; className can override its
 * size.
 */
import { mergeClassNames } from './class-names'

export const Spinner = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    className={mergeClassNames(
      'inline-block size-6 animate-spin rounded-full border-[3px] border-secondary border-t-primary',
      className,
    )}
  />
)
