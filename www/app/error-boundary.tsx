/*
 * Catches what its children throw while rendering and shows the reason and a button in their
 * place. React first calls getDerivedStateFromError, which puts the failure into the state; render
 * then chooses between the children and the message, and componentDidCatch logs where it happened.
 * Errors in event handlers and promises don't come through here.
 */
import { TriangleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { translator } from '../shell/i18n/translator'

interface Props {
  /** A page fails alone: the others, and the way to them, stay. */
  page?: boolean
  children: ReactNode
}

/** A fault must not leave a blank till. Its look depends on nothing that may have failed. */
export class ErrorBoundary extends Component<Props, { failure?: { reason: unknown } }> {
  /**
   * The reason is wrapped in an object, so that even a thrown null or undefined counts as a
   * failure.
   */
  override state: { failure?: { reason: unknown } } = {}

  static getDerivedStateFromError = (reason: unknown) => ({ failure: { reason } })

  override componentDidCatch(reason: unknown, info: ErrorInfo) {
    console.error('[ErrorBoundary]', reason, info.componentStack)
  }

  override render() {
    const { failure } = this.state
    if (!failure) return this.props.children
    // Anything can be thrown: an Error shows its message, while a thrown string is shown as it is.
    const { reason } = failure
    return (
      <div
        role="alert"
        style={{ background: '#0b0b0f', color: '#e8ecf3' }}
        className={`${this.props.page ? 'h-full' : 'fixed inset-0'} flex flex-col items-center justify-center gap-5 p-8 text-center`}
      >
        <TriangleAlert className="size-14" color="#f5a524" />
        <h1 className="text-2xl font-semibold">{translator.t('common.error_boundary_title')}</h1>
        <p className="max-w-xl break-words opacity-65" data-selectable>
          {reason instanceof Error ? reason.message : String(reason)}
        </p>
        <button
          type="button"
          onClick={loadAnew}
          style={{ background: '#e8ecf3', color: '#0b0b0f' }}
          className="mt-2 min-h-12 rounded-xl px-6 font-semibold"
        >
          {translator.t('common.error_boundary_reload')}
        </button>
      </div>
    )
  }
}
