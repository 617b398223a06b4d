/*
 * Shows the on-screen keyboard at the foot of the window and ties it to the field being typed in.
 * The keyboard object holds the state in its own store; this component renders the page which that
 * state names and lets the lift keep the field visible beside the panel. The panel is drawn into
 * document.body, outside the layout of whatever mounted it.
 */
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { mergeClassNames } from '../ui/class-names'
import { createLift } from './keep-visible'
import { createKeyboard } from './keyboard'
import { Chooser, Emoji, Letters, Numbers, Symbols } from './pages'

interface VirtualKeyboardProps {
  /** For every field, however it got the focus, and never the system's own keyboard. */
  kiosk?: boolean
  emoji?: boolean
}

export default function VirtualKeyboard({ kiosk = false, emoji = true }: VirtualKeyboardProps) {
  const { t } = useTranslation()
  // Passed as an initializer, so one keyboard and its store last as long as the component does.
  const [keyboard] = useState(createKeyboard)
  const state = useStore(keyboard.store)
  const [lift] = useState(createLift)
  const panel = useRef<HTMLDivElement>(null)
  const { shown, page, choosing, level, served } = state

  // What attach returns is the cleanup: it runs before attaching again when kiosk changes, and on
  // unmounting.
  useEffect(() => keyboard.attach({ kiosk }), [keyboard, kiosk])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has another height.
  useEffect(() => {
    if (!shown) return
    // The field is asked for inside the frame, so it is the current one by then; a change before
    // that cancels the frame.
    const frame = requestAnimationFrame(() => {
      const field = keyboard.field()
      if (field && panel.current) lift.keepVisible(field, panel.current)
    })
    return () => cancelAnimationFrame(frame)
  }, [shown, page, choosing, served])
  // putBack is the cleanup here, so it runs on hiding or unmounting but not on a change of page.
  useEffect(() => (shown ? lift.putBack : undefined), [shown, lift])

  if (!shown) return null
  return createPortal(
    <div
      ref={panel}
      role="toolbar"
      aria-label={t('components.keyboard.keyboard')}
      data-layer={level}
      style={{ zIndex: level }}
      // The field keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      className="fixed inset-x-0 bottom-0 animate-slide-up border-t bg-muted/90 p-2 shadow-lg backdrop-blur-lg"
    >
      <div
        className={mergeClassNames(
          'mx-auto flex max-w-3xl flex-col gap-1.5',
          page === 'numeric' && 'max-w-md',
        )}
      >
        {choosing && <Chooser {...state} emoji={emoji} />}
        {page === 'letters' && <Letters {...state} emoji={emoji} />}
        {page === 'symbols' && <Symbols {...state} emoji={emoji} />}
        {page === 'numeric' && <Numbers {...state} />}
        {page === 'emoji' && <Emoji {...state} />}
      </div>
    </div>,
    document.body,
  )
}
