/*
 * Keeps the requests for remote assistance in memory and moves them from asking to an answer and,
 * if let in, to an end. A technician asks and looks, the shop lists what is pending and decides.
 * At most one session is open at a time, and a grant for the whole store lets new requests in
 * without a question. No timer runs: what is overdue is noticed when somebody next calls.
 */
import { randomBytes, randomUUID } from 'node:crypto'

interface Technician {
  name: string
  org: string
}

/**
 * Room and password are made with the request, but look and pending give them out only while it is
 * open.
 */
interface Asked extends Technician {
  id: string
  at: number
  state: 'asking' | 'denied' | 'open' | 'ended' | 'expired'
  decision?: string
  room: string
  password: string
}

const PATIENCE_MS = 120_000
const GRANT_MS = 4 * 3_600_000
const SESSION_MS = 3_600_000

export type Desk = ReturnType<typeof createDesk>

/** The back office's side of remote assistance, for one till: who asks, what the shop answered, which room is open. */
export function createDesk() {
  // Newest first.
  const asked: Asked[] = []
  let relay = ''
  let grant: { until: number; by: string | null } | null = null
  let accepts = false
  const iso = (at: number) => new Date(at).toISOString()
  const open = () => asked.find(({ state }) => state === 'open')
  // A grant that has run out may still be stored; it just no longer counts.
  const granted = () => grant !== null && grant.until > Date.now()

  function tidy() {
    // A request exactly 120 seconds old is still asking; one millisecond later it has expired.
    for (const one of asked)
      if (one.state === 'asking' && Date.now() - one.at > PATIENCE_MS) one.state = 'expired'
  }
  function admit(one: Asked, decision: string) {
    // The others end first. The other way round, this loop would end the new session as well.
    for (const other of asked) if (other.state === 'open') other.state = 'ended'
    Object.assign(one, { state: 'open', decision })
  }

  return {
    /** Address of the rooms, once there is one. */
    relayAt(url: string) {
      relay = url
    },
    /** Whether the till takes requests. */
    accepts: () => accepts,

    ask({ name, org }: Technician): string {
      const one: Asked = {
        id: randomUUID(),
        name,
        org,
        at: Date.now(),
        state: 'asking',
        room: randomUUID(),
        password: randomBytes(16).toString('base64url'),
      }
      asked.unshift(one)
      // With a grant given at 10:00, a request at 12:00 is open at once; one at 14:00 has to wait
      // for an answer.
      if (granted()) admit(one, 'approve_store_4h')
      return one.id
    },
    /** For the technician: how it stands, and the way in once the shop has agreed. */
    look(id: string) {
      tidy()
      const one = asked.find((other) => other.id === id)
      if (!one) return null
      const { state, room, password } = one
      return state === 'open' ? { state, room, password, signaling_url: relay } : { state }
    },
    // Without an open session both sides would be undefined and equal, so a missing room must be
    // turned down explicitly.
    opens: (room: unknown, password: unknown) =>
      open()?.room === room && open()?.password === password && room !== undefined,

    setHost(enabled: boolean) {
      accepts = enabled
      if (!enabled) for (const one of asked) if (one.state === 'open') one.state = 'ended'
    },
    // The seconds left are rounded up: a request made 30.5 seconds ago has 89.5 left and shows 90.
    pending() {
      tidy()
      const running = open()
      return {
        ok: true,
        requests: asked
          .filter(({ state }) => state === 'asking')
          .map(({ id, name, org, at }) => ({
            id,
            technician_name: name,
            technician_org: org,
            technician_role: 'technician',
            created_at: iso(at),
            expires_in: Math.ceil((at + PATIENCE_MS - Date.now()) / 1000),
          })),
        session: running && {
          request_id: running.id,
          technician_name: running.name,
          technician_org: running.org,
          decision: running.decision,
          until: iso(running.at + SESSION_MS),
          room: running.room,
          password: running.password,
          signaling_url: relay,
          ice: [],
        },
        grant: granted()
          ? { active: true, until: iso(grant!.until), granted_by: grant!.by }
          : { active: false },
      }
    },
    decide(id: string | undefined, decision: unknown, by: string | null): boolean {
      // Comes first, so that an answer after the two minutes finds nothing to decide and returns
      // false, as a second answer does.
      tidy()
      const one = asked.find((other) => other.id === id && other.state === 'asking')
      if (!one) return false
      if (decision === 'deny') one.state = 'denied'
      else admit(one, String(decision))
      if (decision === 'approve_store_4h') grant = { until: Date.now() + GRANT_MS, by }
      return true
    },
    end(id: unknown) {
      for (const one of asked) if (one.id === id && one.state === 'open') one.state = 'ended'
    },
    revoke() {
      // Counted before anything is cleared; afterwards both would be 0.
      const answer = { revoked_grants: granted() ? 1 : 0, ended_sessions: open() ? 1 : 0 }
      grant = null
      for (const one of asked) if (one.state === 'open') one.state = 'ended'
      return answer
    },
  }
}
