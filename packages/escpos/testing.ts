import type { PrinterHealth } from '@zoltpos/pos-core/events'
import type { Clock } from '@zoltpos/runtime/clock'
import { memoryLog } from '@zoltpos/runtime/log'
import { noPeers } from '@zoltpos/till/peers'
import type { EscPosConfig } from '@zoltpos/till/printer'
import { onTestFinished } from 'vitest'
import { type Condition, type PrinterStandIn, startPrinter } from '../../tools/devices/printer'
import { escposPrinter } from './escpos-printer'
import { createPrinterMonitor, printerTargets } from './monitor'
import { systemPrograms } from './program'

const TIMES_FASTER = 8

/** Real sockets need real time; this one only runs faster. */
const fastClock: Clock = {
  // Time told and time waited are scaled alike: a wait of 400 ms takes 50 real ones, in which
  // `now` moves on by 400.
  now: () => Date.now() * TIMES_FASTER,
  after(ms, step) {
    const timer = setTimeout(step, ms / TIMES_FASTER)
    return () => clearTimeout(timer)
  },
  every(ms, step) {
    const timer = setInterval(step, ms / TIMES_FASTER)
    return () => clearInterval(timer)
  },
}

/** A printer that stands on the network, and the till's way to it. */
export async function connectPrinter({
  condition = {},
  shared,
  ...config
}: Partial<EscPosConfig> & { condition?: Partial<Condition>; shared?: PrinterStandIn } = {}) {
  const device = shared ?? (await startPrinter())
  device.change(condition)
  // `config` is spread last, so a test can replace even the interface and the address.
  const escpos: EscPosConfig = { interface: 'tcp', address: device.address, ...config }
  const shown: PrinterHealth[][] = []
  const network = createPrinterMonitor({
    clock: fastClock,
    sources: () => [undefined],
    emit: (list) => shown.push(list),
  })
  const log = memoryLog()
  const printer = escposPrinter(escpos, {
    clock: fastClock,
    log,
    peers: noPeers,
    network,
    programs: systemPrograms,
    logo: async () => null,
  })
  // The monitor is stopped before its printer goes away. A shared printer stays open, since
  // another till of the same test may still use it; whoever started it closes it.
  onTestFinished(async () => {
    network.stop()
    if (!shared) await device.close()
  })
  return {
    device,
    network,
    printer,
    log,
    shown,
    watch: () => network.configure(printerTargets({ type: 'escpos', escpos }, [])),
  }
}

/**
 * Lines that aren't text appear as their kind, so a test sees where they stood among the texts.
 */
export const textOn = ({ tickets }: Pick<PrinterStandIn, 'tickets'>) =>
  tickets.map(({ lines }) =>
    lines.map((line) => (line.kind === 'text' ? line.runs.map(({ text }) => text).join('') : line.kind)),
  )
