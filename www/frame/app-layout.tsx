/*
 * Lays out everything a signed-in cashier sees: side bar, routed page, status bar and the settings
 * and network dialogs. The path and the module flags decide what is drawn: a page held back by the
 * time clock gives way to a panel in place of the outlet, and the register with its own shop
 * layout loses the side bar. The side bar holds no state of the dialogs; it only calls back, and
 * the state here opens them.
 */
import { Suspense, useEffect, useState } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'
import { NewsSlot } from '../overlays/news-card'
import { isAndroid } from '../shell/android'
import { api } from '../shell/api'
import { pushCustomerDisplay } from '../shell/customer-display'
import { loadFallbacks } from '../shell/i18n/translator'
import { useAppVersion } from '../state/app-version'
import { useAppStore } from '../state/appearance'
import { showGlobalStatusBar } from '../state/appearance-options'
import { isCurrentStaffPrivileged, useAuthStore } from '../state/auth'
import { useFlag } from '../state/config'
import { loadBranding, useShopStore } from '../state/shop'
import { useStatusBarStore } from '../state/status-bar'
import { requireSupervisorAlways } from '../state/supervisor'
import { TIME_CLOCK_BLOCKED_PAGES, useTimeClockGate } from '../state/time-clock-gate'
import { lazyPage } from '../ui/lazy-page'
import { LoadingScreen } from '../ui/loading-screen'
import { useCloudState } from './cloud-state'
import { useCollapsed } from './collapsed'
import { NetworkInfoDialog } from './network-info-dialog'
import { Sidebar } from './sidebar'
import { StatusBar } from './status-bar'
import { TimeClockBlockPanel } from './time-clock-block-panel'

/**
 * Needs a Suspense boundary wherever it is drawn. Its own one below has an empty fallback, so that
 * opening the settings leaves the page behind them on screen while the code loads.
 */
const PosSettings = lazyPage(() => import('../settings/pos-settings'))

/** The frame around every page behind the login. */
export function AppLayout() {
  const { currentStaff, logout } = useAuthStore()
  const navigate = useNavigate()
  const { pathname } = useLocation()
  const cloud = useCloudState()
  const [collapsed, toggleCollapsed] = useCollapsed()
  // One value for both dialogs, so that they can't be open together.
  const [open, setOpen] = useState<'settings' | 'network' | null>(null)
  const shop = useShopStore()
  const version = useAppVersion()
  const gate = useTimeClockGate(currentStaff?.id, useFlag('module.zolttydle'), pathname)
  // The path has to equal a listed one. A blocked '/pos' also switches fullScreen off, which keeps
  // the side bar there as a way to other pages.
  const blocked = gate.blocked && TIME_CLOCK_BLOCKED_PAGES.includes(pathname)
  // The shop layout of the register brings its own controls.
  const fullScreen = useFlag('module.retail_ui') && pathname === '/pos' && !blocked
  const placement = useAppStore((state) => state.appearance.statusBar)
  const pageBars = useStatusBarStore((state) => state.pageBars)

  // Runs once for each mount, and the customer display is told only after the branding has loaded.
  // A failed load is dropped. The void matters: React takes what an effect returns for its
  // clean-up.
  useEffect(() => void loadBranding().then(pushCustomerDisplay, () => {}), [])
  useEffect(() => void loadFallbacks().catch(() => {}), [])
  // Has to stay below the hooks: React needs the same ones in each render, also in the one after
  // the staff member is gone.
  if (!currentStaff) return null

  return (
    <div className="flex h-full">
      {!fullScreen && (
        <Sidebar
          android={isAndroid()}
          collapsed={collapsed}
          onCollapse={toggleCollapsed}
          shop={shop}
          version={version}
          staff={currentStaff}
          privileged={isCurrentStaffPrivileged()}
          cloud={cloud}
          onNetworkInfo={() => setOpen('network')}
          onSettings={() => setOpen('settings')}
          onLogout={() => {
            logout()
            void navigate('/login')
          }}
          onQuit={() => void quit()}
        />
      )}
      <main className="flex min-w-0 flex-1 flex-col">
        <div className="min-h-0 flex-1 overflow-y-auto">
          {blocked ? (
            <TimeClockBlockPanel onBreak={gate.on_break} />
          ) : (
            <Suspense fallback={<LoadingScreen />}>
              <Outlet />
            </Suspense>
          )}
        </div>
        {collapsed && !fullScreen && <NewsSlot className="max-h-1/3 overflow-y-auto p-2" />}
        {showGlobalStatusBar(placement, pageBars) && <StatusBar global />}
      </main>
      {open === 'network' && <NetworkInfoDialog cloud={cloud} onClose={() => setOpen(null)} />}
      {open === 'settings' && (
        <Suspense fallback={null}>
          <PosSettings onClose={() => setOpen(null)} />
        </Suspense>
      )}
    </div>
  )
}

/**
 * Without the supervisor's consent the app is never asked to quit. A quit that fails is dropped
 * and the till stays as it is.
 */
async function quit() {
  if (await requireSupervisorAlways('quit_app')) await api.quitApp().catch(() => {})
}
