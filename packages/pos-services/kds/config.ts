/*
 * Turns loosely typed display settings into a KdsConfig, and carries that over to the back
 * office's form and to the device's own printer configuration. Bad or missing values get a default
 * instead of an error, and a printer without a usable address becomes null. Printers from either
 * side go through normalizePrinter, so that their fields have one form and order and can be
 * compared as JSON text.
 */
import { type Fields, fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import { type KdsConfig, type KdsPrinter, STATIONS } from '@zoltpos/pos-core/kitchen-display'
import type { PrinterConfig } from '@zoltpos/till/printer'

/** Reads what was stored, what the back office keeps or what the screen sends. */
export function normalizeKdsConfig(value: unknown): KdsConfig {
  const { stations, auto_print, printer, sound, volume } = fieldsOf(value)
  const named = Array.isArray(stations) ? stations.map(String) : []
  // Going through STATIONS gives its order and drops duplicates and unknown names. If nothing is
  // left, the kitchen is shown.
  const shown = STATIONS.filter((station) => named.includes(station))
  // The back office keeps the switch and the volume side by side.
  const { enabled, volume: level } = isRecord(sound) ? sound : { enabled: sound, volume }
  return {
    stations: shown.length ? shown : ['kitchen'],
    auto_print: auto_print === undefined || [true, 1, '1'].includes(auto_print as never),
    printer: normalizePrinter(isRecord(printer) ? printer : null),
    sound: { enabled: ![false, 0, '0'].includes(enabled as never), volume: volumeOf(level) },
  }
}

const volumeOf = (value: unknown) => {
  // Number() makes 0 of null and of an empty string, which would mute the sound, so both become
  // NaN and end at 80. Otherwise 130 gives 100 and '55.4' gives 55.
  const level = Math.round(Number(value === null || value === '' ? Number.NaN : value))
  return Number.isNaN(level) ? 80 : Math.min(100, Math.max(0, level))
}

const LINKS = ['tcp', 'usb', 'serial', 'printer'] as const

function normalizePrinter(printer: Fields | null): KdsPrinter | null {
  // A display reaches no Bluetooth printer.
  if (!printer || printer.interface === 'bluetooth') return null
  const link = LINKS.find((known) => known === printer.interface) ?? 'tcp'
  const address = addressOf(link, printer.address)
  if (!address) return null
  const width = Number(printer.width)
  return {
    interface: link,
    address,
    width: width === 32 || width === 58 ? 32 : width === 48 ? 48 : 42,
    dedicated: printer.dedicated === true,
  }
}

const addressOf = (link: string, address: unknown) =>
  link === 'tcp' ? normalizeTcpAddress(address) : String(address ?? '').trim()

const RAW_PORT = 9100

export function normalizeTcpAddress(address: unknown): string {
  const [host = '', port] = String(address ?? '')
    .trim()
    .replace(/^tcp:\/\//i, '')
    .split(':')
  // A port that isn't a whole number from 1 to 65535 gives way to RAW_PORT: 'grill:70000' gets
  // 9100, 'grill:0515' gets 515. Without a host the result is empty, and normalizePrinter then
  // answers null.
  const known = /^\d+$/.test(port ?? '') && Number(port) >= 1 && Number(port) <= 65_535
  return host && `tcp://${host}:${known ? Number(port) : RAW_PORT}`
}

/** As the back office keeps it. */
export const kdsConfigToWire = ({ stations, auto_print, printer, sound }: KdsConfig) => ({
  config: {
    stations,
    auto_print,
    printer: printer && { interface: printer.interface, address: printer.address, width: printer.width },
    sound: sound.enabled,
    volume: sound.volume,
  },
})

/** The device has one printer: the kitchen's. */
export function kdsPrinterFromConfig(config: PrinterConfig): KdsPrinter | null {
  if (config.type !== 'escpos' || !config.escpos) return null
  const { width } = config.escpos
  return normalizePrinter({ ...config.escpos, width: width === 32 || width === 48 ? width : 42 })
}

export function printerConfigFromKds(printer: KdsPrinter | null, current: PrinterConfig): PrinterConfig {
  if (!printer) return { type: 'none' }
  const known = current.type === 'escpos' ? current.escpos : undefined
  // The display's values win over the known ones, while other fields of the current ESC/POS
  // configuration survive.
  return { type: 'escpos', escpos: { ...known, ...printer, model: known?.model ?? 'EPSON' } }
}
