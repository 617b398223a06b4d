import { type AddressInfo, createServer, type Socket } from 'node:net'
import { loadPaper, type PaperLine } from './paper'

/** What is wrong with the printer, or odd about it. */
export interface Condition {
  paper: 'full' | 'low' | 'out'
  coverOpen: boolean
  /** Answers no question about its state. */
  silent: boolean
  /** Never says which job it has printed. */
  noJobNames: boolean
  /** Doesn't report changes by itself. */
  noReports: boolean
  /** Refuses every caller while it has one. */
  oneCaller: boolean
  /** Before it says that a job is printed. */
  slowMs: number
  /** The line breaks after so many more bytes. */
  breaksAfter: number | null
  /** Paper for so many more lines. */
  linesLeft: number | null
}

export interface Ticket {
  at: number
  lines: PaperLine[]
}

/** A receipt printer on the network, for development and tests. */
export interface PrinterStandIn {
  port: number
  address: string
  tickets: Ticket[]
  /** The ticket that is half out. */
  started(): PaperLine[]
  condition: Condition
  change(condition: Partial<Condition>): void
  /** How often the drawer was opened. */
  drawer: number
  /** Every connection that is open. */
  lines: Set<Socket>
  pullLine(): void
  /** Called on everything that somebody would see. */
  onChange(heard: () => void): void
  close(): Promise<void>
}

export const healthy: Condition = {
  paper: 'full',
  coverOpen: false,
  silent: false,
  noJobNames: false,
  noReports: false,
  oneCaller: false,
  slowMs: 0,
  breaksAfter: null,
  linesLeft: null,
}

const FIXED = 0x12

export async function startPrinter(): Promise<PrinterStandIn> {
  const heard: (() => void)[] = []
  const say = () => {
    for (const each of heard) each()
  }
  /** Who asked to be told of changes. */
  const reporting = new Set<Socket>()
  let asking: Socket | null = null
  /** What came while it couldn't print. */
  let held = Buffer.alloc(0)

  const isStopped = () => printer.condition.paper === 'out' || printer.condition.coverOpen
  const statusByte = (query: number) => {
    const { paper, coverOpen } = printer.condition
    const bits = {
      1: isStopped() ? 0x08 : 0,
      2: (coverOpen ? 0x04 : 0) | (paper === 'out' ? 0x20 : 0),
      3: 0,
      4: paper === 'full' ? 0 : paper === 'low' ? 0x0c : 0x6c,
    }[query]
    return FIXED | (bits ?? 0)
  }
  const report = () => {
    const { paper, coverOpen } = printer.condition
    const sensors = paper === 'full' ? 0 : paper === 'low' ? 0x03 : 0x0f
    return Buffer.from([0x10 | (isStopped() ? 0x08 : 0) | (coverOpen ? 0x20 : 0), 0, sensors, 0])
  }

  const paper = loadPaper({
    columns: 42,
    cut: (lines) => void printer.tickets.push({ at: Date.now(), lines }),
    drawer: () => void printer.drawer++,
    unknown: (bytes) => console.warn('[printer] unknown command', bytes),
    ask(question) {
      const socket = asking
      const { silent, noJobNames, noReports, slowMs } = printer.condition
      if (!socket || silent) return
      if ('job' in question && !noJobNames) {
        const answer = Buffer.from(`7"${question.job}\0`, 'latin1')
        setTimeout(() => socket.write(answer), slowMs)
      } else if ('report' in question && !noReports) {
        reporting.add(socket)
        socket.write(report())
      }
    },
  })

  function print(bytes: Buffer) {
    held = Buffer.concat([held, bytes])
    while (held.length > 0 && !isStopped()) {
      const line = held.indexOf(0x0a) + 1
      paper.print(held.subarray(0, line || held.length))
      held = held.subarray(line || held.length)
      // A question needs no paper.
      if (!line) continue
      const { linesLeft } = printer.condition
      if (linesLeft !== null) printer.condition.linesLeft = linesLeft - 1
      if (linesLeft === 1) printer.change({ paper: 'out', linesLeft: null })
    }
  }

  function receive(socket: Socket, chunk: Buffer) {
    const { breaksAfter, silent } = printer.condition
    const bytes = breaksAfter === null ? chunk : chunk.subarray(0, breaksAfter)
    asking = socket
    // Questions about its state are answered at once, also by a printer that can't print.
    for (let at = bytes.indexOf(0x10); at >= 0 && !silent; at = bytes.indexOf(0x10, at + 1)) {
      const query = bytes[at + 2] ?? 0
      if (bytes[at + 1] === 0x04 && query >= 1 && query <= 4) socket.write(Buffer.from([statusByte(query)]))
    }
    print(bytes)
    if (breaksAfter !== null) {
      printer.condition.breaksAfter = breaksAfter - bytes.length || null
      if (bytes.length === breaksAfter) printer.pullLine()
    }
    say()
  }

  const listen = () => new Promise<void>((listening) => server.listen(taken, '127.0.0.1', listening))
  const server = createServer((socket) => {
    if (printer.condition.oneCaller) {
      // Whoever was in the queue already.
      if (printer.lines.size > 0) return void socket.destroy()
      // It listens again as soon as its caller has gone.
      server.close(() => isOn && void listen())
    }
    printer.lines.add(socket)
    socket.on('data', (chunk) => receive(socket, chunk))
    socket.on('error', () => {})
    socket.on('close', () => {
      printer.lines.delete(socket)
      reporting.delete(socket)
    })
  })
  let taken = 0
  let isOn = true
  await listen()
  taken = (server.address() as AddressInfo).port

  const printer: PrinterStandIn = {
    port: taken,
    address: `tcp://127.0.0.1:${taken}`,
    tickets: [],
    started: () => paper.lines,
    condition: { ...healthy },
    change(condition) {
      const before = report()
      Object.assign(printer.condition, condition)
      const { silent, noReports } = printer.condition
      if (!silent && !noReports && !report().equals(before)) {
        for (const socket of reporting) socket.write(report())
      }
      if (held.length > 0 && !isStopped()) print(Buffer.alloc(0))
      say()
    },
    drawer: 0,
    lines: new Set(),
    pullLine() {
      for (const socket of printer.lines) socket.destroy()
      printer.lines.clear()
      held = Buffer.alloc(0)
    },
    onChange: (listener) => void heard.push(listener),
    async close() {
      isOn = false
      printer.pullLine()
      await new Promise((closed) => server.close(closed))
    },
  }
  return printer
}
