import { X } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Layer } from '../ui/layer'
import { Unasked, useUnread } from '../ui/unasked'

const useSlot = create<{ element: HTMLElement | null }>(() => ({ element: null }))
const setSlot = (element: HTMLElement | null) => useSlot.setState({ element })

/** Where there is room for them, in the side bar or below a page: news lie over nothing there. */
export const NewsSlot = ({ className }: { className: string }) => (
  <div ref={setSlot} className={mergeClassNames('shrink-0 has-[>:empty]:hidden', className)} />
)

/** News, one above the other; in the corner where they have no place of their own. */
export function NewsCorner({ children }: { children: ReactNode }) {
  const slot = useSlot((state) => state.element)
  const corner = useRef<HTMLDivElement>(null)
  // It moves as a whole: drawn in another place, each piece of news would begin anew and forget what it says.
  const [column] = useState(() => document.createElement('div'))
  useLayoutEffect(() => {
    column.className = 'flex flex-col gap-2'
    ;(slot ?? corner.current)?.append(column)
  }, [column, slot])
  return (
    <>
      {createPortal(children, column)}
      <Layer
        on="updateCard"
        ref={corner}
        className="pointer-events-none bottom-5 left-5 w-96 max-w-[calc(100vw-2.5rem)]"
      />
    </>
  )
}

interface NewsCardProps {
  icon: ReactNode
  title: string
  /** Beside the title. */
  aside?: ReactNode
  closeLabel?: string
  onClose?: () => void
  /** Needs somebody's attention. */
  alert?: boolean
  children: ReactNode
}

export const NewsCard = (props: NewsCardProps) => (
  <Unasked>
    <Card {...props} />
  </Unasked>
)

const Card = ({ icon, title, aside, closeLabel, onClose, alert, children }: NewsCardProps) => (
  <section
    inert={useUnread()}
    role={alert ? 'alert' : 'status'}
    className={mergeClassNames(
      'panel border animate-rise rounded-xl bg-card-solid p-3.5 text-sm shadow-lg',
      // Without a button of its own a card is no obstacle.
      onClose && 'pointer-events-auto',
      alert && 'border-warning bg-warning-soft!',
    )}
  >
    <header className="flex items-start gap-2.5 font-semibold leading-snug *:shrink-0 [&>svg]:size-5">
      {icon}
      <span className="min-w-0 flex-1 break-words">{title}</span>
      {aside && <span className="tabular-nums text-muted-foreground">{aside}</span>}
      {onClose && (
        <Button
          variant="ghost"
          size="icon"
          aria-label={closeLabel}
          className="-m-3 size-touch"
          onClick={onClose}
        >
          <X className="size-4" />
        </Button>
      )}
    </header>
    <div className="mt-1.5 leading-snug text-muted-foreground">{children}</div>
  </section>
)
