/*
 * Holds the state of a kitchen display and moves it on. Each poll fetches the list, lets the
 * ledger find what is new, queues that for the printer and sends a snapshot to the screen. What a
 * cook taps is checked against a fresh list, sent to the back office, and then applied here
 * without waiting for the next poll. The ledger, the moved statuses and the state are shared by
 * these paths, so the order of steps within a poll matters.
 */
import { kdsHistory, kdsListFor, kdsSetStatus } from '@zoltpos/cloud-sync/orders/kitchen-list'
import type { KdsConfig, KdsSnapshot, KdsTicket, TicketStatus } from '@zoltpos/pos-core/kitchen-display'
import type { PrinterConfig } from '@zoltpos/till/printer'
import type { Till } from '@zoltpos/till/till'
import { createKdsDevice } from './device'
import { type Arrival, firstSeen, parseLedger, planArrivals } from './ledger'
import { createKdsPrinting } from './printing'
import { isAsSeen, type Seen } from './seen'
import { isOpenTicket, normalizeTickets } from './ticket'

export type KdsAnswer = { ok: true } | { ok: false; reason: string }

export interface KdsHistory {
  ok: boolean
  reason?: string
  tickets: KdsTicket[]
  serverTime: string | null
  /**
   * By this device's clock, whereas serverTime is the back office's own.
   */
  receivedAt: number
}

/** A kitchen display: the shop's open tickets, moved on by the cooks and printed as they arrive. */
export interface KdsService {
  /** What the display does every few seconds. */
  step(): Promise<void>
  snapshot(): KdsSnapshot
  setStatus(ticketId: string, status: TicketStatus, seen?: Seen): Promise<KdsAnswer>
  history(hours?: number): Promise<KdsHistory>
  reprint(ticketId: string): Promise<KdsAnswer>
  config(): KdsConfig
  /**
   * The configuration counts here even when cloud is false; it is then sent again later.
   */
  saveConfig(value: unknown): Promise<{ ok: true; cloud: boolean }>
}

const LEDGER = 'kds.printed'

/** `usePrinter` makes a configuration the device's own. */
export function createKdsService(till: Till, usePrinter: (config: PrinterConfig) => void): KdsService {
  const { settings, clock, events, log } = till
  let ledger = parseLedger(settings.get(LEDGER))
  let polling: Promise<void> | null = null
  /** What the cooks moved while a poll was on its way: its answer doesn't know yet. */
  const moved = new Map<string, TicketStatus>()
  const state: Omit<KdsSnapshot, 'config' | 'printErrors'> = {
    tickets: [],
    lastOkAt: null,
    online: true,
    error: null,
    serverTime: null,
    receivedAt: null,
    firstSeen: {},
    arrivalSeq: 0,
    arrivals: [],
  }

  // The callbacks wrap emit because it is declared further down and needs both the device and the
  // printing.
  const { config, ...device } = createKdsDevice(till, usePrinter, () => emit())
  const isListed = (ticketId: string) => state.tickets.some(({ id }) => id === ticketId)
  const printing = createKdsPrinting(till, isListed, () => emit())
  const snapshot = (): KdsSnapshot => ({ ...state, printErrors: printing.errors(), config: config() })
  const emit = () => events.emit('kds:state', snapshot())

  /** The only station of this display, or null when it shows all. */
  const stationFilter = () => {
    const { stations } = config()
    return stations.length === 1 ? stations[0] : null
  }
  // Normalized first, since a station that isn't the bar counts as the kitchen and the filter must
  // see that value.
  const shown = (tickets: unknown) => {
    const { stations } = config()
    return normalizeTickets(tickets).filter(({ station }) => stations.includes(station))
  }

  const poll = () => {
    // Whoever asks during a poll gets the one under way, so two polls never work on the ledger at
    // once. It is cleared after a failure too, or every later call would get the same rejected
    // promise.
    polling ??= pollOnce().finally(() => {
      polling = null
    })
    return polling
  }
  const pollSoon = () => void poll().catch((error) => log.error('[kds]', error))

  async function pollOnce() {
    // What was moved before this had been accepted before the list is asked for. Only moves made
    // while waiting must be laid over the answer.
    moved.clear()
    const answer = await kdsListFor(till, stationFilter())
    if (!answer.ok) {
      const { status, reason } = answer
      // Status 0 means that no answer came. The tickets of the last good poll stay on the screen,
      // and the ledger isn't touched, so that a failure doesn't look like an empty list.
      state.online = status !== 0
      state.error = status === 401 || status === 403 ? 'not_approved' : reason || 'network_error'
      emit()
      return
    }
    const now = clock.now()
    // A ticket that the answer calls 'preparing' but that was served meanwhile becomes 'served'
    // and drops out here, before the ledger could take it for news.
    const tickets = shown(answer.data.tickets)
      .map((ticket) => ({ ...ticket, status: moved.get(ticket.id) ?? ticket.status }))
      .filter(isOpenTicket)
    // Comes before the state is filled, because firstSeen reads the ledger that this call renews.
    const arrivals = takeNew(tickets, now)
    const { server_time } = answer.data
    Object.assign(state, {
      tickets,
      online: true,
      error: null,
      lastOkAt: now,
      receivedAt: now,
      serverTime: typeof server_time === 'string' ? server_time : null,
      firstSeen: Object.fromEntries(tickets.map(({ id }) => [id, ledger.entries[id]?.at ?? now])),
    })
    // One ticket can bring two arrivals, added dishes and changed ones, but is named once. A poll
    // without news leaves the number and the last arrivals as they are.
    if (arrivals.length) {
      state.arrivalSeq++
      state.arrivals = [...new Set(arrivals.map(({ ticket }) => ticket.id))]
    }
    // Needs the new tickets in the state: this and the print queue both ask isListed, and would
    // otherwise drop the errors and the paper of tickets that have just come.
    printing.forgetUnlisted()
    emit()
    printing.start()
  }

  function takeNew(tickets: KdsTicket[], now: number): Arrival[] {
    const plan = planArrivals(ledger, tickets, now)
    const changed = JSON.stringify(plan.ledger) !== JSON.stringify(ledger)
    ledger = plan.ledger
    const { auto_print, printer } = config()
    try {
      // Queued before the ledger is stored: the other way round, a stop in between would leave
      // tickets that count as printed and are nowhere noted as missing. With printing switched off
      // the ledger still moves on, so switching it on later doesn't print the old list.
      if (auto_print && printer) printing.add(plan.arrivals)
      if (changed) settings.set(LEDGER, ledger)
    } catch (error) {
      log.error('[kds] ledger:', error)
    }
    return plan.arrivals
  }

  return {
    snapshot,
    config,
    async step() {
      await device.keepInStep()
      await poll()
    },
    async setStatus(ticketId, status, seen) {
      // Without seen there is nothing to compare. If the check gives no answer in time, the tap
      // still goes ahead as long as the display was online.
      const isSame = !seen || (await isAsSeen(till, ticketId, seen))
      // A display that was cut off may show what another one has served long ago.
      if (isSame === undefined && !state.online) return { ok: false, reason: 'offline' }
      if (isSame === false) {
        pollSoon()
        return { ok: false, reason: 'changed' }
      }
      const answer = await kdsSetStatus(till, ticketId, status)
      if (!answer.ok) {
        if (answer.status === 0) {
          Object.assign(state, { online: false, error: 'network_error' })
          emit()
        }
        return { ok: false, reason: answer.status === 0 ? 'offline' : answer.reason || 'error' }
      }
      // A poll already under way may bring the old status, and pollSoon would only join it; this
      // entry corrects its answer.
      moved.set(ticketId, status)
      state.tickets = state.tickets
        .map((ticket) => (ticket.id === ticketId ? { ...ticket, status } : ticket))
        .filter(isOpenTicket)
      emit()
      pollSoon()
      return { ok: true }
    },
    async history(hours = 24) {
      const answer = await kdsHistory(till, stationFilter(), hours)
      const receivedAt = clock.now()
      if (!answer.ok) {
        const reason = answer.status === 404 ? 'unsupported' : answer.status === 0 ? 'offline' : answer.reason
        return { ok: false, reason: reason || 'error', tickets: [], serverTime: null, receivedAt }
      }
      const { tickets, server_time } = answer.data
      return {
        ok: true,
        tickets: shown(tickets).filter((ticket) => !isOpenTicket(ticket)),
        serverTime: typeof server_time === 'string' ? server_time : null,
        receivedAt,
      }
    },
    async reprint(ticketId) {
      const ticket = state.tickets.find(({ id }) => id === ticketId)
      if (!ticket) return { ok: false, reason: 'not_found' }
      if (!config().printer) return { ok: false, reason: 'no_printer' }
      const since = firstSeen(Object.values(ledger.entries), ticket, clock.now())
      // Passes the ticket's own items array, not a copy: printing clears an earlier error only
      // when the arrival holds that very array, as a sign that the whole ticket was printed.
      await printing.reprint({ ticket, items: ticket.items, suite: false, since })
      const reason = printing.errors()[ticketId]
      return reason ? { ok: false, reason } : { ok: true }
    },
    async saveConfig(value) {
      const cloud = await device.save(value)
      // The tickets in the state were filtered by the stations chosen before.
      pollSoon()
      return { ok: true, cloud }
    },
  }
}
