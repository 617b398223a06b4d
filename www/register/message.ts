import { playErrorSound } from '../shell/i18n/sounds'
import { showToast } from '../ui/toast'

/** The register's short message; what went wrong can also be heard. */
export function tell(kind: 'ok' | 'err', text: string, ms: number) {
  if (kind === 'err') playErrorSound()
  showToast(kind, text, ms)
}
