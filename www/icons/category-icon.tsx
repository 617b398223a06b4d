/*
 * Draws a category's stored icon value as resolveCategoryIcon reads it: nothing, a piece of text,
 * or an SVG built from markup.
 */
import { mergeClassNames } from '../ui/class-names'
import { resolveCategoryIcon, toIconValue } from './resolve-icon'

interface CategoryIconProps {
  icon: string | null | undefined
  className?: string
  title?: string
}

export function CategoryIcon({ icon, className, title }: CategoryIconProps) {
  const resolved = resolveCategoryIcon(icon)
  if (!resolved) return null
  if (resolved.kind === 'text')
    return (
      <span className={mergeClassNames('inline-block leading-none', className)} title={title}>
        {resolved.text}
      </span>
    )
  // Strokes use currentColor, so the icon takes the text colour around it. With a title it is
  // announced as an image; without one it is hidden from screen readers as decoration.
  return (
    <svg
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.75}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={mergeClassNames('size-5 shrink-0', className)}
      role={title ? 'img' : undefined}
      aria-label={title}
      aria-hidden={title ? undefined : true}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: our own drawings, looked up by their key.
      dangerouslySetInnerHTML={{ __html: resolved.markup }}
    />
  )
}

/**
 * Converts the bare key to a stored value first, so it takes the same path as a saved icon.
 */
export const BuiltInIcon = ({ name, className }: { name: string; className?: string }) => (
  <CategoryIcon icon={toIconValue(name)} className={className} />
)
