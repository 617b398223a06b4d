import { X } from 'lucide-react'
import { type ReactNode, useEffect, useId, useRef } from 'react'
import type { KeyHandler } from '../shell/keys'
import { Button } from './button'
import { mergeClassNames } from './class-names'
import { Layer } from './layer'
import type { LayerName } from './layers'
import { LONGEST_TAP_MS } from './taps'
import { useUnread } from './unasked'
import { useKeys } from './use-keys'

const WIDTHS = {
  sm: 'max-w-md',
  md: 'max-w-xl',
  lg: 'max-w-3xl',
  xl: 'max-w-5xl',
  /** Without any page around it. */
  full: 'h-full max-w-none rounded-none border-0',
}

export interface DialogProps {
  on?: LayerName
  title: ReactNode
  /** Stands before the title. */
  icon?: ReactNode
  /** A short tap outside, Escape and the close button. Without it only the dialog's own buttons end it. */
  onClose?: () => void
  /** With it the heading has a close button of this name. */
  closeLabel?: string
  /** Keys while nothing lies over the dialog; they come before Escape. */
  onKey?: KeyHandler
  /** Buttons, in a row that stays in sight. */
  footer?: ReactNode
  width?: keyof typeof WIDTHS
  role?: 'dialog' | 'alertdialog'
  className?: string
  children: ReactNode
}

/** A question or a form over the page. What is below can neither be touched nor hears keys. */
export function Dialog({ on = 'sheet', onClose, ...rest }: DialogProps) {
  /** When the empty room around the panel was pressed. */
  const pressed = useRef(Number.NEGATIVE_INFINITY)
  return (
    <Layer
      on={on}
      className={mergeClassNames(
        'inset-x-0 top-(--banner) bottom-0 flex animate-fade items-center justify-center bg-shade/45',
        rest.width !== 'full' && 'p-4',
      )}
      onPointerDown={({ target, currentTarget, timeStamp }) => {
        pressed.current = target === currentTarget ? timeStamp : Number.NEGATIVE_INFINITY
      }}
      // A hand that rests there would throw away what was typed.
      onClick={({ target, currentTarget, timeStamp }) => {
        if (target === currentTarget && timeStamp - pressed.current < LONGEST_TAP_MS) onClose?.()
      }}
    >
      <Panel onClose={onClose} {...rest} />
    </Layer>
  )
}

function Panel(props: DialogProps) {
  const { title, icon, onClose, closeLabel, onKey, footer, width = 'sm', role = 'dialog' } = props
  const panel = useRef<HTMLDivElement>(null)
  const titleId = useId()
  const unread = useUnread()
  useFocusInside(panel, unread)
  useKeys(
    (event) => {
      if (onKey?.(event)) return true
      if (event.key === 'Tab') return keepFocusInside(panel.current!, event.shiftKey)
      if (event.key !== 'Escape' || !onClose) return
      onClose()
      return true
    },
    { covers: true },
  )

  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take it.
    <div
      ref={panel}
      role={role}
      aria-modal
      aria-labelledby={titleId}
      tabIndex={-1}
      inert={unread}
      className={mergeClassNames(
        'panel border flex max-h-full w-full animate-rise flex-col overflow-hidden rounded-2xl bg-card-solid shadow-lg',
        WIDTHS[width],
        props.className,
      )}
    >
      <header className="flex min-h-14 shrink-0 items-center gap-3 px-5 pt-3 pb-1">
        {icon}
        <h2 id={titleId} className="min-w-0 flex-1 text-balance py-1 text-lg font-semibold leading-snug">
          {title}
        </h2>
        {closeLabel && (
          <Button
            variant="ghost"
            size="icon"
            className="-mr-2 size-12"
            aria-label={closeLabel}
            onClick={onClose}
          >
            <X className="size-5" />
          </Button>
        )}
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-5 pt-1 pb-5 low:pb-3">
        {props.children}
      </div>
      {footer && (
        <footer className="flex shrink-0 gap-3 border-t px-5 py-4 *:flex-1 low:py-2.5">{footer}</footer>
      )}
    </div>
  )
}

const FOCUSABLE =
  'button:not(:disabled), [href], input:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"])'

/** Keys of a reader or a keyboard start in the dialog, and come back to the button that opened it. */
function useFocusInside(panel: React.RefObject<HTMLDivElement | null>, unread: boolean) {
  useEffect(() => {
    if (unread) return
    const before = document.activeElement
    if (!panel.current?.contains(before)) panel.current?.focus({ preventScroll: true })
    return () => {
      // A text field would call the on-screen keyboard back.
      if (before instanceof HTMLButtonElement && before.isConnected) before.focus({ preventScroll: true })
    }
  }, [panel, unread])
}

function keepFocusInside(panel: HTMLElement, backwards: boolean) {
  const all = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)]
  const edge = backwards ? all[0] : all.at(-1)
  const focused = document.activeElement
  if (focused !== edge && focused !== panel && panel.contains(focused)) return false
  const next = backwards ? all.at(-1) : all[0]
  next?.focus()
  return true
}
