/*
 * Draws the device's connection and battery as small badges with translated labels. The status
 * from useDeviceStatus is spread into NetworkBadge and BatteryBadge, which leave thresholds and
 * label keys to the helpers of device-status and add only shapes and colours. Each badge is a
 * single image to a screen reader, named by its text.
 */
import { EthernetPort, Network as NetworkIcon, Signal, WifiOff } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../ui/class-names'
import {
  type Battery,
  batteryLabelKey,
  batteryLevel,
  type Network,
  networkLabelKey,
  networkNeedsAttention,
  wifiBars,
} from './device-status'
import { useDeviceStatus } from './use-device-status'

/**
 * The svg selector sets the height of the icons, so they bring none of their own.
 */
const VARIANTS = {
  /** In the status bar. */
  bar: 'text-[11px] text-muted-foreground [&_svg]:h-3.5',
  surface: 'text-xs text-muted-foreground [&_svg]:h-4',
  /** On the screensaver. */
  dark: 'text-xs text-white/75 [&_svg]:h-4',
}

/** How the device is connected, and how long its battery lasts. Nothing where that can't be known. */
export function DeviceStatusIndicator({ variant = 'surface' }: { variant?: keyof typeof VARIANTS }) {
  const status = useDeviceStatus()
  if (!status) return null
  return (
    <div className={mergeClassNames('flex items-center gap-2.5 tabular-nums', VARIANTS[variant])}>
      <NetworkBadge {...status.network} />
      {status.battery && <BatteryBadge {...status.battery} />}
    </div>
  )
}

/**
 * Wi-Fi has no entry, because WifiBarsIcon draws it from the strength of the signal.
 */
const NETWORK_ICONS = { ethernet: EthernetPort, cellular: Signal, other: NetworkIcon, none: WifiOff }

// Readable on every ground that the indicator stands on.
const AMBER = 'text-[#e08a00]'
const RED = 'text-[#ef4444]'
const GREEN = 'text-[#22a35a]'

function NetworkBadge(network: Network) {
  const { t } = useTranslation()
  const bars = wifiBars(network.rssi)
  const text = t(networkLabelKey(network), { level: bars })
  // False for Wi-Fi, which both picks the drawing with bars below and keeps the lookup within the
  // keys of NETWORK_ICONS.
  const Icon = network.type !== 'wifi' && NETWORK_ICONS[network.type]
  return (
    <span
      role="img"
      title={text}
      aria-label={text}
      className={mergeClassNames('flex', networkNeedsAttention(network) && AMBER)}
    >
      {Icon ? <Icon className="w-auto" /> : <WifiBarsIcon bars={bars} />}
    </span>
  )
}

/**
 * From the innermost to the outermost. The order counts, since an arc's index decides from how
 * many bars it is lit.
 */
const ARCS = [
  'M8.4 16.4a5.1 5.1 0 0 1 7.2 0',
  'M4.9 12.8a10.1 10.1 0 0 1 14.2 0',
  'M1.4 9.2a15 15 0 0 1 21.2 0',
]

/**
 * The dot is lit from one bar on, and each arc needs one bar more than the shape inside it. With 3
 * bars the dot and the two inner arcs are lit, and the outer one stays faint.
 */
const WifiBarsIcon = ({ bars }: { bars: number }) => (
  <svg
    viewBox="0 3 24 19"
    fill="none"
    stroke="currentColor"
    strokeWidth="2.2"
    strokeLinecap="round"
    aria-hidden
  >
    <circle cx="12" cy="20" r="1.6" fill="currentColor" stroke="none" opacity={bars > 0 ? 1 : 0.3} />
    {ARCS.map((arc, at) => (
      <path key={arc} d={arc} opacity={at + 1 < bars ? 1 : 0.25} />
    ))}
  </svg>
)

/**
 * Only low and critical colour the number; while charging, the fill alone turns green.
 */
function BatteryBadge(battery: Battery) {
  const { t } = useTranslation()
  const level = batteryLevel(battery)
  const text = t(batteryLabelKey(battery), { n: battery.percent })
  return (
    <span role="img" title={text} aria-label={text} className="flex items-center gap-1">
      <BatteryIcon percent={battery.percent} level={level} />
      <span className={level === 'critical' ? RED : level === 'low' ? AMBER : undefined}>
        {t('device.percent', { n: battery.percent })}
      </span>
    </span>
  )
}

/**
 * Needs a key for each level that batteryLevel can return, or BatteryBadge no longer compiles.
 */
const FILLS = { charging: GREEN, ok: '', low: AMBER, critical: RED }
/**
 * The fill runs from 3 to 20 inside an outline from 1 to 22, which leaves 2 units on either side.
 */
const FILL_WIDTH = 17

function BatteryIcon({ percent, level }: { percent: number; level: keyof typeof FILLS }) {
  // Zero stays zero, and anything above it gets at least 1.5 units so that it can be seen: 5
  // percent would be 0.85 wide and becomes 1.5, while 50 percent gives 8.5.
  const width = percent && Math.max(1.5, (percent / 100) * FILL_WIDTH)
  return (
    <svg viewBox="0 0 27 14" fill="none" aria-hidden>
      <rect x="1" y="1" width="21" height="12" rx="3" stroke="currentColor" strokeWidth="1.6" />
      <path d="M24.5 5v4" stroke="currentColor" strokeWidth="2" strokeLinecap="round" />
      <rect x="3" y="3" width={width} height="8" rx="1.4" fill="currentColor" className={FILLS[level]} />
      {level === 'charging' && (
        <path
          d="M12.6 1.6 8.4 7.6h3l-1 4.8 4.4-6.2h-3z"
          fill="currentColor"
          stroke="hsl(var(--card))"
          strokeWidth=".8"
        />
      )}
    </svg>
  )
}
