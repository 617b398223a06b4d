/*
 * Holds the table of pages that the side bar offers, each with its route, icon, text key and the
 * module it belongs to. The side bar filters it by the flags that are on and draws what is left in
 * this order.
 */
import {
  Bike,
  CalendarDays,
  ChefHat,
  Clock,
  LayoutGrid,
  type LucideIcon,
  MonitorSmartphone,
  PackageCheck,
  QrCode,
  ShoppingBag,
  UtensilsCrossed,
} from 'lucide-react'
import type { TextKey } from '../shell/i18n/keys'
import type { OfModule } from '../state/config'

export interface NavItem extends OfModule {
  /**
   * Also the key of the count in usePendingOrders, so both have to spell it alike, as with
   * '/kiosk-orders'.
   */
  path: string
  icon: LucideIcon
  label: TextKey
}

/** Where orders from outside wait. */
export const ORDER_BOARDS: NavItem[] = [
  { path: '/self-orders', icon: QrCode, label: 'nav.self_orders', flag: 'module.self_order' },
  { path: '/kiosk-orders', icon: MonitorSmartphone, label: 'nav.kiosk', flag: 'module.kiosk' },
  { path: '/online-pickup', icon: PackageCheck, label: 'nav.online_pickup', flag: 'module.online_pickup' },
  { path: '/delivery', icon: Bike, label: 'nav.delivery', flag: 'module.delivery_integrations' },
]

/**
 * '/pos' names no flag, as it belongs to no module. The time clock page names two, either of which
 * can stand for it.
 */
export const NAV_ITEMS: NavItem[] = [
  { path: '/tables', icon: UtensilsCrossed, label: 'nav.tables', flag: 'module.tables' },
  { path: '/reservations', icon: CalendarDays, label: 'nav.reservations', flag: 'module.zoltbook' },
  { path: '/pos', icon: LayoutGrid, label: 'nav.pos' },
  { path: '/takeaway', icon: ShoppingBag, label: 'nav.takeaway', flag: 'module.takeaway' },
  { path: '/kitchen', icon: ChefHat, label: 'nav.kitchen', flag: 'module.kitchen' },
  ...ORDER_BOARDS,
  {
    path: '/pointeuse',
    icon: Clock,
    label: 'nav.pointeuse',
    flag: 'module.staff_shifts',
    orFlag: 'module.zolttydle',
  },
]
