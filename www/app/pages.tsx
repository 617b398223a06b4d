/*
 * Holds the table that ties a path to a screen and to the module flags it depends on, and fetches
 * those screens ahead of use. Every screen goes through lazyPage with a dynamic import, so listing
 * a page here does not pull its code into the first load. preparePages walks the table in order
 * and asks isOpen about each entry.
 */
import type { ComponentType } from 'react'
import { isOpen, type OfModule } from '../state/config'
import { lazyPage } from '../ui/lazy-page'

/**
 * The flags come from OfModule: 'tables' names one, 'pointeuse' names a second under orFlag, and
 * 'pos' names none.
 */
export interface Page extends OfModule {
  path: string
  /**
   * A plain component fits too, because load is optional; preparePages passes over a Screen
   * without it.
   */
  Screen: ComponentType & { load?: () => Promise<unknown> }
}

/** The pages inside the frame. Each is a module of its own: `Screen: lazyPage(() => import('../tables/tables'))`. */
export const PAGES: Page[] = [
  { path: 'pos', Screen: lazyPage(() => import('../register/pos-screen')) },
  { path: 'tables', flag: 'module.tables', Screen: lazyPage(() => import('../tables/tables')) },
  {
    path: 'reservations',
    flag: 'module.zoltbook',
    Screen: lazyPage(() => import('../reservations/reservations-page')),
  },
  { path: 'takeaway', flag: 'module.takeaway', Screen: lazyPage(() => import('../takeaway/takeaway-page')) },
  { path: 'kitchen', flag: 'module.kitchen', Screen: lazyPage(() => import('../kitchen/kitchen-page')) },
  {
    path: 'pointeuse',
    flag: 'module.staff_shifts',
    orFlag: 'module.zolttydle',
    Screen: lazyPage(() => import('../time-clock/time-clock-page')),
  },
  {
    path: 'self-orders',
    flag: 'module.self_order',
    Screen: lazyPage(() => import('../remote-orders/self-orders-page')),
  },
  {
    path: 'kiosk-orders',
    flag: 'module.kiosk',
    Screen: lazyPage(() => import('../remote-orders/kiosk-orders')),
  },
  {
    path: 'online-pickup',
    flag: 'module.online_pickup',
    Screen: lazyPage(() => import('../remote-orders/online-pickup')),
  },
  {
    path: 'delivery',
    flag: 'module.delivery_integrations',
    Screen: lazyPage(() => import('../remote-orders/delivery')),
  },
]

/** Fetches the pages of this shop, one after the other, before anybody asks for them. */
export async function preparePages(flags: ReadonlySet<string>) {
  // Awaiting inside the loop keeps it to one fetch at a time. A rejected load is swallowed, so one
  // page that fails does not keep the later ones from being fetched.
  for (const page of PAGES) if (isOpen(page, flags)) await page.Screen.load?.().catch(() => {})
}

/**
 * These three stand outside PAGES, so preparePages does not fetch them and no flag is tied to them
 * here.
 */
export const Onboarding = lazyPage(() => import('../onboarding/onboarding-page'))
export const Kds = lazyPage(() => import('../kitchen/kds-page'))
export const CustomerDisplay = lazyPage(() => import('../customer-display/customer-display'))
