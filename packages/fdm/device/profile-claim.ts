/*
 * Asks the back office for the profile of this till and copies the answer into the local settings.
 * A claim moves from one request through a chain of checks to a single write that stores the
 * profile together with the done mark, after which the role is remembered. The automatic variant
 * wraps the same claim with guards read from settings, and records the time and outcome of its own
 * attempts there. A claim made directly skips those guards and leaves the attempt time alone.
 */
import { readSetting, writeSetting } from '@zoltpos/local-db/settings'
import type { Tx } from '@zoltpos/local-db/store'
import { ageMs } from '@zoltpos/pos-core/age'
import { type Fields, fieldsOf, isRecord, textOf } from '@zoltpos/pos-core/fields'
import { posIdOf, rememberRole } from '../role'
import type { FdmTill } from '../till'

type ClaimResult =
  | { status: 'assigned'; profile: Fields }
  | { status: 'choose'; choices: unknown[] }
  | { status: 'disabled' }
  | { status: 'error'; reason: string }

const DONE = 'cloud.profile_claim_done'
const TRIED_AT = 'cloud.profile_claim_at'
/**
 * Resolves to 'cloud.profile_claim_at_status', next to the time that it belongs to.
 */
const OUTCOME = `${TRIED_AT}_status`

/** Asks the back office which of the shop's fiscal tills this one is, and becomes it. */
export async function claimPosProfile(till: FdmTill, profileId?: string | null): Promise<ClaimResult> {
  const { db, settings, cloud } = till
  if (!cloud.token()) return { status: 'error', reason: 'network' }
  const answer = await cloud.request({
    method: 'POST',
    path: '/api/pos/profile/claim',
    body: {
      ...(profileId && { profile_id: profileId }),
      platform: process.platform === 'android' ? 'android' : 'desktop',
      local: {
        posId: posIdOf(db),
        terminalId: settings.text('fdm.terminalId').trim(),
        locked: settings.flag('fdm.sce_locked'),
      },
    },
    timeoutMs: 10_000,
  })
  // Status 0 counts as no answer at all, so it gives the same reason as a missing token.
  if (answer.status === 0) return { status: 'error', reason: 'network' }
  const { ok, reason, status, profile, choices } = fieldsOf(answer.json)
  // Both the HTTP result and a literal true in the body are needed. Without a reason text the HTTP
  // status stands in, so a bare 500 gives '500'.
  if (!answer.ok || ok !== true) return { status: 'error', reason: textOf(reason) || String(answer.status) }
  if (status === 'choose') return { status, choices: Array.isArray(choices) ? choices : [] }
  // An 'assigned' answer without a profile object also ends here, before anything is written.
  if (status !== 'assigned' || !isRecord(profile)) return { status: 'disabled' }
  // Settings and done mark go into one write: a mark without its profile would stop the automatic
  // claim for good.
  db.write((tx) => {
    applyProfile(tx, profile)
    writeSetting(tx, DONE, '1')
  })
  rememberRole(till)
  return { status, profile }
}

const GIVEN = {
  terminalId: 'terminal_id',
  vatNo: 'vat_no',
  estNo: 'est_no',
  drawer_id: 'drawer_id',
  drawer_name: 'drawer_name',
}

function applyProfile(tx: Tx, profile: Fields) {
  const own = posIdOf(tx)
  const serial = textOf(profile.pos_serial)
  writeSetting(tx, 'fdm.profile_id', textOf(profile.id))
  writeSetting(tx, 'fdm.profile_label', textOf(profile.label))
  writeSetting(tx, 'fdm.profile_kind', profile.kind === 'terminal' ? 'terminal' : 'pos')
  // The events that a till has signed carry its POS id for good.
  const isBound = readSetting(tx, 'fdm.sce_locked') === '1' && own && own !== serial.trim().toUpperCase()
  // The serial is trimmed and upper-cased for the comparison only. A locked till with id 'A1'
  // keeps it when given 'B2', while 'a1' counts as the same id. A locked till that has no id yet
  // still takes the serial.
  if (serial && !isBound) writeSetting(tx, 'fdm.posId', serial)
  // Without one, the machine's own id counts again.
  writeSetting(tx, 'fdm.deviceId', textOf(profile.device_id))
  // Empty values are skipped here, so what was set on the till survives a profile that leaves them
  // out, unlike the device id above, which is overwritten even with an empty text.
  for (const [name, given] of Object.entries(GIVEN)) {
    const value = textOf(profile[given])
    if (value) writeSetting(tx, `fdm.${name}`, value)
  }
}

const HOUR = 3_600_000

/** By itself until a claim succeeds: once an hour, once a day where the back office has no such profiles. */
export async function autoClaimPosProfile(till: FdmTill): Promise<ClaimResult | null> {
  const { settings, clock, cloud } = till
  if (settings.flag(DONE) || settings.text('fdm.profile_id') || !cloud.token()) return null
  const triedAt = settings.number(TRIED_AT, 0)
  // Only 'disabled' earns the long pause. If the last attempt was 90 minutes ago, its age is
  // 5,400,000 ms: past the hour after 'error' or 'choose', but well short of 86,400,000 after
  // 'disabled'.
  const pause = settings.get(OUTCOME) === 'disabled' ? 24 * HOUR : HOUR
  // A stored time of 0 means never tried, so the first call goes straight through.
  if (triedAt > 0 && ageMs(triedAt, clock.now()) < pause) return null
  const result = await claimPosProfile(till)
  // Taken after the answer, so the pause counts from the end of the attempt. If the claim throws,
  // neither setting changes and the next call may ask again.
  settings.set(TRIED_AT, String(clock.now()))
  settings.set(OUTCOME, result.status)
  return result
}
