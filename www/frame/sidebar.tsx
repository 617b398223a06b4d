/*
 * Draws the side bar: the shop on top, the pages of the modules that are on in the middle, and
 * chips, cashier and tools at the foot. What happens on a click is left to the callbacks of the
 * layout around it, while flags, business type and waiting orders are read from the stores
 * directly. The collapsed state runs through nearly all parts: it takes away the texts and leaves
 * icons, whose names move into titles and labels.
 */
import {
  ChevronDown,
  LogOut,
  type LucideIcon,
  PanelLeftClose,
  PanelLeftOpen,
  Power,
  Settings,
} from 'lucide-react'
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { NavLink } from 'react-router'
import { NewsSlot } from '../overlays/news-card'
import { isTextKey } from '../shell/i18n/translator'
import type { Staff } from '../state/auth'
import { BUSINESS_TYPES } from '../state/business-types'
import { isOpen, useConfigStore } from '../state/config'
import { useStaffPhoto } from '../state/staff-photo'
import { AppLogo } from '../ui/app-logo'
import { Badge } from '../ui/badge'
import { mergeClassNames } from '../ui/class-names'
import { ModuleIcon } from '../ui/module-icon'
import type { CloudState } from './cloud-state'
import { NAV_ITEMS, type NavItem } from './nav-items'
import { usePendingOrders } from './pending-orders'
import { CloudChip, UpdateChip } from './sidebar-chips'
import { StaffAvatar } from './staff-avatar'
import { UserMenu } from './user-menu'

/**
 * Most parts below take these props whole, so a new one reaches them without being handed on by
 * name. Without a logo the app's own is shown.
 */
interface SidebarProps {
  android: boolean
  collapsed: boolean
  onCollapse: () => void
  shop: { name: string; logo?: string }
  version: string
  staff: Staff
  privileged: boolean
  cloud: CloudState
  onNetworkInfo: () => void
  onSettings: () => void
  onLogout: () => void
  onQuit: () => void
}

/**
 * On Android one user menu replaces the cashier and the row of tools. The collapse button then
 * sits in the header, and there is no button to quit.
 */
export function Sidebar(props: SidebarProps) {
  const { t } = useTranslation()
  const { android, collapsed, version } = props
  // Read through the hook, so that a module switched on or off changes the list at once.
  const flags = useConfigStore((state) => state.flags)
  const items = NAV_ITEMS.filter((item) => isOpen(item, flags))
  return (
    <aside
      className={mergeClassNames(
        'panel flex w-60 shrink-0 flex-col border-r transition-[width] duration-200 ease-calm',
        collapsed && 'w-[4.75rem]',
      )}
    >
      <Identity {...props} />
      <Pages>
        {!collapsed && (
          <h2 className="px-3 pt-1 pb-1.5 text-2xs font-semibold uppercase tracking-widest text-muted-foreground short:hidden">
            {t('nav.pos')}
          </h2>
        )}
        {items.map((item) => (
          <Item key={item.path} item={item} collapsed={collapsed} />
        ))}
      </Pages>
      {!collapsed && <NewsSlot className="max-h-1/2 overflow-y-auto p-2" />}
      <footer
        // A small screen has room for the pages first; the status bar says who is at the till.
        className={mergeClassNames(
          'flex flex-wrap items-center gap-x-1 gap-y-2 border-t p-3 short:py-2',
          collapsed && 'flex-col flex-nowrap px-2 low:gap-0 low:py-1',
        )}
      >
        <UpdateChip collapsed={collapsed} />
        <div
          className={collapsed ? 'contents' : 'flex w-full items-center gap-2 short:order-1 short:w-touch'}
        >
          <CloudChip {...props} />
          {version && (
            <p
              className={mergeClassNames(
                'text-center text-2xs text-muted-foreground short:hidden',
                collapsed && 'order-last',
              )}
            >
              v{version}
            </p>
          )}
        </div>
        {android ? (
          <UserMenu
            staff={props.staff}
            cloud={props.cloud}
            onSettings={props.onSettings}
            onLogout={props.onLogout}
            onNetworkInfo={props.onNetworkInfo}
          />
        ) : (
          <>
            <Cashier {...props} />
            <div className={collapsed ? 'flex flex-col' : 'order-2 flex flex-1 gap-1 *:flex-1'}>
              <Tool icon={Settings} title={t('pos.settings.title')} onClick={props.onSettings} />
              <CollapseTool {...props} />
              <Tool icon={Power} title={t('nav.quit')} onClick={props.onQuit} />
            </div>
          </>
        )}
      </footer>
    </aside>
  )
}

/** Where the pages don't fit, an arrow says that there are more. */
function Pages({ children }: { children: ReactNode }) {
  // Set by the time the effect runs, as the nav is drawn in every case.
  const list = useRef<HTMLElement>(null)
  const [more, setMore] = useState(false)
  useEffect(() => {
    const nav = list.current!
    // Four pixels of slack, because scrollTop can be a fraction while the two heights are rounded.
    // With a height of 400 and a content of 600 the arrow goes at 196, since 596 is not less than
    // 596, and not only at the full 200.
    const look = () => setMore(nav.scrollTop + nav.clientHeight < nav.scrollHeight - 4)
    // An observer also reports once when it starts to observe, which gives the first look without
    // a call of its own.
    const size = new ResizeObserver(look)
    // Content that grows changes scrollHeight but not the box of the nav itself, so the children
    // are watched too.
    for (const element of [nav, ...nav.children]) size.observe(element)
    // The listener never cancels a scroll; passive tells the browser that it needn't wait for it.
    nav.addEventListener('scroll', look, { passive: true })
    return () => {
      size.disconnect()
      nav.removeEventListener('scroll', look)
    }
  }, [])
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <nav
        ref={list}
        className="no-scrollbar flex min-h-0 flex-1 flex-col gap-1 overflow-y-auto scroll-smooth px-3 py-2 short:gap-0 short:py-1"
      >
        {children}
      </nav>
      {more && (
        <button
          type="button"
          // Who can't see the arrow has the whole list.
          aria-hidden
          tabIndex={-1}
          onClick={() => list.current!.scrollBy(0, list.current!.clientHeight / 2)}
          className="panel absolute inset-x-0 bottom-0 flex h-7 items-center justify-center border-t text-muted-foreground"
        >
          <ChevronDown className="size-5" />
        </button>
      )}
    </div>
  )
}

/**
 * Collapsed, only the logo is left, and on Android the collapse button under it.
 */
function Identity(props: SidebarProps) {
  const { t } = useTranslation()
  const { android, collapsed, shop } = props
  const businessType = useConfigStore((state) => state.businessType)
  // Undefined for a business type that the list doesn't have. Then the icon is left out and the
  // line under the shop's name shows the fixed product name.
  const trade = BUSINESS_TYPES.find((type) => type.key === businessType)
  // A known type without a translation under this key falls back to the label in the list.
  const name = `business.${businessType}`
  return (
    <header
      className={mergeClassNames(
        'flex items-center gap-3 p-4 short:py-2.5',
        collapsed && 'flex-col justify-center px-2 pb-2 low:pt-2 low:pb-0',
      )}
    >
      {shop.logo ? (
        <img src={shop.logo} alt="" className="size-10 shrink-0 rounded-lg bg-white object-contain" />
      ) : (
        <AppLogo className="size-10" />
      )}
      {!collapsed && (
        <div className="min-w-0 flex-1">
          <p className="line-clamp-2 text-balance font-semibold leading-tight">{shop.name}</p>
          <p className="mt-0.5 flex items-center gap-1.5 text-xs text-muted-foreground">
            {trade && <ModuleIcon name={trade.icon} className="size-3.5 shrink-0" />}
            <span className="truncate">{trade ? (isTextKey(name) ? t(name) : trade.label) : 'ZoltPOS'}</span>
          </p>
        </div>
      )}
      {android && <CollapseTool {...props} className="w-8" />}
    </header>
  )
}

/**
 * Waiting orders show as a number on the icon when collapsed. With the bar open there is a dot on
 * the icon and the number stands at the end of the row.
 */
function Item({ item, collapsed }: { item: NavItem; collapsed: boolean }) {
  const { t } = useTranslation()
  // Picks the one number, so an entry is drawn again when its own count changes and not for those
  // of other pages. A page that nobody counts for, such as '/tables', has no key and gets 0.
  const waiting = usePendingOrders((counts) => counts[item.path] ?? 0)
  const Icon = item.icon
  return (
    <NavLink
      to={item.path}
      title={collapsed ? t(item.label) : undefined}
      // Its number alone would be its name.
      aria-label={collapsed && waiting > 0 ? `${t(item.label)}, ${waiting}` : undefined}
      draggable={false}
      className={({ isActive }) =>
        mergeClassNames(
          'flex min-h-touch shrink-0 items-center gap-3 rounded-lg px-3 text-sm font-medium transition-colors',
          'text-muted-foreground hover:bg-accent hover:text-foreground',
          collapsed && 'justify-center px-0',
          isActive && 'bg-primary-soft text-primary-ink hover:bg-primary-soft hover:text-primary-ink',
        )
      }
    >
      <span className="relative">
        <Icon className="size-5" />
        {waiting > 0 && collapsed && (
          <Badge
            variant="destructive"
            className="absolute -top-2.5 -right-3 justify-center px-1.5 py-0 text-2xs"
          >
            {waiting}
          </Badge>
        )}
        {waiting > 0 && !collapsed && (
          <span className="absolute -top-1 -right-1 size-2.5 rounded-full border-2 border-card-solid bg-destructive" />
        )}
      </span>
      {!collapsed && <span className="min-w-0 flex-1 leading-tight">{t(item.label)}</span>}
      {!collapsed && waiting > 0 && <Badge variant="destructive">{waiting}</Badge>}
    </NavLink>
  )
}

/**
 * Who is signed in, with the way out. Used only where there is no user menu.
 */
function Cashier({ staff, collapsed, onLogout }: SidebarProps) {
  const { t } = useTranslation()
  const [photo] = useStaffPhoto(staff.id)
  // As with the business type, a role that has no text is shown as it is stored.
  const role = `backoffice.staff.role_${staff.role}`
  // Built once, because both layouts below end with the same button.
  const logout = (
    <Tool icon={LogOut} title={t('nav.logout')} className="w-touch flex-none" onClick={onLogout} />
  )
  // There is no room for the name here, so it moves into the title. On a low screen the picture
  // goes as well and the logout stays, as the only button for it in this bar.
  if (collapsed)
    return (
      <div className="flex flex-col items-center" title={staff.name}>
        <span className="low:hidden">
          <StaffAvatar {...staff} photo={photo} size={40} />
        </span>
        {logout}
      </div>
    )
  return (
    <div className="flex w-full items-center gap-2.5 pl-1">
      <StaffAvatar {...staff} photo={photo} size={36} />
      <p className="min-w-0 flex-1 truncate text-sm font-semibold leading-tight">
        {staff.name}
        <span className="block truncate text-xs font-normal text-muted-foreground">
          {isTextKey(role) ? t(role) : staff.role}
        </span>
      </p>
      {logout}
    </div>
  )
}

/**
 * Stands in the header on Android and between settings and quit elsewhere. The icon and title tell
 * what a press will do, not how the bar is now.
 */
function CollapseTool({ collapsed, onCollapse, className }: SidebarProps & { className?: string }) {
  const { t } = useTranslation()
  return (
    <Tool
      icon={collapsed ? PanelLeftOpen : PanelLeftClose}
      title={t(collapsed ? 'nav.expand' : 'nav.collapse')}
      className={className}
      onClick={onCollapse}
    />
  )
}

/**
 * Declares the title again to make it required: a button with an icon alone has no other name.
 */
interface ToolProps extends ComponentProps<'button'> {
  icon: LucideIcon
  title: string
  children?: ReactNode
}

/**
 * The order of the props matters. The rest comes after the label, so a caller may set another
 * aria-label or type, but before className, which is taken out and merged so that a caller adds to
 * the look instead of replacing it.
 */
const Tool = ({ icon: Icon, title, className, ...rest }: ToolProps) => (
  <button
    type="button"
    title={title}
    aria-label={title}
    {...rest}
    className={mergeClassNames(
      'flex min-h-touch min-w-touch items-center justify-center rounded-lg text-muted-foreground',
      'transition-colors hover:bg-accent hover:text-foreground',
      className,
    )}
  >
    <Icon className="size-5" />
  </button>
)
