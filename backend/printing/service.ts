/*
 * Puts the till's main printer, its stations and the health monitor behind one object. The
 * configuration and its adapter are held in variables that a reload replaces together, so later
 * calls go to the new printer. Stations are read from the settings whenever they are needed and
 * get an adapter for the call. The monitor receives its list of printers only once watching has
 * begun, and again at each reload after that.
 */
import type { PrinterTools } from '@zoltpos/escpos/adapter'
import { addressOf, makeAdapterFor } from '@zoltpos/escpos/families'
import { logoMaker } from '@zoltpos/escpos/logo'
import { createPrinterMonitor, printerTargets } from '@zoltpos/escpos/monitor'
import { systemPrograms } from '@zoltpos/escpos/program'
import type { Stop } from '@zoltpos/runtime/clock'
import { startLoop } from '@zoltpos/runtime/loop'
import type { PrinterDoor, StationTarget } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { loadPrinterConfig, loadPrinterStations, pickStationConfig } from './config'

/**
 * Twenty seconds, used both as the delay before the first check and as the interval between
 * checks.
 */
const CHECK_MS = 20_000

export interface PrinterService extends PrinterDoor {
  /** From now on the till knows how its network printers are, before somebody prints. */
  watch(): Stop
}

/** The till's printer and its stations, as they are stored. */
export function createPrinterService(
  till: Pick<Till, 'settings' | 'clock' | 'events' | 'log' | 'peers'>,
): PrinterService {
  const { settings, clock, events, log, peers } = till
  const network = createPrinterMonitor({ clock, emit: (list) => events.emit('printer:health', list) })
  // One set of tools is shared by all adapters made here, so the main printer and the stations
  // report to the same network monitor.
  const tools: PrinterTools = { clock, log, peers, network, programs: systemPrograms, logo: logoMaker(log) }
  let config = loadPrinterConfig(settings)
  let adapter = makeAdapterFor(config, tools)
  let isWatching = false

  // Reads the stored stations on each call, so a saved change counts without a reload. Null means
  // that no station has a printer for the target.
  const station = (target: StationTarget) => pickStationConfig(loadPrinterStations(settings), target)

  function followPrinters() {
    if (isWatching) network.configure(printerTargets(config, loadPrinterStations(settings)))
  }

  const door: PrinterService = {
    async print(lines) {
      // Only the escpos type has its model logged; any other type, or a missing model, shows as a
      // dash.
      const model = (config.type === 'escpos' && config.escpos?.model) || '—'
      const size = `lines=${lines.length}`
      log.info(`[print] printReceipt type=${config.type} model=${model} iface=${addressOf(config)} ${size}`)
      const answer = await adapter.printReceipt(lines)
      if (answer.ok) log.info('[print] printReceipt OK')
      else log.error(`[print] printReceipt FAILED reason=${answer.reason} msg=${answer.message ?? ''}`)
      return answer
    },
    printOn: (other, lines) => makeAdapterFor(other, tools).printReceipt(lines),
    // A target without a station of its own falls back to the main printer, so its ticket is not
    // lost. Call serves first where that fallback is not wanted.
    async printAt(target, lines) {
      const other = station(target)
      return other ? door.printOn(other, lines) : door.print(lines)
    },
    serves: (target) => station(target) !== null,
    openDrawer: () => adapter.openDrawer(),
    reset: () => adapter.reset(),
    config: () => config,
    reload() {
      // A ticket that is being printed ends on the printer it began on.
      config = loadPrinterConfig(settings)
      adapter = makeAdapterFor(config, tools)
      followPrinters()
    },
    health: () => network.list(),
    async checkHealth() {
      await network.checkNow()
      return network.list()
    },
    watch() {
      // Has to be set before the next call, which does nothing while it is false.
      isWatching = true
      followPrinters()
      const step = () => network.checkNow()
      const stop = startLoop(
        { name: 'printer health', firstMs: CHECK_MS, everyMs: CHECK_MS, step },
        { clock, log },
      )
      // The loop is stopped before the monitor, so that no new round of checks begins on a monitor
      // already shut down.
      return () => {
        stop()
        network.stop()
      }
    },
  }
  return door
}
