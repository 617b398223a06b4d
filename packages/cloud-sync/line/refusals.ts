import type { CloudAnswer } from '@zoltpos/till/cloud'

const ELSEWHERE = new Set([
  'home_fenced',
  'company_moving',
  'home_unreachable',
  'not_home',
  'placement_unavailable',
  'wrong_group',
])

/** Another server of the back office, or the same one a little later, would take it. */
export function isClusterRetry(answer: CloudAnswer): boolean {
  if (answer.ok) return false
  if (answer.status === 421) return true
  const [reason = ''] = answer.reason.split(':')
  return (answer.status === 503 || answer.status === 409) && ELSEWHERE.has(reason.trim())
}

/** Nobody has taken or refused it: a batch ends here, and it counts as no try. */
export const isOutOfReach = (answer: CloudAnswer): boolean => answer.status === 0 || isClusterRetry(answer)

/** Sending it again never helps. */
export function isPermanentRejection(answer: CloudAnswer): boolean {
  if (answer.ok || isClusterRetry(answer)) return false
  const { status, reason } = answer
  return (
    status >= 400 &&
    status <= 499 &&
    ![401, 403, 408, 425, 429].includes(status) &&
    !/payload_incomplete|payload_corrupt/.test(reason)
  )
}
