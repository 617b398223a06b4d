/*
 * Asks the module for its status and, when that fails, sorts the failure into a reason that tells
 * where to look. testFdm wraps fdmStatus and resolves with a failure object where fdmStatus
 * throws. The sorting relies on the FdmError's code and kind, and on the texts along the chain of
 * causes.
 */
import { FdmError, fdmErrorDetail, frMessageForCode } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { MessageItem } from '../event'
import type { FdmTill } from '../till'
import { clientFor, readConfig } from './config'

/** Asks the module how it is, with the settings as they stand. Throws like every call of it. */
export async function fdmStatus(till: FdmTill) {
  const config = readConfig(till)
  const { initialized, device, errors, warnings } = await clientFor(
    till,
    config,
    config.mode === 'simulator',
  ).status()
  // A module that answers but isn't initialised gives ok false without an error, and lacks then
  // joins its errors and warnings.
  return {
    ok: initialized === true,
    initialized: initialized === true,
    fdmId: device?.fdmId,
    bufferCapacityUsed: device?.bufferCapacityUsed,
    message: initialized ? 'FDM opérationnel' : 'FDM non initialisé',
    /** In the module's own words. */
    ...(!initialized && { lacks: [...(errors ?? []), ...(warnings ?? [])].map(textOf).join(' ; ') }),
  }
}

/**
 * An empty message falls back to the French text for its code.
 */
const textOf = ({ message, extensions }: MessageItem) => message || frMessageForCode(extensions?.code ?? '')

interface FdmTestFailure {
  ok: false
  reason: 'config' | 'refused' | 'timeout' | 'tls' | 'unreachable' | 'unknown'
  code?: string
  message?: string
  detail: string
}

export const testFdm = (till: FdmTill) => fdmStatus(till).catch(fdmTestFailure)

const OWN_SETTINGS = ['FDM_CONFIG_INCOMPLETE', 'FDM_INSECURE_AUTH', 'FDM_SDK_IN_PROD']
const TLS =
  /certificate|self[- ]signed|CERT_|ERR_TLS|ERR_SSL|SSL routines|tlsv1 alert|handshake|DEPTH_ZERO|UNABLE_TO_(GET|VERIFY)/i

/** Says what somebody has to look at: the settings, the certificates, the cable or the module. */
function fdmTestFailure(error: unknown): FdmTestFailure {
  // TLS trouble usually sits deeper in the chain than the error that was caught, so the texts of
  // the causes are searched too.
  const causes = causesOf(error)
  const isTls = TLS.test(causes)
  if (!(error instanceof FdmError)) {
    return { ok: false, reason: isTls ? 'tls' : 'unknown', detail: causes || messageOf(error) }
  }
  const { code, kind, message } = error
  const detail = fdmErrorDetail(error)
  // Tested before the kind, so that these codes point to the settings whatever kind the error has.
  if (OWN_SETTINGS.includes(code)) return { ok: false, reason: 'config', code, message, detail }
  if (kind === 'graphql') return { ok: false, reason: 'refused', code, message: detail, detail }
  if (kind !== 'network') return { ok: false, reason: kind, code, detail }
  // Both reasons have kind network; only the texts tell a certificate problem from a module that
  // can't be reached.
  return { ok: false, reason: isTls ? 'tls' : 'unreachable', code, detail: causes || detail }
}

const MOST_CAUSES = 6

/**
 * Joins message and code of each link, outermost first: a, caused by b with code c, gives a | b |
 * c. The limit of six also ends a chain that loops back on itself.
 */
function causesOf(error: unknown): string {
  const texts: string[] = []
  let link = error as { message?: unknown; code?: unknown; cause?: unknown } | undefined
  for (let count = 0; link && count < MOST_CAUSES; count++) {
    for (const text of [link.message, link.code]) if (typeof text === 'string' && text) texts.push(text)
    link = link.cause as typeof link
  }
  return texts.join(' | ')
}
