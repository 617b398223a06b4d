/*
 * Puts the interface together: which screen stands at which address, and what lies over it. App
 * waits until device mode, appearance and configuration have loaded, then shows the kitchen board
 * or the till's routes, depending on the mode. Within the routes the pages share one layout behind
 * AuthGuard, and each has a FlagGuard and an error boundary of its own.
 */
import { Suspense, useEffect } from 'react'
import { HashRouter, Route, Routes } from 'react-router'
import { AppLayout } from '../frame/app-layout'
import { WaitingOrders } from '../frame/waiting-orders'
import { LoginScreen } from '../login/login-screen'
import { useAppStore } from '../state/appearance'
import { useConfigStore } from '../state/config'
import { useDeviceModeStore } from '../state/device-mode'
import { LoadingScreen } from '../ui/loading-screen'
import { Redirect } from '../ui/redirect'
import { ErrorBoundary } from './error-boundary'
import { AuthGuard, FlagGuard, HomeRedirect } from './guards'
import { Overlays, TillOverlays } from './overlays'
import { CustomerDisplay, Kds, Onboarding, PAGES, preparePages } from './pages'
import { wireInterface } from './wiring'

export default function App() {
  const { mode, loaded } = useDeviceModeStore()
  const dressed = useAppStore((state) => state.loaded)
  const configured = useConfigStore((state) => state.loaded)
  // Runs on mounting; what wireInterface returns serves React as the clean-up.
  useEffect(() => wireInterface(), [])
  // Stands after the hooks, because React must meet them in the same order at every render.
  if (!loaded || !dressed || !configured) return null
  return (
    <ErrorBoundary>
      {/* A tap shows where it leads at once, also while the page's module loads. */}
      <HashRouter useTransitions={false}>
        {/* On a kitchen display every address shows the board. */}
        <Suspense fallback={<LoadingScreen />}>{mode === 'kds' ? <Kds /> : <TillRoutes />}</Suspense>
        <Overlays />
        {mode === 'pos' && <TillOverlays />}
      </HashRouter>
    </ErrorBoundary>
  )
}

/**
 * Onboarding and login lie outside AuthGuard, which sends people there and would otherwise send
 * them round in a circle. An unknown address goes to the root and from there, for someone signed
 * in, to the home page.
 */
const TillRoutes = () => (
  <Routes>
    <Route path="/onboarding" element={<Onboarding />} />
    <Route path="/customer-display" element={<CustomerDisplay />} />
    <Route path="/login" element={<LoginScreen preparePages={preparePages} news={<WaitingOrders />} />} />
    <Route
      path="/"
      element={
        <AuthGuard>
          <AppLayout />
        </AuthGuard>
      }
    >
      <Route index element={<HomeRedirect />} />
      {PAGES.map(({ path, Screen, ...module }) => (
        <Route
          key={path}
          path={path}
          element={
            <FlagGuard {...module}>
              <ErrorBoundary page>
                <Screen />
              </ErrorBoundary>
            </FlagGuard>
          }
        />
      ))}
    </Route>
    <Route path="*" element={<Redirect to="/" />} />
  </Routes>
)
