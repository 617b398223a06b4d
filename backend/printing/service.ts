import type { PrintAnswer, PrinterConfig, PrinterDoor } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { loadPrinterConfig, loadPrinterStations, pickStationConfig } from './config'

/** One kind of printer. Its failures are answers. */
interface PrinterAdapter {
  print(lines: TicketLine[]): Promise<PrintAnswer>
  openDrawer(): Promise<PrintAnswer>
  reset(): Promise<PrintAnswer>
}

const absent = async () => ({ ok: false, reason: 'no_printer_configured' }) as const
const noPrinter: PrinterAdapter = { print: absent, openDrawer: absent, reset: absent }

function notBuilt(name: string): PrinterAdapter {
  const fail = async () => {
    throw new Error(`not built: ${name}`)
  }
  return { print: fail, openDrawer: fail, reset: fail }
}

function makeAdapterFor({ type, escpos, opos, k3f }: PrinterConfig): PrinterAdapter {
  if (type === 'escpos' && escpos) return notBuilt('EscPosAdapter')
  if (type === 'opos' && opos) return notBuilt('OposAdapter')
  if (type === 'k3f' && k3f) return notBuilt('K3fAdapter')
  return noPrinter
}

/** Names the printer in the log. */
const addressOf = ({ escpos, opos, k3f }: PrinterConfig) =>
  escpos?.address || opos?.deviceName || (k3f ? `k3f://${k3f.host}` : '—')

/** The till's printer and its stations, as they are stored. */
export function createPrinterService({ settings, log }: Pick<Till, 'settings' | 'log'>): PrinterDoor {
  let config = loadPrinterConfig(settings)
  let adapter = makeAdapterFor(config)

  const station = (target: Parameters<typeof pickStationConfig>[1]) =>
    pickStationConfig(loadPrinterStations(settings), target)

  // Nothing on the network, nothing to watch.
  function health() {
    const watched = [config, ...loadPrinterStations(settings).map((each) => each.config)]
    if (watched.some(({ type, escpos }) => type === 'escpos' && escpos?.interface === 'tcp')) {
      throw new Error('not built: PrinterMonitor')
    }
    return []
  }

  const door: PrinterDoor = {
    async print(lines) {
      const model = config.escpos?.model || '—'
      const size = `lines=${lines.length}`
      log.info(`[print] printReceipt type=${config.type} model=${model} iface=${addressOf(config)} ${size}`)
      const answer = await adapter.print(lines)
      if (answer.ok) log.info('[print] printReceipt OK')
      else log.error(`[print] printReceipt FAILED reason=${answer.reason} msg=${answer.message ?? ''}`)
      return answer
    },
    printOn: (other, lines) => makeAdapterFor(other).print(lines),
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
      adapter = makeAdapterFor(config)
    },
    health,
    checkHealth: async () => health(),
  }
  return door
}
