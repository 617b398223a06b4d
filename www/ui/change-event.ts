/** What a form's change handler reads of an ordinary field's event. */
export interface ChangeEvent {
  target: { value: string; name?: string }
  currentTarget: { value: string; name?: string }
}

export type ChangeHandler = (event: ChangeEvent) => void

export function emitChange(handler: ChangeHandler | undefined, value: string, name?: string) {
  const target = { value, name }
  handler?.({ target, currentTarget: target })
}
