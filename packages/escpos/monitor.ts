/*
 * Keeps a health record for each network printer and sends print jobs, over a lasting link to
 * dedicated printers and over a fresh connection to the others. configure builds the map of
 * watched entries; links report into it through follow, while checkNow polls the printers without
 * a link one after another. Both ways end in show, which emits the whole list if its JSON has
 * changed. Tickets for one printer wait their turn, and the counter printing holds polling back
 * while something is sent outside a link. After stop, no new check starts and nothing is emitted.
 */
import { msLeft } from '@zoltpos/pos-core/age'
import type { PrinterHealth } from '@zoltpos/pos-core/events'
import { type Clock, pause, type Stop } from '@zoltpos/runtime/clock'
import { inTurn } from '@zoltpos/runtime/memory'
import { within } from '@zoltpos/runtime/within'
import type { PrinterConfig, PrinterStation } from '@zoltpos/till/printer'
import { keyOf, parseTcpTarget, printerKey, type Source, sourceCandidates, type Target } from './address'
import type { CheckedResult, JobTimes } from './checked-job'
import { type LinkState, type PrinterLink, startLink } from './link'
import { readStatusOnce, sendChecked } from './one-connection'
import { faultOf, jobIds, paperNearEnd } from './status'
import { reach, sendEscPosTcp, wasRefused } from './tcp'

const CONNECT_MS = 2500
const ANSWERS_MS = 1200
const WAIT_FOR_CHECK_MS = 4000
/**
 * Two polls in a row must fail before a printer shows as offline; a poll that gets through sets
 * the count back to zero.
 */
const FAILURES_UNTIL_OFFLINE = 2
/**
 * A link that drops and is back within three seconds never shows as offline.
 */
const OFFLINE_GRACE_MS = 3000
/** How long a printer may be busy with another till. */
const BUSY_MS = 10_000
const AGAIN_MS = 250
/** Forgets the half line, with its size and its alignment. */
const START_ANEW = Uint8Array.of(0x1b, 0x40, 0x0a)

interface WatchedPrinter extends Target {
  key: string
  name: string | null
  role: 'main' | 'station'
  dedicated: boolean
}

/** The network printers that a till prints on, each once, however many stations share it. */
export function printerTargets(
  main: PrinterConfig,
  stations: readonly Pick<PrinterStation, 'name' | 'config'>[],
): WatchedPrinter[] {
  const found = new Map<string, WatchedPrinter>()
  const watch = (config: PrinterConfig, name: string | null, role: WatchedPrinter['role']) => {
    const escpos = config.type === 'escpos' ? config.escpos : undefined
    const target = escpos?.interface === 'tcp' ? parseTcpTarget(escpos.address) : null
    // Printers that aren't escpos over tcp, or whose address gives no target, are left out.
    if (!escpos || !target) return
    const dedicated = escpos.dedicated === true
    const known = found.get(keyOf(target))
    // The first entry keeps its name and role. A station at the main printer's address therefore
    // still shows as main without a name, and can only turn dedicated on, not off.
    if (known) known.dedicated ||= dedicated
    else found.set(keyOf(target), { ...target, key: keyOf(target), name, role, dedicated })
  }
  watch(main, null, 'main')
  for (const { name, config } of stations) watch(config, name.trim() || null, 'station')
  return [...found.values()]
}

export interface PrinterMonitor {
  /** Watches these printers and no others. */
  configure(targets: readonly WatchedPrinter[]): void
  list(): PrinterHealth[]
  statusOf(address: string): PrinterHealth | undefined
  isDedicated(address: string): boolean
  /** Throws when the printer can't be reached at all. */
  sendTicket(address: string, bytes: Uint8Array): Promise<CheckedResult>
  /** Sends without asking for the result; throws when the printer can't be reached. */
  sendRaw(address: string, bytes: Uint8Array): Promise<void>
  /** Asks every printer that has no line of its own. */
  checkNow(): Promise<void>
  stop(): void
}

interface Options {
  clock: Clock
  emit(list: PrinterHealth[]): void
  sources?(host: string): readonly Source[]
  times?: Partial<JobTimes>
}

interface Watched {
  target: WatchedPrinter
  health: PrinterHealth
  link: PrinterLink | null
  /** Runs while a link that broke may still come back unnoticed. */
  stopGrace: Stop | null
  failures: number
}

/**
 * A new entry has no fault, so a printer counts as well until a link or a check says otherwise.
 */
const unseen = (target: WatchedPrinter): Watched => {
  const { key, name, role, dedicated } = target
  const health = { key, name, role, dedicated, fault: null, nearEnd: false }
  return { target, health, link: null, stopGrace: null, failures: 0 }
}

/** Knows how the shop's network printers are, and sends them what is to be printed. */
export function createPrinterMonitor(options: Options): PrinterMonitor {
  const { clock, emit, sources = sourceCandidates, times } = options
  const nextJobId = jobIds()
  let watched = new Map<string, Watched>()
  let stopped = false
  // A count rather than a flag, since sends to different printers can overlap.
  let printing = 0
  let checking: Promise<void> | null = null
  let emitted = '[]'
  /** Printers whose last ticket broke off: they stand in the middle of a line. */
  const brokenOff = new Set<string>()
  // Tickets take their turn under the bare printer key and connections under "line to …". The keys
  // must differ: a ticket holds its own turn while it asks for the line, and with one key it would
  // wait for itself.
  const own = { db: brokenOff }
  /** One caller at a time; the drawer gets its turn while a ticket waits for another till. */
  const onLine = <T>(address: string, call: () => Promise<T>) =>
    inTurn(own, `line to ${printerKey(address)}`, call)

  // Sorted by key, so that the same printers configured in another order don't count as a change.
  const list = () =>
    [...watched.values()].map(({ health }) => health).sort((a, b) => a.key.localeCompare(b.key))

  function emitIfChanged() {
    const text = JSON.stringify(list())
    if (text === emitted || stopped) return
    emitted = text
    emit(list())
  }

  // Makes a new health object instead of writing into the old one, so a list handed out earlier
  // stays as it was. Without a third argument the paper warning is cleared.
  function show(entry: Watched, fault: PrinterHealth['fault'], nearEnd = false) {
    entry.health = { ...entry.health, fault, nearEnd }
    emitIfChanged()
  }

  const at = (address: string) => watched.get(printerKey(address) ?? '')

  function follow(entry: Watched) {
    const { target } = entry
    const onState = ({ online, fault, nearEnd }: LinkState) => {
      // Once release has cleared the link, its late reports are dropped. So is a report made
      // before startLink returns, which the wait at the end of follow makes up for.
      if (!entry.link) return
      if (online) {
        entry.stopGrace?.()
        entry.stopGrace = null
        show(entry, fault, nearEnd)
      } else waitForReturn(entry)
    }
    entry.link = startLink({
      target,
      clock,
      jobId: nextJobId,
      sources: () => sources(target.host),
      changed: onState,
      times,
    })
    // The wait starts along with the link, so a printer that never answers shows as offline after
    // three seconds instead of staying without a fault.
    waitForReturn(entry)
  }

  function waitForReturn(entry: Watched) {
    // A wait that already runs is kept: if the link breaks at 0 s and reports so again at 2 s, the
    // printer still shows as offline at 3 s.
    entry.stopGrace ??= clock.after(OFFLINE_GRACE_MS, () => {
      entry.stopGrace = null
      show(entry, 'offline')
    })
  }

  function release(entry: Watched) {
    entry.stopGrace?.()
    entry.stopGrace = null
    const { link } = entry
    // Cleared before the link is stopped, so that whatever it reports while stopping is ignored.
    entry.link = null
    link?.stop()
  }

  function configure(targets: readonly WatchedPrinter[]) {
    if (stopped) return
    const next = new Map<string, Watched>()
    for (const target of targets) {
      const { key, name, role, dedicated } = target
      const known = watched.get(key)
      // An entry lives on only while dedicated stays the same. If it changes, the printer is
      // watched in another way, so it gets a new entry with blank health and the old link is
      // closed.
      const entry = known?.target.dedicated === dedicated ? known : unseen(target)
      entry.target = target
      entry.health = { ...entry.health, name, role }
      next.set(key, entry)
    }
    // Compares entries, not keys, so one that was replaced under the same key counts both as gone
    // and as new.
    const gone = [...watched.values()].filter((entry) => next.get(entry.target.key) !== entry)
    const isNew = [...next.values()].some((entry) => watched.get(entry.target.key) !== entry)
    watched = next
    gone.forEach(release)
    for (const entry of watched.values()) if (entry.target.dedicated && !entry.link) follow(entry)
    emitIfChanged()
    if (isNew) void checkNow()
  }

  function checkNow(): Promise<void> {
    if (stopped || printing > 0) return Promise.resolve()
    // Callers that come during a round share its promise, so two rounds never overlap.
    checking ??= check().finally(() => {
      checking = null
    })
    return checking
  }

  // A printer takes one caller at a time, and a ticket matters more than a question.
  const mayAsk = () => !stopped && printing === 0

  async function check() {
    for (const entry of [...watched.values()]) {
      // Asked anew before each printer: those whose turn comes while something is being sent are
      // skipped in this round.
      if (!entry.target.dedicated && mayAsk()) await checkOne(entry)
    }
  }

  async function checkOne(entry: Watched) {
    const { target } = entry
    const isWatched = () => watched.get(target.key) === entry
    const terms = { sources, timeoutMs: CONNECT_MS, goesOn: mayAsk }
    // Errors come back as values, so that whenFree can look at a refusal and call again.
    const call = () => reach(target.key, terms).catch((error: Error) => error)
    const socket = await whenFree(target.key, call, (end) => wasRefused(end) && mayAsk())
    if (socket instanceof Error) {
      // The entry may have been replaced during the wait, or a ticket may have cut the call short;
      // neither counts as a failure of the printer.
      if (!isWatched() || !mayAsk()) return
      entry.failures++
      if (entry.failures >= FAILURES_UNTIL_OFFLINE) show(entry, 'offline')
      return
    }
    const { state, answered } = await readStatusOnce(socket, { clock, waitMs: ANSWERS_MS })
    if (!isWatched()) return
    entry.failures = 0
    // A printer that takes the connection but answers no query shows no fault and no paper
    // warning.
    show(entry, answered ? faultOf(state) : null, answered > 0 && paperNearEnd(state))
  }

  /** Calls a printer again that is busy with another till, unless it is known to be off. */
  async function whenFree<T>(address: string, call: () => Promise<T>, isBusy: (answer: T) => boolean) {
    // With no patience the first answer stands, so a ticket for a printer already shown as offline
    // fails without ten seconds of retries.
    const patienceMs = at(address)?.health.fault === 'offline' ? 0 : BUSY_MS
    const end = clock.now() + patienceMs
    for (;;) {
      const answer = await call()
      if (!isBusy(answer) || msLeft(end, patienceMs, clock.now()) === 0) return answer
      await pause(clock, AGAIN_MS)
    }
  }

  /** Keeps the checks away from the printers while something is sent. */
  async function whileSending<T>(send: () => Promise<T>): Promise<T> {
    // Raised before the wait below, because this is what makes a running round skip its remaining
    // printers.
    printing++
    try {
      if (checking) await within(clock, WAIT_FOR_CHECK_MS, checking)
      return await send()
    } finally {
      printing--
    }
  }

  async function sendOnOwnLine(address: string, bytes: Uint8Array): Promise<CheckedResult> {
    const call = () => onLine(address, () => sendOnce(address, bytes)).catch((error: Error) => error)
    // Calls again only if nothing was printed: the connection was refused, or the job went offline
    // before it began. Repeating a job that has begun could print part of a ticket twice.
    const result = await whenFree(address, call, (end) =>
      end instanceof Error ? wasRefused(end) : !end.ok && !end.begun && end.reason === 'offline',
    )
    const entry = at(address)
    if (result instanceof Error) {
      if (entry) {
        entry.failures = FAILURES_UNTIL_OFFLINE
        show(entry, 'offline')
      }
      throw result
    }
    if (entry) entry.failures = 0
    // A timeout leaves the shown health as it is; every other reason becomes the printer's fault.
    if (entry && result.ok) show(entry, null, result.nearEnd)
    else if (entry && !result.ok && result.reason !== 'timeout') show(entry, result.reason)
    return result
  }

  async function sendOnce(address: string, bytes: Uint8Array) {
    const socket = await reach(address, { sources })
    return sendChecked(socket, bytes, { clock, jobId: nextJobId(), times })
  }

  return {
    configure,
    list,
    statusOf: (address) => at(address)?.health,
    isDedicated: (address) => Boolean(at(address)?.link),
    sendTicket(address, bytes) {
      const key = printerKey(address) ?? ''
      // Taking turns also makes sure that brokenOff is read after the ticket before has updated
      // it.
      return inTurn(own, key, async () => {
        const job = brokenOff.has(key) ? Buffer.concat([START_ANEW, bytes]) : bytes
        const link = at(address)?.link
        const result = await (link ? link.sendTicket(job) : whileSending(() => sendOnOwnLine(address, job)))
        // Only success clears the mark. If the next ticket fails too, the one after it still
        // starts with START_ANEW.
        if (result.ok) brokenOff.delete(key)
        else if (result.begun && result.reason === 'offline') brokenOff.add(key)
        return result
      })
    },
    async sendRaw(address, bytes) {
      const link = at(address)?.link
      if (!link) {
        return onLine(address, () => whileSending(() => sendEscPosTcp(address, bytes, { sources })))
      }
      // The link tells of a failure by its result, so it is turned into the error that the
      // interface promises.
      if (!(await link.sendRaw(bytes))) throw new Error('offline')
    },
    checkNow,
    stop() {
      stopped = true
      for (const entry of watched.values()) release(entry)
    },
  }
}
