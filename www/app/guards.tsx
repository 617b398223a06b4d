import type { ReactNode } from 'react'
import { useAuthStore } from '../state/auth'
import { isOpen, type OfModule, useConfigStore } from '../state/config'
import { Redirect } from '../ui/redirect'
import { PAGES } from './pages'

/** Shows nothing while the configuration loads, so that a start never flashes a wrong page. */
export function AuthGuard({ children }: { children: ReactNode }) {
  const { loaded, onboardingCompleted } = useConfigStore()
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated)
  if (!loaded) return null
  if (!onboardingCompleted) return <Redirect to="/onboarding" />
  return isAuthenticated ? children : <Redirect to="/login" />
}

export function FlagGuard({ children, ...module }: OfModule & { children: ReactNode }) {
  const { loaded, flags } = useConfigStore()
  if (!loaded) return null
  return isOpen(module, flags) ? children : <Redirect to="/" />
}

/** Nobody starts on a page that isn't built: its link in the side bar says so. */
const isBuilt = (path: string) => PAGES.some((page) => page.path === path && page.Screen.load)

export function homePath(flags: ReadonlySet<string>) {
  if (flags.has('module.retail_ui')) return '/pos'
  if (flags.has('module.tables') && isBuilt('tables')) return '/tables'
  return flags.has('module.takeaway') && isBuilt('takeaway') ? '/takeaway' : '/pos'
}

export const HomeRedirect = () => <Redirect to={homePath(useConfigStore((state) => state.flags))} />
