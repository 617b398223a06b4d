/*
 * Lays out category buttons either wrapped over several lines or as a single strip that scrolls
 * sideways. The strip measures itself after scrolling, resizing and changes of content, and shows
 * an arrow on each side where something is out of sight. An arrow scrolls the strip, which
 * triggers the next measurement and so updates the arrows.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../ui/class-names'

/**
 * Slack in pixels: fractional scroll positions may stop just short of an end, and an arrow should
 * not linger there.
 */
const MARGIN = 4

interface CategoryScrollBarProps {
  /** One line that scrolls; otherwise as many lines as needed. */
  oneLine?: boolean
  children: ReactNode
  /** Buttons at the right that stay in place. */
  trailing?: ReactNode
  className?: string
}

export function CategoryScrollBar({ oneLine, children, trailing, className }: CategoryScrollBarProps) {
  return (
    <div className={mergeClassNames('flex flex-wrap items-start gap-2', className)}>
      {oneLine ? (
        <Strip>{children}</Strip>
      ) : (
        <div className="flex min-w-0 flex-1 flex-wrap gap-2">{children}</div>
      )}
      {trailing}
    </div>
  )
}

function Strip({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  const strip = useRef<HTMLDivElement>(null)
  const [hidden, setHidden] = useState({ left: false, right: false })

  useEffect(() => {
    const element = strip.current!
    // With 500 px visible of 800, position 0 gives right only, 150 gives both, and 300 gives left
    // only, as 800 is not below 796.
    const look = () => {
      const { scrollLeft, clientWidth, scrollWidth } = element
      const left = scrollLeft > MARGIN
      const right = scrollLeft + clientWidth < scrollWidth - MARGIN
      // Returning the known object spares a render for the many scroll events that change neither
      // side.
      setHidden((known) => (known.left === left && known.right === right ? known : { left, right }))
    }
    look()
    const size = new ResizeObserver(look)
    // The resize observer watches the strip's own box, which keeps its size when buttons are added
    // or renamed; this one catches those changes.
    const content = new MutationObserver(look)
    size.observe(element)
    content.observe(element, { childList: true, subtree: true, characterData: true })
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      size.disconnect()
      content.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [])

  const scroll = (direction: 1 | -1) => {
    const element = strip.current!
    // Moves 70 percent of the visible width, so some buttons stay in view for orientation: 700 px
    // for a width of 1000. A width of 200 would give 140 and is raised to 160.
    element.scrollBy({ left: direction * Math.max(160, 0.7 * element.clientWidth), behavior: 'smooth' })
  }

  return (
    // With large type the buttons beside it go below: without categories nothing can be found. There they may grow.
    <div className="relative min-w-[min(16rem,100%)] flex-[999]">
      <div
        ref={strip}
        data-category-scroller
        className="no-scrollbar flex gap-2 overflow-x-auto scroll-smooth [&>*]:shrink-0"
      >
        {children}
      </div>
      {hidden.left && (
        <Edge side="left" label={t('pos.cat_bar.scroll_left')} onClick={() => scroll(-1)}>
          <ChevronLeft className="size-5" />
        </Edge>
      )}
      {hidden.right && (
        <Edge side="right" label={t('pos.cat_bar.scroll_right')} onClick={() => scroll(1)}>
          <ChevronRight className="size-5" />
        </Edge>
      )}
    </div>
  )
}

interface EdgeProps {
  side: 'left' | 'right'
  label: string
  onClick: () => void
  children: ReactNode
}

/**
 * The fading strip lies over the category buttons, so it lets clicks through; the round button
 * alone takes them again. Its `after` layer makes the touch area larger than the visible circle.
 */
const Edge = ({ side, label, onClick, children }: EdgeProps) => (
  <div
    className={mergeClassNames(
      'pointer-events-none absolute inset-y-0 flex w-12 items-center from-background to-transparent',
      side === 'left' ? 'left-0 bg-linear-to-r' : 'right-0 justify-end bg-linear-to-l',
    )}
  >
    <button
      type="button"
      aria-label={label}
      onClick={onClick}
      className="panel pointer-events-auto flex size-10 shrink-0 items-center justify-center rounded-full border shadow-md after:absolute after:-inset-y-1 after:w-12"
    >
      {children}
    </button>
  </div>
)
