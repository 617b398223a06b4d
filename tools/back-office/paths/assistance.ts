/*
 * Thin handlers that pass each call on to the shared `desk`, which holds all the state; a decision
 * that the desk doesn't take is answered with 409.
 */
import { textOrNull } from '@zoltpos/pos-core/fields'
import { done, type Paths, refuse } from '../answers'

export const assistancePaths: Paths = {
  'GET /api/pos/rdp/requests/pending': ({ desk }) => ({ json: desk.pending() }),
  'POST /api/pos/rdp/host': ({ desk, body }) => {
    // Only a literal true switches it on; a missing value counts as off.
    desk.setHost(body.enabled === true)
    return { json: done }
  },
  'POST /api/pos/rdp/requests/:id/decide': ({ desk, params: [id], body }) =>
    desk.decide(id, body.decision, textOrNull(body.staff_name)) ? { json: done } : refuse(409, 'expired'),
  'POST /api/pos/rdp/session/end': ({ desk, body }) => {
    desk.end(body.request_id)
    return { json: done }
  },
  'POST /api/pos/rdp/grant/revoke': ({ desk }) => ({ json: { ok: true, ...desk.revoke() } }),
}
