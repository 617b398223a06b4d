/*
 * Keeps the till's printer and its stations as JSON in the settings and checks them when reading.
 * A till whose own printer isn't set may fall back on its fiscal printer. A target without a
 * station gives null, and the caller then decides what prints.
 */
import { isSet } from '@zoltpos/escpos/families'
import type { Settings } from '@zoltpos/local-db/settings'
import { storedList, storedRecord } from '@zoltpos/local-db/stored-json'
import { fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import { parseRtHost } from '@zoltpos/pos-core/fiscal-italy/rt-host'
import type { PrinterConfig, PrinterStation, StationTarget } from '@zoltpos/till/printer'

export const savePrinterConfig = (settings: Settings, config: PrinterConfig) =>
  settings.set('printer.config', JSON.stringify(config))

export const savePrinterStations = (settings: Settings, stations: readonly PrinterStation[]) =>
  settings.set('printer.stations', JSON.stringify(stations))

/** The till's own printer. One that can't be read is none, so that the till goes on selling. */
export function loadPrinterConfig(settings: Settings): PrinterConfig {
  const stored = storedRecord(settings.get('printer.config'))
  // The stored type comes last and wins; with nothing readable stored, 'none' is left.
  const config = { type: 'none', ...stored } as PrinterConfig
  const pitch = /^[1-6]$/.test(settings.text('printer.k3f.pitch'))
    ? settings.text('printer.k3f.pitch')
    : undefined
  // The config's own pitch wins over the setting: '3' in the config and '2' in the settings give
  // '3'.
  if (config.type === 'k3f' && config.k3f && pitch) return { ...config, k3f: { pitch, ...config.k3f } }
  return (isSet(config) ? null : fiscalPrinter(settings, pitch)) ?? config
}

/** A shop without a ticket printer prints on its fiscal printer, where that one can. */
function fiscalPrinter(settings: Settings, pitch?: string): PrinterConfig | null {
  if (!settings.flag('rt.enabled') || settings.get('rt.protocol') !== 'custom_k3f') return null
  // A port within the host goes before 'rt.port'. Text that is no number gives NaN, which `port >
  // 0` below keeps out of the config.
  const { host, port = Number.parseInt(settings.text('rt.port'), 10) } = parseRtHost(settings.get('rt.host'))
  return host ? { type: 'k3f', k3f: { host, ...(port > 0 && { port }), ...(pitch && { pitch }) } } : null
}

/**
 * An entry of the wrong shape is dropped by itself; the other stations stay.
 */
export const loadPrinterStations = (settings: Settings): PrinterStation[] =>
  storedList(settings.get('printer.stations')).filter(isStation)

const TARGETS: unknown[] = ['kitchen', 'bar', 'receipt'] satisfies StationTarget[]

function isStation(value: unknown): value is PrinterStation {
  const { id, name, target, config } = fieldsOf(value)
  return typeof id === 'string' && typeof name === 'string' && TARGETS.includes(target) && isRecord(config)
}

/** The printer that serves a target; without one, the till's own prints. */
export const pickStationConfig = (
  stations: readonly PrinterStation[],
  target: StationTarget,
): PrinterConfig | null =>
  stations.find((station) => station.target === target && station.config.type !== 'none')?.config ?? null
