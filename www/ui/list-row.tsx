import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from './class-names'

interface ListRowProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** An icon, a picture or a count at the left. */
  leading?: ReactNode
  title: ReactNode
  detail?: ReactNode
  /** An amount, a badge or an arrow at the right. */
  trailing?: ReactNode
  selected?: boolean
}

const ROW = 'flex min-h-touch w-full items-center gap-3 rounded-lg px-3 py-2 text-left'

/** One line of a list; with `onClick` the whole line is a button. */
export function ListRow({ leading, title, detail, trailing, selected, className, ...rest }: ListRowProps) {
  const content = (
    <>
      {leading}
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm font-medium">{title}</span>
        {detail && <span className="block truncate text-sm text-muted-foreground">{detail}</span>}
      </span>
      {trailing}
    </>
  )
  if (!rest.onClick) return <div className={mergeClassNames(ROW, className)}>{content}</div>
  return (
    <button
      type="button"
      aria-current={selected || undefined}
      {...rest}
      className={mergeClassNames(
        ROW,
        'transition-colors hover:bg-accent disabled:opacity-50',
        selected && 'bg-primary-soft text-primary-ink hover:bg-primary-soft',
        className,
      )}
    >
      {content}
    </button>
  )
}
