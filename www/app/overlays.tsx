import { lazy, Suspense } from 'react'
import { IdleWatcher } from '../idle/idle-watcher'
import { AppDialogHost } from '../overlays/app-dialog-host'
import { CriticalUpdateDialog } from '../overlays/critical-update-dialog'
import { SupervisorDialog } from '../overlays/supervisor-dialog'
import { VoidReasonDialog } from '../overlays/void-reason-dialog'
import { ToastHost } from '../ui/toast'

const VirtualKeyboard = lazy(() =>
  import('../keyboard/virtual-keyboard').then(({ VirtualKeyboard }) => ({ default: VirtualKeyboard })),
)

/** What lies over every page, on a till and on a kitchen display. The table of layers decides what covers what. */
export const Overlays = () => (
  <Suspense fallback={null}>
    <VirtualKeyboard />
    <ToastHost />
    <SupervisorDialog />
    <CriticalUpdateDialog />
    <AppDialogHost />
  </Suspense>
)

/** On a till only. */
export const TillOverlays = () => (
  <Suspense fallback={null}>
    <IdleWatcher />
    <VoidReasonDialog />
  </Suspense>
)
