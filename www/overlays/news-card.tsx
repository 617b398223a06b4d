import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { useAuthStore } from '../state/auth'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Layer } from '../ui/layer'

const useSlot = create<{ element: HTMLElement | null }>(() => ({ element: null }))
const setSlot = (element: HTMLElement | null) => useSlot.setState({ element })

/** Where there is room for them, in a wide side bar or a page without one: news lie over nothing there. */
export const NewsSlot = ({ className }: { className: string }) => (
  <div ref={setSlot} className={mergeClassNames('flex shrink-0 flex-col gap-2 empty:hidden', className)} />
)

/** News, one above the other. Without a place of their own they lie at the left, where the sale stays in reach. */
export function NewsCorner({ children }: { children: ReactNode }) {
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  const slot = useSlot((state) => state.element)
  if (slot) return createPortal(children, slot)
  return (
    <Layer
      on="updateCard"
      className={mergeClassNames(
        'pointer-events-none flex flex-col gap-2',
        isAuthenticated ? 'bottom-11 left-[5.25rem] w-56' : 'bottom-5 left-5 w-96 max-w-[calc(100vw-2.5rem)]',
      )}
    >
      {children}
    </Layer>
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

export const NewsCard = ({ icon, title, aside, closeLabel, onClose, alert, children }: NewsCardProps) => (
  <section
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
