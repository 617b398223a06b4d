import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { mergeClassNames } from './class-names'

const TONES: Record<string, { Icon: LucideIcon; colours: string }> = {
  info: { Icon: Info, colours: 'bg-info-soft text-info-ink' },
  success: { Icon: CircleCheck, colours: 'bg-success-soft text-success-ink' },
  warning: { Icon: TriangleAlert, colours: 'bg-warning-soft text-warning-ink' },
  error: { Icon: CircleAlert, colours: 'bg-destructive-soft text-destructive-ink' },
}

interface NoticeProps {
  tone: 'info' | 'success' | 'warning' | 'error'
  title?: ReactNode
  icon?: LucideIcon
  className?: string
  children?: ReactNode
}

/** Something to know, on the ground of its meaning. */
export function Notice({ tone, title, icon, className, children }: NoticeProps) {
  const { Icon, colours } = TONES[tone]!
  const Shown = icon ?? Icon
  return (
    <div className={mergeClassNames('flex gap-3 rounded-lg px-4 py-3 text-sm', colours, className)}>
      <Shown className="mt-px size-5 shrink-0" aria-hidden />
      <div className="min-w-0 flex-1">
        {title && <p className="font-semibold">{title}</p>}
        {children}
      </div>
    </div>
  )
}

/** How something that was asked for went. */
export interface Outcome {
  ok: boolean
  /** Not yet, and for a good reason. */
  waits?: boolean
  text: string
  detail?: string
}

/** Tells a screen reader too, as soon as it is known. */
export const OutcomeLine = ({ outcome }: { outcome: Outcome | null }) => (
  <div role="status" className="empty:hidden">
    {outcome && (
      <Notice tone={outcome.ok ? 'success' : outcome.waits ? 'info' : 'error'}>
        <p>{outcome.text}</p>
        {outcome.detail && <p className="mt-1 break-words text-xs opacity-80">{outcome.detail}</p>}
      </Notice>
    )}
  </div>
)
