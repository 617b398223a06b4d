/*
 * Draws the layers that lie over the pages, as two groups: one for a till and a kitchen display
 * alike, one for a till only. Each piece is mounted without props, so nothing is handed down here.
 * Order in the markup is not meant to settle what covers what. NewsCorner is the one host with
 * children: missed tickets, the automatic Z message and the update notice share it.
 */
import { Suspense } from 'react'
import { IdleWatcher } from '../idle/idle-watcher'
import { AppDialogHost } from '../overlays/app-dialog-host'
import { CriticalUpdateDialog } from '../overlays/critical-update-dialog'
import { FdmMessagesHost } from '../overlays/fiscal-messages'
import { MissedTickets } from '../overlays/missed-tickets'
import { NewsCorner } from '../overlays/news-card'
import { PeerUpdatePrompt } from '../overlays/peer-update-prompt'
import { RdpOverlay } from '../overlays/rdp-overlay'
import { ShopFaultBanner } from '../overlays/shop-fault-banner'
import { SupervisorDialog } from '../overlays/supervisor-dialog'
import { TrainingBanner } from '../overlays/training-banner'
import { UpdateOverlay } from '../overlays/update-overlay'
import { VoidReasonDialog } from '../overlays/void-reason-dialog'
import { ZAutoToast } from '../overlays/z-auto-toast'
import { lazyPage } from '../ui/lazy-page'
import { ToastHost } from '../ui/toast'

/**
 * Loaded as a module of its own. Its Suspense boundary wraps nothing else and draws nothing while
 * waiting, so a slow keyboard does not hold back the other overlays.
 */
const VirtualKeyboard = lazyPage(() => import('../keyboard/virtual-keyboard'))

/** What lies over every page, on a till and on a kitchen display. The table of layers decides what covers what. */
export const Overlays = () => (
  <>
    <Suspense fallback={null}>
      <VirtualKeyboard />
    </Suspense>
    <ToastHost />
    <ShopFaultBanner />
    <SupervisorDialog />
    <CriticalUpdateDialog />
    <RdpOverlay />
    <AppDialogHost />
    <NewsCorner>
      <MissedTickets />
      <ZAutoToast />
      <UpdateOverlay />
    </NewsCorner>
  </>
)

/** On a till only. */
export const TillOverlays = () => (
  <>
    <IdleWatcher />
    <PeerUpdatePrompt />
    <FdmMessagesHost />
    <TrainingBanner />
    <VoidReasonDialog />
  </>
)
