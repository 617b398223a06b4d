import { done, type Paths } from '../answers'

export const tillPaths: Paths = {
  'GET /api/health': () => ({ json: done }),
  'GET /api/storeserver/discover': () => ({ json: { ok: true, servers: [] } }),
  'POST /api/pos/retire': () => ({ json: done }),
  'POST /api/pos/me/sync': () => ({ json: done }),
  'GET /api/pos/peers': () => ({ json: { ok: true, states: [], events: [], max_event_id: 0 } }),
  'POST /api/pos/peers/broadcast': () => ({ json: done }),
  // The demo keeps no keys; it only takes them, so that the till stops asking.
  'POST /api/pos/db-key': () => ({ json: { ok: true, pos_id: 'demo' } }),
}
