/*
 * Draws a round badge with the upper-cased first letter of a name; without a colour the classes
 * decide how it looks.
 */
import { contrastTextColor } from '../format/colour'
import { mergeClassNames } from './class-names'

/** A person's first letter on their colour. */
export function Initial(props: { name: string; color?: string | null; className?: string }) {
  // Spreading the name splits by code point, so a surrogate pair stays whole; an empty name leaves
  // the circle empty.
  const { name, color, className } = props
  return (
    <span
      aria-hidden
      style={color ? { background: color, color: contrastTextColor(color) } : undefined}
      className={mergeClassNames(
        'flex size-11 shrink-0 items-center justify-center rounded-full bg-primary text-lg font-bold text-primary-foreground',
        className,
      )}
    >
      {[...name][0]?.toUpperCase()}
    </span>
  )
}
