import { fieldsOf, numberOr, textOf, textOrNull } from '@zoltpos/pos-core/fields'
import {
  HOST_STATUSES,
  type HostStatus,
  type Permission,
  type RdpSession,
  type RdpState,
} from '@zoltpos/pos-core/remote-assistance'
import type { Till } from '@zoltpos/till/till'
import { dismissRdpConsentNotice, isRdpConsentNoticePending, isRdpEnabled, setRdpEnabled } from './consent'
import {
  grantOf,
  isRdpDecision,
  parsePendingResponse,
  planHostAction,
  pollIntervalMs,
  type RdpPending,
} from './pending'

export const isHostStatus = (value: unknown): value is HostStatus =>
  HOST_STATUSES.some((status) => status === value)

export type Tell = (status: HostStatus, detail?: string | null) => void

/** Shares the screen of this device. */
export interface ScreenHost {
  /** Ends what runs and starts for this session; says how it gets on until the next start or stop. */
  start(session: RdpSession, tell: Tell): void
  stop(): void
  /** Whether a technician can act, and not only watch. */
  takesInput(): boolean
  missingPermissions(): Permission[]
}

type Parts = Pick<Till, 'settings' | 'cloud' | 'clock' | 'events' | 'log'>

const STOP_AFTER_FAILURES = 3
/** What somebody here ended, also before a restart: the back office may not know it yet. */
const ENDED = 'rdp.ended_session'

/** Asks the back office for technicians' requests, and shares the screen for as long as the shop agrees. */
export function createAssistance(
  { settings, cloud, clock, events, log }: Parts,
  { platform, host }: { platform: NodeJS.Platform; host: ScreenHost },
) {
  let pending: Pick<RdpPending, 'requests' | 'grant'> = { requests: [], grant: grantOf({}) }
  let held: RdpSession | null = null
  let hostStatus: { status: HostStatus; detail: string | null } = { status: 'idle', detail: null }
  let online = false
  let failures = 0
  let polling = false
  let acts = 0
  let starts = 0
  /** The tablet's host has said something since its start. */
  let heard = false
  let stopTimer = () => {}
  const enabled = () => isRdpEnabled(settings)

  const state = (): RdpState => ({
    enabled: enabled(),
    platform,
    hostKind: platform === 'android' ? 'android' : 'embedded',
    online,
    requests: enabled() ? pending.requests : [],
    session: held && {
      request_id: held.request_id,
      technician_name: held.technician_name,
      technician_org: held.technician_org,
      until: held.until,
      decision: held.decision,
    },
    grant: pending.grant,
    host: { ...hostStatus, input: host.takesInput() },
    permissions: host.missingPermissions(),
    consentNotice: isRdpConsentNoticePending(settings),
  })
  const tellScreens = () => events.emit('rdp:state', state())

  function setHostStatus(status: HostStatus, detail: string | null = null) {
    if (status === hostStatus.status && detail === hostStatus.detail) return
    hostStatus = { status, detail }
    if (status === 'error') log.warn("[zoltrdp] partage d'écran :", detail)
    tellScreens()
  }

  function startHost(session: RdpSession) {
    held = session
    const start = ++starts
    heard = false
    setHostStatus('starting')
    // A window that closes late must not speak for the one that has taken its place.
    host.start(session, (status, detail) => start === starts && setHostStatus(status, detail))
  }

  function stopHost() {
    starts++
    if (held) host.stop()
    held = null
    setHostStatus('idle')
  }

  async function post(path: string, body: object) {
    const answer = await cloud.request({ method: 'POST', path: `/api/pos/rdp/${path}`, body })
    const told = fieldsOf(answer.json)
    return { ok: answer.ok && told.ok !== false, status: answer.status, told }
  }
  const reportEnd = (requestId: string | null, staffName: string | null) =>
    post('session/end', { request_id: requestId, staff_name: staffName })

  /** An answer that was on its way while somebody here decided knows nothing of the decision. */
  async function fetchPending(): Promise<RdpPending | null> {
    for (;;) {
      const before = acts
      const answer = await cloud.request({ path: '/api/pos/rdp/requests/pending', timeoutMs: 8_000 })
      if (before === acts || !answer.ok) return answer.ok ? parsePendingResponse(answer.json) : null
    }
  }

  async function poll() {
    if (polling) return
    polling = true
    try {
      const told = enabled() ? await fetchPending() : null
      if (!enabled()) {
        online = false
        pending = { ...pending, requests: [] }
        if (held) stopHost()
      } else if (told) {
        online = true
        failures = 0
        pending = told
        follow(told.session)
      } else {
        online = false
        failures++
        // Nobody could end it from outside any more.
        if (held && failures >= STOP_AFTER_FAILURES) stopHost()
      }
    } finally {
      polling = false
    }
    tellScreens()
  }

  function follow(listed: RdpSession | null) {
    const ended = fieldsOf(listed && settings.json(ENDED))
    const wasEnded = listed?.request_id === ended.request_id && listed?.room === ended.room
    if (listed && wasEnded) void reportEnd(listed.request_id, textOrNull(ended.staff_name))
    const polled = wasEnded ? null : listed
    const action = planHostAction(held, polled, enabled())
    if (action === 'stop') stopHost()
    else if (polled && action !== 'none') startHost(polled)
    // A command that came before the tablet's interface was there has reached nobody.
    else if (polled && platform === 'android' && !heard) startHost(polled)
    else if (polled) held = polled
  }

  function schedule() {
    stopTimer()
    const ms = pollIntervalMs(enabled(), failures)
    stopTimer = ms === null ? () => {} : clock.after(ms, () => void pollNow())
  }

  async function pollNow() {
    await poll().catch((error) => log.error('[zoltrdp]', error))
    schedule()
  }

  function endHere(staffName: string | null) {
    const session = held
    acts++
    if (session)
      settings.set(ENDED, { request_id: session.request_id, room: session.room, staff_name: staffName })
    stopHost()
    return session
  }

  return {
    state,
    /** The session for which the screen is shared. */
    session: () => held,

    start() {
      void post('host', { enabled: enabled() })
      void pollNow()
    },

    /** Before the till ends. The back office notices by itself. */
    stop() {
      stopTimer()
      if (held) host.stop()
    },

    async setEnabled(on: boolean) {
      setRdpEnabled(settings, on)
      if (!on) {
        pending = { ...pending, requests: [] }
        endHere(null)
      }
      const { ok } = await post('host', { enabled: on })
      void pollNow()
      return { ok: true, reported: ok } as const
    },

    dismissNotice() {
      dismissRdpConsentNotice(settings)
      return { ok: true } as const
    },

    async decide(answer: { id: string; decision: string; staffName?: string | null }) {
      const { id, decision, staffName } = fieldsOf(answer)
      if (!textOf(id) || !isRdpDecision(decision)) return { ok: false, reason: 'invalid' } as const
      const path = `requests/${encodeURIComponent(textOf(id))}/decide`
      const { ok, status, told } = await post(path, { decision, staff_name: textOrNull(staffName) })
      acts++
      pending = { ...pending, requests: pending.requests.filter((request) => request.id !== id) }
      await pollNow()
      return { ok, status, reason: textOrNull(told.reason) }
    },

    async endSession(by?: { staffName?: string | null }) {
      const staffName = textOrNull(fieldsOf(by).staffName)
      const session = endHere(staffName)
      const { ok } = await reportEnd(session?.request_id ?? null, staffName)
      await pollNow()
      return { ok }
    },

    async revokeGrant(by?: { staffName?: string | null }) {
      const { ok, told } = await post('grant/revoke', { staff_name: textOrNull(fieldsOf(by).staffName) })
      acts++
      await pollNow()
      return { ok, revoked: numberOr(told.revoked_grants, 0), ended: numberOr(told.ended_sessions, 0) }
    },

    /** The tablet's own host tells how it gets on. */
    nativeStatus(news: { status: string; detail?: string | null }) {
      const { status, detail } = fieldsOf(news)
      heard = true
      if (isHostStatus(status)) setHostStatus(status, textOrNull(detail))
      return { ok: true } as const
    },
  }
}

/** On the tablet the shell shares the screen itself; the interface carries the commands to it. */
export const nativeHost = ({ events }: Pick<Till, 'events'>): ScreenHost => ({
  start: (connect) => events.emit('rdp:native-host', { action: 'start', connect }),
  stop: () => events.emit('rdp:native-host', { action: 'stop' }),
  takesInput: () => true,
  missingPermissions: () => [],
})
