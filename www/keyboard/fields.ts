export type TextControl = HTMLInputElement | HTMLTextAreaElement

const TEXT_TYPES = ['', 'text', 'email', 'tel', 'search', 'url', 'password']
const PLAIN_TYPES = ['email', 'password', 'url', 'number', 'tel', 'search']

const typeOf = (element: Element) => (element.getAttribute('type') ?? 'text').toLowerCase()

/** Whether the on-screen keyboard writes into this element. */
export function isKeyboardTarget(element: unknown): element is TextControl {
  if (!(element instanceof HTMLElement)) return false
  const isText =
    element.tagName === 'TEXTAREA' || (element.tagName === 'INPUT' && TEXT_TYPES.includes(typeOf(element)))
  const { readOnly, disabled } = element as TextControl
  return isText && !readOnly && !disabled && element.dataset.noVk === undefined
}

const modeOf = (field: TextControl) =>
  (field.dataset.vkInputmode ?? field.getAttribute('inputmode') ?? '').toLowerCase()

const isPhone = (field: TextControl) => modeOf(field) === 'tel' || typeOf(field) === 'tel'

export const wantsNumericPad = (field: TextControl): boolean =>
  field.dataset.vk === 'numeric' || ['numeric', 'decimal'].includes(modeOf(field)) || isPhone(field)

/** What stands beside the zero of the numeric pad. */
export const signOf = (field: TextControl): string => field.dataset.vkSign ?? (isPhone(field) ? '+' : ',')

/** Keeps the system's own keyboard closed; what the field asked for is remembered. */
export function suppressSystemKeyboard(field: TextControl) {
  const mode = field.getAttribute('inputmode')
  if (mode === 'none') return
  if (mode) field.dataset.vkInputmode = mode
  field.setAttribute('inputmode', 'none')
}

export function suppressSystemKeyboardIn(root: Element): number {
  const fields = [root, ...root.querySelectorAll('input, textarea')].filter(isKeyboardTarget)
  fields.forEach(suppressSystemKeyboard)
  return fields.length
}

export type Capitals = 'none' | 'characters' | 'words' | 'sentences'

const CAPITALS: Record<string, Capitals> = {
  off: 'none',
  none: 'none',
  characters: 'characters',
  words: 'words',
  sentences: 'sentences',
  on: 'sentences',
}

export function autoCapitalizeMode(field: TextControl): Capitals {
  const asked = CAPITALS[field.getAttribute('autocapitalize')?.toLowerCase() ?? '']
  if (asked) return asked
  return field.tagName === 'INPUT' && PLAIN_TYPES.includes(typeOf(field)) ? 'none' : 'sentences'
}

/** A full stop or the like, closing quotes and brackets, and a blank. */
const SENTENCE_END = /[.!?…][)"'»”’\s\u00a0]*\s$/

/** Whether the next letter is a capital, from the text before the caret. */
export function shouldCapitalize(before: string, mode: Capitals): boolean {
  if (mode === 'none') return false
  if (mode === 'characters' || !before || before.endsWith('\n')) return true
  return (mode === 'words' && /\s$/.test(before)) || SENTENCE_END.test(before)
}
