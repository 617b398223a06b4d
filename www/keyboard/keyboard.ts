import { createStore } from 'zustand'
import { shopCountry, uiLocale } from '../format/locale'
import { isAndroid } from '../shell/android'
import { KEYBOARD, levelOf } from '../ui/layers'
import { deleteBackward, insertText, pressEnter, textBeforeCaret } from './editing'
import {
  autoCapitalizeMode,
  isKeyboardTarget,
  shouldCapitalize,
  signOf,
  suppressSystemKeyboard,
  suppressSystemKeyboardIn,
  type TextControl,
  wantsNumericPad,
} from './fields'
import {
  type LayoutName,
  loadKeyboardLayout,
  loadRecentEmoji,
  RECENT_EMOJI,
  remember,
  VK_EMOJI_RECENT_KEY,
  VK_LAYOUT_KEY,
} from './layouts'

type KeyboardPage = 'letters' | 'numeric' | 'symbols' | 'emoji'

/** Long enough for the focus to reach the next field. */
const LEAVE_MS = 120

export interface Keyboard {
  shown: boolean
  /** Directly over the layer of the field that it writes into. */
  level: number
  /** How many fields it has served: each one has to be seen above it. */
  served: number
  shift: boolean
  layout: LayoutName
  page: KeyboardPage
  /** On the numeric pad beside the zero: a field may need another one than the comma. */
  sign: string
  choosing: boolean
  /** The emoji page that was looked at last. */
  emojiTab: string
  recent: string[]
  type(text: string): void
  typeEmoji(glyph: string): void
  backspace(): void
  enter(): void
  toggleShift(): void
  toggleChooser(): void
  show(page: KeyboardPage): void
  chooseLayout(layout: LayoutName): void
  chooseEmojiTab(emojiTab: string): void
  close(): void
}

const HIDDEN = { shown: false, shift: false, page: 'letters', choosing: false } as const

/** The keyboard without its keys: which field it writes into, and when it is there. */
export function createKeyboard() {
  let field: TextControl | null = null
  /** By hand, also where the browser remembers nothing. */
  let chosen: LayoutName | null = null

  const store = createStore<Keyboard>((set, get) => {
    const edit = (step: (field: TextControl) => void) => {
      if (!field) return
      step(field)
      updateShift()
    }
    return {
      ...HIDDEN,
      level: 0,
      served: 0,
      sign: ',',
      layout: chosen ?? loadKeyboardLayout(uiLocale(), shopCountry()),
      emojiTab: 'smileys',
      recent: loadRecentEmoji(),
      type: (text) => edit((target) => insertText(target, text)),
      typeEmoji(glyph) {
        edit((target) => insertText(target, glyph))
        const recent = [glyph, ...get().recent.filter((other) => other !== glyph)].slice(0, RECENT_EMOJI)
        set({ recent })
        remember(VK_EMOJI_RECENT_KEY, JSON.stringify(recent))
      },
      backspace: () => edit(deleteBackward),
      enter() {
        if (!field) return
        if (pressEnter(field)) get().close()
        else updateShift()
      },
      toggleShift: () => set({ shift: !get().shift }),
      toggleChooser: () => set({ choosing: !get().choosing }),
      show: (page) => set({ page, choosing: false }),
      chooseLayout(layout) {
        chosen = layout
        set({ layout, page: 'letters', choosing: false })
        remember(VK_LAYOUT_KEY, layout)
      },
      chooseEmojiTab: (emojiTab) => set({ emojiTab }),
      close() {
        const left = field
        field = null
        set(HIDDEN)
        left?.blur()
      },
    }
  })

  function updateShift() {
    if (field) store.setState({ shift: shouldCapitalize(textBeforeCaret(field), autoCapitalizeMode(field)) })
  }

  /** Serves the fields of the page until the answered function is called. */
  function attach({ kiosk = false } = {}) {
    const suppresses = kiosk || isAndroid()
    let pointer = ''
    let leaving: ReturnType<typeof setTimeout> | undefined

    const pressed = ({ pointerType, target }: PointerEvent) => {
      pointer = pointerType
      if (suppresses && isKeyboardTarget(target)) suppressSystemKeyboard(target)
    }
    const focused = ({ target }: Pick<Event, 'target'>) => {
      if (!isKeyboardTarget(target)) return
      if (suppresses) suppressSystemKeyboard(target)
      // Once it is there it follows the focus, however that moved: nobody types into a field they left.
      const wanted = kiosk || store.getState().shown || pointer === 'touch' || pointer === 'pen'
      if (!wanted) return
      field = target
      const page = wantsNumericPad(target) ? 'numeric' : 'letters'
      const layout = chosen ?? loadKeyboardLayout(uiLocale(), shopCountry())
      const level = levelOf(target) + KEYBOARD
      store.setState(({ served }) => ({
        shown: true,
        choosing: false,
        page,
        sign: signOf(target),
        layout,
        level,
        served: served + 1,
      }))
      requestAnimationFrame(updateShift)
    }
    // A field that had the focus before the first touch gets no new one.
    const tapped = (event: MouseEvent) => {
      if (event.target === document.activeElement && !store.getState().shown) focused(event)
    }
    const left = () => {
      clearTimeout(leaving)
      leaving = setTimeout(() => {
        if (isKeyboardTarget(document.activeElement)) return
        field = null
        store.setState(HIDDEN)
      }, LEAVE_MS)
    }
    // A tap elsewhere in the text may be the start of a sentence.
    const caretMoved = () => {
      if (field === document.activeElement) updateShift()
    }
    const observer = kiosk ? watchNewFields() : null

    document.addEventListener('pointerdown', pressed, true)
    document.addEventListener('focusin', focused)
    document.addEventListener('click', tapped)
    document.addEventListener('focusout', left)
    document.addEventListener('selectionchange', caretMoved)
    return () => {
      clearTimeout(leaving)
      observer?.disconnect()
      document.removeEventListener('pointerdown', pressed, true)
      document.removeEventListener('focusin', focused)
      document.removeEventListener('click', tapped)
      document.removeEventListener('focusout', left)
      document.removeEventListener('selectionchange', caretMoved)
    }
  }

  return { store, attach, field: () => field }
}

/** In a kiosk no field of the page may ever open the system's keyboard. */
function watchNewFields() {
  suppressSystemKeyboardIn(document.body)
  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      if (type === 'attributes' && isKeyboardTarget(target)) suppressSystemKeyboard(target)
      for (const node of addedNodes) if (node instanceof Element) suppressSystemKeyboardIn(node)
    }
  })
  observer.observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ['inputmode', 'type', 'readonly', 'disabled'],
  })
  return observer
}
