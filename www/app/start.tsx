import '../ui/design.css'
import { type ReactNode, StrictMode, Suspense } from 'react'
import { createRoot } from 'react-dom/client'
import { api } from '../shell/api'
import { customerDisplayWindow } from '../shell/customer-display-window'
import { installClickSound } from '../shell/i18n/sounds'
import { untilAnswered } from '../shell/until-answered'
import { startTableSharing } from '../state/peer-tables'
import { lazyPage } from '../ui/lazy-page'
import { installSingleTaps } from '../ui/second-tap'
import { installTaps } from '../ui/taps'
import { applyLiteFx, storedTheme } from './lite-fx'
import { explainSplash } from './splash'

const App = lazyPage(() => import('./app'))
// Neither the customer's window nor a till that cannot open its database loads the till itself.
const CustomerDisplay = lazyPage(() => import('../customer-display/customer-display'))
const DbRecoveryScreen = lazyPage(() => import('../recovery/recovery-screen'))

document.documentElement.classList.toggle('dark', storedTheme(localStorage) !== 'light')
applyLiteFx()

const root = createRoot(document.getElementById('root')!, {
  // Nothing else is left to say it.
  onUncaughtError(error) {
    console.error('[start]', error)
    loadAnew()
  },
})

const show = (content: ReactNode) =>
  root.render(
    <StrictMode>
      <Suspense fallback={null}>{content}</Suspense>
    </StrictMode>,
  )

function mountInterface() {
  if (customerDisplayWindow) return show(<CustomerDisplay />)
  installSingleTaps()
  installClickSound()
  installTaps()
  void startTableSharing()
  show(<App />)
}

// The customer's window needs no database of its own; a till whose database cannot be opened can do nothing else.
const recovery = customerDisplayWindow
  ? null
  : await untilAnswered(() => api.invoke('db-recovery:status'), explainSplash().failed)
if (recovery?.needed) show(<DbRecoveryScreen status={recovery} />)
else mountInterface()
