/*
 * Keeps at most one dialog in a store and gives its caller a promise for the answer. Asking first
 * settles an open dialog as cancelled, then stores the new one together with its promise's
 * resolver. Typed text goes into that dialog through setValue; submit or cancel takes the dialog
 * out and resolves the promise. The ui functions at the end read the store's current state, so
 * they also work outside React components.
 */
import { create } from 'zustand'

type Kind = 'info' | 'success' | 'error' | 'confirm' | 'prompt'

export interface AppDialog {
  /** Tells two questions in a row apart. */
  id: number
  kind: Kind
  message: string
  title?: string
  /** What is typed in the answer field. */
  value: string
  input: boolean
  numeric?: boolean
  placeholder?: string
  resolve: (answer: unknown) => void
}

interface PromptOptions {
  message: string
  title?: string
  initial?: string
  numeric?: boolean
  placeholder?: string
}

interface Dialogs {
  dialog: AppDialog | null
  info(message: string, title?: string): Promise<void>
  success(message: string, title?: string): Promise<void>
  error(message: string, title?: string): Promise<void>
  confirm(message: string, title?: string): Promise<boolean>
  prompt(options: PromptOptions): Promise<string | null>
  setValue(value: string): void
  submit(): void
  cancel(): void
}

/**
 * Kinds without an entry answer undefined when cancelled, the same as when submitted.
 */
const REFUSED: Partial<Record<Kind, unknown>> = { confirm: false, prompt: null }

/** One question or message over the whole till, which its caller waits for. */
export const useDialogStore = create<Dialogs>((set, get) => {
  let asked = 0
  const ask = <Answer>(dialog: Partial<AppDialog> & Pick<AppDialog, 'kind' | 'message'>) => {
    // The newest question is the one on screen; whoever asked before must not wait for ever.
    get().cancel()
    return new Promise<Answer>((resolve) =>
      set({
        dialog: { value: '', input: false, ...dialog, id: ++asked, resolve: resolve as AppDialog['resolve'] },
      }),
    )
  }
  const settle = (answer: (dialog: AppDialog) => unknown) => {
    const { dialog } = get()
    if (!dialog) return
    // Cleared before the answer is given, so a second submit or cancel finds nothing and a promise
    // is not answered twice.
    set({ dialog: null })
    dialog.resolve(answer(dialog))
  }
  return {
    dialog: null,
    info: (message, title) => ask({ kind: 'info', message, title }),
    success: (message, title) => ask({ kind: 'success', message, title }),
    error: (message, title) => ask({ kind: 'error', message, title }),
    confirm: (message, title) => ask({ kind: 'confirm', message, title }),
    // Without an initial text the field starts as ''. Submitting it untouched answers '', while
    // cancelling answers null, so callers must not treat the two alike by accident.
    prompt: ({ initial = '', ...options }) =>
      ask({ kind: 'prompt', input: true, value: initial, ...options }),
    // With no dialog open this stays null, so late typing cannot bring one back.
    setValue: (value) => set(({ dialog }) => ({ dialog: dialog && { ...dialog, value } })),
    submit: () =>
      settle(({ kind, value }) => (kind === 'confirm' ? true : kind === 'prompt' ? value : undefined)),
    cancel: () => settle(({ kind }) => REFUSED[kind]),
  }
})

export const uiAlert = (message: string, title?: string) => useDialogStore.getState().info(message, title)
export const uiError = (message: string, title?: string) => useDialogStore.getState().error(message, title)
export const uiConfirm = (message: string, title?: string) =>
  useDialogStore.getState().confirm(message, title)
export const uiPrompt = (options: PromptOptions) => useDialogStore.getState().prompt(options)
