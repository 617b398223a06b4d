import { type Fields, fieldsOf, isRecord, textOf } from '@zoltpos/pos-core/fields'
import type { CloudAnswer } from '@zoltpos/till/cloud'
import type { HttpAnswer } from './http'

/**
 * What an answer is worth. Another device may have got the back office's address, or a page stands in its place: only a
 * record is a success, and only one that doesn't say otherwise.
 */
export function answerOf(
  { ok, status, headers }: Pick<HttpAnswer, 'ok' | 'status'> & Partial<HttpAnswer>,
  json: unknown,
): CloudAnswer {
  if (ok && !isRecord(json)) return { ok: false, status: 0, reason: 'network_error' }
  const told = fieldsOf(json)
  if (ok && told.ok !== false) return { ok, status, json: told, headers }
  return { ok: false, status, reason: textOf(told.reason) || `http_${status}`, json, headers }
}

/**
 * Whether an answer is about these lists, of which an empty one may be left out. Some device that has got the back office's
 * address may answer everything with a record of its own, and the shop would lose all that it doesn't name.
 */
export const isAbout = (answer: Fields, ...lists: string[]): boolean =>
  answer.ok === true || lists.some((name) => Array.isArray(answer[name]))

/** As much of an answer as a queue goes by. */
export type Outcome = { ok: true } | Extract<CloudAnswer, { ok: false }>

const ELSEWHERE = new Set([
  'home_fenced',
  'company_moving',
  'home_unreachable',
  'not_home',
  'placement_unavailable',
  'wrong_group',
])

/** Another server of the back office, or the same one a little later, would take it. */
export function isClusterRetry(answer: Outcome): boolean {
  if (answer.ok) return false
  if (answer.status === 421) return true
  const [reason = ''] = answer.reason.split(':')
  return (answer.status === 503 || answer.status === 409) && ELSEWHERE.has(reason.trim())
}

/** Nobody has taken or refused it: a pass ends here, and it counts as no try. */
export const isOutOfReach = (answer: Outcome): boolean =>
  !answer.ok && ((answer.status === 0 && answer.reason !== 'no_answer') || isClusterRetry(answer))

/** Other rows may fare better: it isn't that nobody answers, that the till isn't known or that there is too much to do. */
export const isAboutRows = (answer: Outcome): answer is Extract<Outcome, { ok: false }> =>
  !answer.ok && !isOutOfReach(answer) && answer.status !== 401 && answer.status !== 429

/** Sending it again never helps. A page without a record comes from somebody else. */
export function isPermanentRejection(answer: Outcome): boolean {
  if (answer.ok || isClusterRetry(answer) || !isRecord(answer.json)) return false
  const { status, reason } = answer
  return (
    status >= 400 &&
    status <= 499 &&
    ![401, 403, 408, 425, 429].includes(status) &&
    !/payload_incomplete|payload_corrupt/.test(reason)
  )
}
