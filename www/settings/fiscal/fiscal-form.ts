/*
 * Converts fiscal settings between the shell's answers and the text-based state of the form, for
 * Italy and for Belgium. The "From" functions fill gaps with defaults on loading, and the "Input"
 * functions trim and limit what was typed before it is sent. The remaining functions turn the
 * answers to connection tests into an outcome or text for the user. All of them are pure, so state
 * and calls to the shell stay with the caller.
 */
import type { Answer } from '../../shell/api'
import type { Translate } from '../../shell/i18n/translator'
import { isRtSimulated, rtRunMode } from '../../state/fiscal-device'
import { formatFiscalError, isFiscalErrorCode } from '../../state/fiscal-texts'
import type { Outcome } from '../../ui/notice'

type Told = Answer<'fdm:config:get'>
export type BelgianSettings = Told['be']

/**
 * The RtProtocol type is derived from this list, and italianFrom checks against it, so a new
 * protocol has to be added here to survive loading.
 */
const PROTOCOLS = ['custom_k3f', 'epson_fp', 'opos', 'simulator'] as const
export type RtProtocol = (typeof PROTOCOLS)[number]

export interface Italian {
  rtEnabled: boolean
  protocol: RtProtocol
  host: string
  port: string
  deviceName: string
  /** Nothing that is sold has fiscal value. */
  testOnly: boolean
}

export const ITALIAN: Italian = {
  rtEnabled: false,
  protocol: 'custom_k3f',
  host: '',
  port: '',
  deviceName: '',
  testOnly: true,
}

/**
 * A device that is off loads as test only, whatever mode is stored. Switching it on therefore
 * starts in test mode until somebody chooses otherwise.
 */
export function italianFrom(it: Told['it']): Italian {
  const protocol = PROTOCOLS.find((known) => known === it.protocol) ?? 'custom_k3f'
  return {
    rtEnabled: Boolean(it.rtEnabled),
    protocol,
    host: it.host ?? '',
    port: String(it.port ?? ''),
    deviceName: it.deviceName ?? '',
    testOnly: it.rtEnabled ? isRtSimulated(protocol, it.mode) : true,
  }
}

/**
 * testOnly is not sent as such; together with the protocol it becomes `mode`. The port remains a
 * string here.
 */
export const italianInput = ({ testOnly, ...it }: Italian) => ({
  rtEnabled: it.rtEnabled,
  protocol: it.protocol,
  mode: rtRunMode(it.protocol, testOnly),
  host: it.host.trim(),
  port: it.port.trim(),
  deviceName: it.deviceName.trim(),
})

/** What somebody types; the rest of the module's settings comes from the back office and is only shown. */
export interface Belgian {
  sceEnabled: boolean
  url: string
  auth: 'basic' | 'fdm' | 'none'
  username: string
  training: boolean
  dayChangeHour: string
}

export const BELGIAN: Belgian = {
  sceEnabled: false,
  url: '',
  auth: 'basic',
  username: 'POS',
  training: true,
  dayChangeHour: '5',
}

/**
 * An unknown login method becomes 'basic', and a module that is off loads with training on. The
 * hour uses `??`, so a stored 0 (midnight) stays "0" and only a missing one becomes "5".
 */
export const belgianFrom = (be: BelgianSettings): Belgian => ({
  sceEnabled: Boolean(be.sceEnabled),
  url: be.url ?? '',
  auth: be.auth === 'fdm' || be.auth === 'none' ? be.auth : 'basic',
  username: be.username || 'POS',
  training: be.sceEnabled ? Boolean(be.training) : true,
  dayChangeHour: String(be.dayChangeHour ?? 5),
})

/** Typed by hand and never shown again. An empty one leaves what is stored. */
interface Secrets {
  password: string
  sharedSecret: string
}

const LATEST_HOUR = 12

/**
 * The hour is forced into 0 to 12: "99" gives 12, while "" parses to NaN and gives 0. An empty
 * secret adds no key at all, because spreading '' yields nothing. The shared secret is trimmed,
 * but the password is sent exactly as typed, since spaces may belong to it.
 */
export const belgianInput = (be: Belgian, { password, sharedSecret }: Secrets) => ({
  sceEnabled: be.sceEnabled,
  mode: 'production',
  url: be.url.trim(),
  auth: be.auth,
  username: be.username.trim(),
  training: be.training,
  dayChangeHour: Math.min(Math.max(Number.parseInt(be.dayChangeHour, 10) || 0, 0), LATEST_HOUR),
  ...(password && { password }),
  ...(sharedSecret.trim() && { sharedSecret: sharedSecret.trim() }),
})

/** What the printer says of itself is for the technician, in its own language. */
export function rtTestOutcome(t: Translate, answer: Answer<'rt:test'> | null): Outcome {
  // A null answer counts as a failed test without a message and ends in the general failure text.
  const { ok = false, message } = answer ?? {}
  if (!ok) {
    // Not every variant of the answer has a code, hence the `in` check that narrows the type
    // first.
    const code = answer && 'code' in answer ? answer.code : undefined
    return { ok, text: message ? formatFiscalError(code, message) : t('printer.rt_test_fail') }
  }
  if (answer && 'simulated' in answer && answer.simulated) return { ok, text: t('printer.rt_test_simulated') }
  return { ok, text: t('printer.rt_test_ok'), detail: message }
}

/** Names a test server of the module's maker: ".../FDM01/graphql" is "FDM01". */
export const sdkServerName = (url: string) => /\/(FDM[^/]*)\//.exec(url)?.[1] ?? url

interface FdmReached {
  initialized: boolean
  fdmId?: string
  lacks?: string
}

/** The module answers. Until it is initialised it signs nothing, whatever the line is like. */
export function fdmReachedOutcome(t: Translate, { initialized, fdmId, lacks }: FdmReached): Outcome {
  // Starts the text in both cases: even a module that is not initialised has been reached, and the
  // user should see that the connection works.
  const reached = t('fiscaldev.be_test_ok', { id: fdmId || '—' })
  if (initialized) return { ok: true, text: reached }
  return {
    ok: false,
    text: `${reached}${t('fsc.not_init')}. ${t('fiscaldev.be_test_not_init')}`,
    ...(lacks && { detail: t('fiscaldev.be_test_err_detail', { detail: lacks }) }),
  }
}

/**
 * Reasons that have a translation of their own; each name completes a be_test_err_ key, so a new
 * entry needs a matching text.
 */
const REASONS = ['unreachable', 'tls', 'timeout', 'unknown'] as const

interface FdmTestAnswer {
  code?: string
  reason?: string
  message?: string
}

export function fdmTestFailureText(t: Translate, { code, reason, message }: FdmTestAnswer): string {
  const failed = t('fsc.fdm_fail')
  // The most specific explanation wins: first a known fiscal code, then the module's own words on
  // a refusal, then a known reason. "refused" is not among REASONS, so a refusal without a message
  // ends as the bare failure text, as does an unlisted reason.
  if (isFiscalErrorCode(code)) return `${failed} ${formatFiscalError(code, message)}`
  if (reason === 'refused' && message) return `${failed} ${message}${code ? ` (${code})` : ''}`
  const known = REASONS.find((name) => name === reason)
  return known ? `${failed} ${t(`fiscaldev.be_test_err_${known}`)}` : failed
}
