/*
 * Shows a floating panel next to an anchor element while it is open. The panel is mounted only
 * then, so its listeners and its measured place begin anew with each opening. One effect keeps the
 * place in step with the window and with scrolling, another listens for presses outside, and a
 * child that draws nothing handles Escape.
 */
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { mergeClassNames } from './class-names'
import { Layer } from './layer'
import { levelOf } from './layers'
import { placePopover } from './popover-place'
import { useKeys } from './use-keys'

interface PopoverProps {
  anchorRef: RefObject<HTMLElement | null>
  open: boolean
  onClose: () => void
  label: string
  minWidth?: number
  className?: string
  children: ReactNode
}

/** A panel beside a control. A press anywhere else and Escape close it. */
export const Popover = ({ open, ...rest }: PopoverProps) => (open ? <OpenPopover {...rest} /> : null)

function OpenPopover(props: Omit<PopoverProps, 'open'>) {
  const { anchorRef, onClose, label, minWidth, className, children } = props
  const panel = useRef<HTMLDivElement>(null)
  // Undefined until the first measurement; till then the panel stands at -9999, out of sight,
  // where its size can already be read.
  const [place, setPlace] = useState<ReturnType<typeof placePopover>>()
  // Lets the listener below call the newest `onClose` without being added again on every render.
  const close = useEffectEvent(onClose)

  useEffect(() => {
    const measure = () => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      if (!anchor) return
      const view = { width: window.innerWidth, height: window.innerHeight }
      // `scrollHeight` counts the content that `maxHeight` cuts off, so an earlier, tighter place
      // doesn't make the list seem short.
      const { offsetWidth: width = 0, scrollHeight = 0 } = panel.current ?? {}
      setPlace(placePopover(anchor, view, { width, height: scrollHeight || 320 }, minWidth))
    }
    measure()
    // Measures once more in the next frame, when the panel has been laid out with its first place.
    const frame = requestAnimationFrame(measure)
    window.addEventListener('resize', measure)
    // Scroll events of inner containers don't bubble; only capturing hears them on the window.
    window.addEventListener('scroll', measure, true)
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener('resize', measure)
      window.removeEventListener('scroll', measure, true)
    }
  }, [anchorRef, minWidth])

  useEffect(() => {
    // In a dialog at level 2100 the panel lies at 2110: a press on something at 2120 is left
    // alone, one on the dialog closes the panel.
    const own = levelOf(panel.current)
    const pressed = ({ target }: PointerEvent) => {
      // What opened from inside lies higher and still belongs to it; so does the on-screen keyboard.
      if (!(target instanceof Element) || panel.current?.contains(target) || levelOf(target) > own) return
      // A press on the anchor is left to the anchor; if it toggles, closing here would let its
      // click open the panel again.
      if (!anchorRef.current?.contains(target)) close()
    }
    document.addEventListener('pointerdown', pressed, true)
    return () => document.removeEventListener('pointerdown', pressed, true)
  }, [anchorRef])

  return (
    <Layer
      on="page"
      style={{
        left: place?.left ?? -9999,
        top: place?.top ?? -9999,
        minWidth: place?.width,
        maxWidth: place?.maxWidth,
        transform: place?.above ? 'translateY(-100%)' : undefined,
      }}
    >
      <EscapeCloses
        onClose={() => {
          onClose()
          // Only Escape gives the focus back; after a press outside it may go to what was pressed.
          anchorRef.current?.focus()
        }}
      />
      <div
        ref={panel}
        role="dialog"
        aria-label={label}
        style={{ maxHeight: place?.maxHeight }}
        className={mergeClassNames(
          'panel border animate-fade overflow-y-auto overscroll-contain rounded-xl bg-card-solid p-1 shadow-lg',
          className,
        )}
      >
        {children}
      </div>
    </Layer>
  )
}

function EscapeCloses({ onClose }: { onClose: () => void }) {
  useKeys(
    (event) => {
      if (event.key !== 'Escape') return
      onClose()
      return true
    },
    // Enter chooses in the list; it must not also confirm the dialog below.
    { covers: true },
  )
  return null
}
