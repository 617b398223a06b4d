/*
 * Shows a passing message from anywhere in the program. showToast writes to a store outside React
 * and starts the timer that empties it; ToastHost listens to that store and has to be mounted for
 * anything to appear.
 */
import { CircleAlert, CircleCheck, Info } from 'lucide-react'
import { create } from 'zustand'
import { mergeClassNames } from './class-names'
import { Layer } from './layer'

interface Toast {
  kind: 'ok' | 'err' | 'info'
  text: string
}

const SHOWN_MS = { ok: 2200, info: 3000, err: 4500 }

/**
 * Shared by all calls, as there is one toast at most.
 */
let timer: ReturnType<typeof setTimeout> | undefined

export const useToast = create<{ toast: Toast | null }>(() => ({ toast: null }))

/** One short message at a time; a newer one takes its place. */
export function showToast(kind: Toast['kind'], text: string, ms = SHOWN_MS[kind]) {
  // The timer of the earlier toast would take down the new one: an error shown 2000 ms after an ok
  // would vanish after 200 ms.
  clearTimeout(timer)
  useToast.setState({ toast: { kind, text } })
  timer = setTimeout(() => useToast.setState({ toast: null }), ms)
}

const LOOK = {
  ok: { icon: CircleCheck, tint: 'text-success-ink' },
  err: { icon: CircleAlert, tint: 'text-destructive-ink' },
  info: { icon: Info, tint: 'text-info-ink' },
}

export function ToastHost() {
  const toast = useToast((state) => state.toast)
  if (!toast) return null
  // The text is the key below, so a new text is a new element and slides in again, while the same
  // text stays put.
  const { icon: Icon, tint } = LOOK[toast.kind]
  return (
    <Layer
      on="toast"
      data-toast
      className="pointer-events-none inset-x-0 top-[calc(1rem+var(--banner))] flex justify-center px-4"
    >
      <div
        key={toast.text}
        role={toast.kind === 'err' ? 'alert' : 'status'}
        className="panel border flex max-w-lg animate-slide-down items-center gap-3 rounded-xl bg-card-solid px-4 py-3 text-sm font-medium shadow-lg"
      >
        <Icon className={mergeClassNames('size-5 shrink-0', tint)} />
        {toast.text}
      </div>
    </Layer>
  )
}
