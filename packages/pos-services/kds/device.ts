import { kdsConfigGet, kdsConfigSave } from '@zoltpos/cloud-sync/orders/kitchen-list'
import { ageMs } from '@zoltpos/pos-core/age'
import { isRecord } from '@zoltpos/pos-core/fields'
import type { KdsConfig, KdsPrinter } from '@zoltpos/pos-core/kitchen-display'
import type { PrinterConfig } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { kdsConfigToWire, kdsPrinterFromConfig, normalizeKdsConfig, printerConfigFromKds } from './config'

const CONFIG = 'kds.config'
const UNSENT = 'kds.config_dirty'
const CONFIG_EVERY_MS = 5 * 60_000

/**
 * How a kitchen display is set up: here, in its printer settings and in the back office. `usePrinter` makes a
 * configuration the device's own; `changed` hears of every change.
 */
export function createKdsDevice(
  till: Till,
  usePrinter: (config: PrinterConfig) => void,
  changed: () => void,
) {
  const { settings, clock, log } = till
  let askedAt = Number.NEGATIVE_INFINITY
  /** Rises with every change made here, so that an older answer can't undo it. */
  let edits = 0

  const currentPrinter = () => kdsPrinterFromConfig(till.printer.config())
  const config = (): KdsConfig => ({
    ...normalizeKdsConfig(settings.json(CONFIG)),
    printer: currentPrinter(),
  })

  function store(value: KdsConfig) {
    settings.set(CONFIG, { ...value, printer: currentPrinter() })
    changed()
  }

  /** Marked before it is sent: a display that is switched off meanwhile sends it after its next start. */
  async function send(): Promise<boolean> {
    settings.set(UNSENT, true)
    const sent = edits
    const { ok } = await kdsConfigSave(till, kdsConfigToWire(config()))
    if (ok && sent === edits) settings.set(UNSENT, false)
    return ok
  }

  /** Two-way: what was changed here goes first, else the back office's configuration counts. */
  async function sync() {
    askedAt = clock.now()
    if (settings.flag(UNSENT)) return send()
    const known = edits
    const answer = await kdsConfigGet(till)
    if (!answer.ok || known !== edits) return
    const kept = 'config' in answer.data ? answer.data.config : answer.data
    const wanted = isConfig(kept) ? normalizeKdsConfig(kept) : config()
    if (wanted.printer) adoptPrinter(wanted.printer)
    store(wanted)
    // Of a new display's printer it hasn't heard yet.
    if (!isConfig(kept) || (currentPrinter() && !wanted.printer)) await send()
  }

  // The back office doesn't keep whether the link is dedicated.
  function adoptPrinter(printer: KdsPrinter) {
    const current = currentPrinter()
    const dedicated = current?.address === printer.address && current.dedicated
    const wanted = { ...printer, dedicated }
    if (JSON.stringify(wanted) !== JSON.stringify(current)) {
      usePrinter(printerConfigFromKds(wanted, till.printer.config()))
    }
  }

  /** Somebody chose another printer in the printer settings of the device. */
  async function followPrinter() {
    if (settings.get(CONFIG) === null) return
    const { printer } = normalizeKdsConfig(settings.json(CONFIG))
    if (JSON.stringify(printer) === JSON.stringify(currentPrinter())) return
    edits++
    store(config())
    await send()
  }

  return {
    config,
    async keepInStep() {
      await followPrinter()
      if (ageMs(askedAt, clock.now()) <= CONFIG_EVERY_MS) return
      await sync().catch((error) => log.warn('[kds] config:', error))
    },
    /** Answers whether the back office took it. */
    save(value: unknown): Promise<boolean> {
      edits++
      const wanted = normalizeKdsConfig(value)
      if (isRecord(value) && 'printer' in value)
        usePrinter(printerConfigFromKds(wanted.printer, till.printer.config()))
      store(wanted)
      return send()
    },
  }
}

const isConfig = (value: unknown) =>
  isRecord(value) && ['stations', 'printer', 'sound', 'auto_print'].some((key) => key in value)
