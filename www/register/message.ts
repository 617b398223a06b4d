import { DiskFullError } from '../shell/api'
import { playErrorSound } from '../shell/i18n/sounds'
import { translator } from '../shell/i18n/translator'
import { showToast } from '../ui/toast'

/** The register's short message; what went wrong can also be heard. */
export function tell(kind: 'ok' | 'err', text: string, ms: number) {
  if (kind === 'err') playErrorSound()
  showToast(kind, text, ms)
}

/** For what somebody asked for with a tap: a failure that nobody answered for is at least said. */
export const report = (action: Promise<unknown>): Promise<void> =>
  action.then(
    () => {},
    (error) => {
      console.error('[pos]', error)
      const failed = translator.t('common.error')
      const text = error instanceof DiskFullError ? `${failed}: ${error.message}` : failed
      tell('err', text, 3000)
    },
  )
