import { CallError } from '../shell/bridge'
import { translator } from '../shell/i18n/translator'

const LATE_MS = 10_000

/** The splash covers the page until there is something to show; when that takes long, it says what is missing. */
export function explainSplash() {
  const late = setTimeout(() => say('splash.not_running'), LATE_MS)
  return {
    failed(error: unknown) {
      if (!(error instanceof CallError) || error.message !== 'forbidden') return
      clearTimeout(late)
      say('splash.wrong_key')
    },
  }
}

function say(text: 'splash.not_running' | 'splash.wrong_key') {
  const line = document.querySelector('#splash span')
  if (!line) return
  line.className = 'late'
  line.lastChild!.textContent = translator.t(text)
}
