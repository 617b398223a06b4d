/*
 * Draws the coloured chips at the foot of the side bar, one for an update and one for the cloud.
 * Both only choose icon, colour, text and hint; the shared Chip does the layout and becomes a
 * button or plain text, depending on whether it gets an onClick.
 */
import { CircleAlert, Cloud, CloudAlert, CloudOff, type LucideIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useCriticalUpdate } from '../state/use-critical-update'
import { mergeClassNames } from '../ui/class-names'
import { CLOUD_NAMES, type CloudState } from './cloud-state'

/** An update that somebody put off, or planned. */
export function UpdateChip({ collapsed }: { collapsed: boolean }) {
  const { t } = useTranslation()
  const { view, reopen } = useCriticalUpdate()
  if (view !== 'badge') return null
  return (
    <Chip
      icon={CircleAlert}
      tint="bg-primary-soft text-primary-ink"
      text={t('update.critical.badge')}
      hint={t('update.critical.badge_hint')}
      collapsed={collapsed}
      onClick={reopen}
    />
  )
}

/**
 * Like CLOUD_NAMES a full Record, so a new cloud state needs an entry in both.
 */
const CLOUD_ICONS: Record<CloudState, LucideIcon> = {
  online: Cloud,
  busy: CloudAlert,
  offline: CloudOff,
  not_connected: CloudAlert,
  other_shop: CloudAlert,
}

interface CloudChipProps {
  cloud: CloudState
  collapsed: boolean
  /** May look at the network. */
  privileged: boolean
  onNetworkInfo: () => void
}

/**
 * Without the privilege no onClick is passed, which turns the chip into plain text. The hint then
 * explains the state instead of offering the dialog; its key is built from the state, so 'offline'
 * reads 'nav.cloud_offline_hint' and each state needs such a text.
 */
export function CloudChip({ cloud, collapsed, privileged, onNetworkInfo }: CloudChipProps) {
  const { t } = useTranslation()
  return (
    <Chip
      icon={CLOUD_ICONS[cloud]}
      tint={cloud === 'online' ? 'bg-success-soft text-success-ink' : 'bg-warning-soft text-warning-ink'}
      text={t(CLOUD_NAMES[cloud])}
      collapsed={collapsed}
      small
      hint={privileged ? t('net.open_hint') : t(`nav.cloud_${cloud}_hint`)}
      onClick={privileged ? onNetworkInfo : undefined}
    />
  )
}

interface ChipProps {
  icon: LucideIcon
  text: string
  hint: string
  tint: string
  collapsed: boolean
  /** On a short screen its icon has to do. */
  small?: boolean
  onClick?: () => void
}

/**
 * The caller's tint goes in last, after the classes for size and layout.
 */
function Chip({ icon: Icon, text, hint, tint, collapsed, small, onClick }: ChipProps) {
  const look = mergeClassNames(
    'flex min-h-9 w-full items-center gap-2.5 rounded-lg px-3 text-left text-xs font-semibold',
    onClick && 'touch:min-h-touch',
    small && 'short:min-h-touch short:justify-center short:px-0',
    collapsed && 'justify-center px-0',
    tint,
  )
  // A text that has no room is hidden from the eye only. Screen readers still get it, and for the
  // button it is the name.
  const content = (
    <>
      <Icon className="size-4 shrink-0" />
      <span className={collapsed ? 'sr-only' : mergeClassNames('min-w-0 truncate', small && 'short:sr-only')}>
        {text}
      </span>
    </>
  )
  // A paragraph takes no focus and promises no click where there is nothing to open.
  if (!onClick)
    return (
      <p title={hint} className={look}>
        {content}
      </p>
    )
  return (
    <button type="button" title={hint} onClick={onClick} className={look}>
      {content}
    </button>
  )
}
