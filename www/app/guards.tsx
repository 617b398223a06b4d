/*
 * Decides from the configuration and the sign-in whether a page is shown or its visitor is led
 * elsewhere.
 */
import type { ReactNode } from 'react'
import { useAuthStore } from '../state/auth'
import { isOpen, type OfModule, useConfigStore } from '../state/config'
import { Redirect } from '../ui/redirect'

/** Shows nothing while the configuration loads, so that a start never flashes a wrong page. */
export function AuthGuard({ children }: { children: ReactNode }) {
  const { loaded, onboardingCompleted } = useConfigStore()
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  if (!loaded) return null
  if (!onboardingCompleted) return <Redirect to="/onboarding" />
  return isAuthenticated ? children : <Redirect to="/login" />
}

/**
 * Everything but the children describes the module, which isOpen checks against the flags; a
 * closed page leads to the root and so to the home page.
 */
export function FlagGuard({ children, ...module }: OfModule & { children: ReactNode }) {
  const { loaded, flags } = useConfigStore()
  if (!loaded) return null
  return isOpen(module, flags) ? children : <Redirect to="/" />
}

/**
 * The first match counts: tables and takeaway together give /tables, and none of these flags gives
 * /pos.
 */
function homePath(flags: ReadonlySet<string>) {
  if (flags.has('module.retail_ui')) return '/pos'
  if (flags.has('module.tables')) return '/tables'
  return flags.has('module.takeaway') ? '/takeaway' : '/pos'
}

export const HomeRedirect = () => <Redirect to={homePath(useConfigStore((state) => state.flags))} />
