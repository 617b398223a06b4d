import type { TextControl } from './fields'

/** The caret or selection; some kinds of field don't tell, and are written at their end. */
function selectionOf(field: TextControl) {
  const end = field.selectionEnd ?? field.value.length
  return { start: field.selectionStart ?? end, end }
}

export const textBeforeCaret = (field: TextControl) => field.value.slice(0, selectionOf(field).start)

export function insertText(field: TextControl, text: string) {
  const { start, end } = selectionOf(field)
  replace(field, start, end, text)
}

/** Takes away the selection, or what a person sees as the last character: a whole emoji, a whole flag. */
export function deleteBackward(field: TextControl) {
  const { start, end } = selectionOf(field)
  if (start !== end) return replace(field, start, end, '')
  if (start === 0) return
  replace(field, start - lastCharacterLength(field.value.slice(0, start)), start, '')
}

export const replaceText = (field: TextControl, text: string) => replace(field, 0, field.value.length, text)

const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter() : null

export function lastCharacterLength(text: string): number {
  if (!segmenter) return 1
  const [last] = [...segmenter.segment(text)].slice(-1)
  return last?.segment.length ?? 1
}

/** The field's owner learns of the change as if somebody had typed. */
function replace(field: TextControl, start: number, end: number, text: string) {
  const prototype = field.tagName === 'TEXTAREA' ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype
  const value = field.value.slice(0, start) + text + field.value.slice(end)
  Object.getOwnPropertyDescriptor(prototype, 'value')!.set!.call(field, value)
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  try {
    field.setSelectionRange(start + text.length, start + text.length)
  } catch {
    // An e-mail field has no caret that could be placed.
  }
}

/** A new line in a text; in a single-line field what the Enter key does. Answers whether the field is done. */
export function pressEnter(field: TextControl): boolean {
  if (field.tagName === 'TEXTAREA') {
    insertText(field, '\n')
    return false
  }
  const enter = { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true }
  // Whoever used the key up has answered it; the form would do it a second time.
  if (field.dispatchEvent(new KeyboardEvent('keydown', enter))) field.form?.requestSubmit()
  return true
}
