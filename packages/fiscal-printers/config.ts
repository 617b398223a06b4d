/*
 * Reads the settings of the Italian fiscal printer into one typed object, stores what the settings
 * screen changes, and tells that screen what is stored. Settings are kept as text, so defaults and
 * fallbacks are applied on reading, and the snapshot takes its mode and protocol from that same
 * reading.
 */
import type { Settings } from '@zoltpos/local-db/settings'
import { textOf } from '@zoltpos/pos-core/fields'
import { parseRtHost } from '@zoltpos/pos-core/fiscal-italy/rt-host'
import type { Till } from '@zoltpos/till/till'

const PROTOCOLS = ['epson_fp', 'custom_k3f', 'opos', 'simulator'] as const
const MODES = ['production', 'simulator'] as const

export type RtProtocol = (typeof PROTOCOLS)[number]
export type RtMode = (typeof MODES)[number]

export interface ItConfig {
  rtEnabled: boolean
  protocol: RtProtocol
  mode: RtMode
  host?: string
  port?: number
  token: string | null
  deviceName?: string
  descCols?: number
  timeoutMs: number
}

const protocolOf = (text: unknown) => PROTOCOLS.find((known) => known === text)

const modeOf = (text: unknown) => {
  const mode = textOf(text).trim().toLowerCase()
  return MODES.find((known) => known === mode)
}

/**
 * The simulator protocol wins over any stored mode. With a real protocol, a missing or unknown
 * mode means production.
 */
const resolveRtMode = (protocol: RtProtocol, mode: string | null): RtMode =>
  protocol === 'simulator' || modeOf(mode) === 'simulator' ? 'simulator' : 'production'

/**
 * Reads leading digits only, so "42 columns" gives 42; text that doesn't start with a number gives
 * undefined rather than NaN.
 */
const wholeNumber = (text: string | null) => {
  const number = Number.parseInt(text ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}

export function readItConfig(settings: Settings): ItConfig {
  const protocol = protocolOf(settings.get('rt.protocol')) ?? 'simulator'
  const { host, port } = parseRtHost(settings.get('rt.host'))
  // A port written with the host comes first. The stored one is used only when it is above zero,
  // so 0 or less counts as no port.
  const stored = wholeNumber(settings.get('rt.port')) ?? 0
  return {
    rtEnabled: settings.get('rt.enabled') === '1',
    protocol,
    mode: resolveRtMode(protocol, settings.get('rt.mode')),
    host,
    port: port ?? (stored > 0 ? stored : undefined),
    token: settings.secret('rt.token'),
    deviceName: settings.text('rt.device_name') || undefined,
    descCols: wholeNumber(settings.get('rt.desc_cols')),
    timeoutMs: 8000,
  }
}

/** What the settings screen sends; what it leaves out stays. */
export interface ItConfigInput {
  rtEnabled?: boolean
  mode?: string | null
  protocol?: string | null
  host?: string | null
  port?: string | number | null
  deviceName?: string | null
  token?: string | null
}

const TEXTS = {
  protocol: 'rt.protocol',
  host: 'rt.host',
  port: 'rt.port',
  deviceName: 'rt.device_name',
} as const

export function applyItConfig({ db, settings }: Pick<Till, 'db' | 'settings'>, input: ItConfigInput) {
  // An unknown mode is undefined here too and isn't stored. The protocol doesn't set the mode then
  // either, because that needs input.mode itself to be left out.
  const mode = input.mode === undefined ? undefined : modeOf(input.mode)
  const protocol = protocolOf(input.protocol)
  db.write(() => {
    if (input.rtEnabled !== undefined) settings.set('rt.enabled', Boolean(input.rtEnabled))
    if (mode) settings.set('rt.mode', mode)
    for (const [field, key] of Object.entries(TEXTS)) {
      const value = input[field as keyof typeof TEXTS]
      if (value !== undefined) settings.set(key, textOf(value))
    }
    // Nobody is shown the stored one, so an empty field doesn't mean "none".
    if (input.token) settings.setSecret('rt.token', input.token)
    // Whoever picks a real printer means to sell on it.
    if (input.mode === undefined && protocol) {
      settings.set('rt.mode', protocol === 'simulator' ? 'simulator' : 'production')
    }
  })
}

/**
 * The token is told only as present or not. Host and port are the stored texts, not the parsed
 * result that the printer is asked with.
 */
export function itConfigSnapshot(settings: Settings) {
  const { rtEnabled, mode, protocol } = readItConfig(settings)
  return {
    rtEnabled,
    mode,
    protocol,
    host: settings.text('rt.host'),
    port: settings.text('rt.port'),
    deviceName: settings.text('rt.device_name'),
    hasToken: Boolean(settings.get('rt.token')),
  }
}
