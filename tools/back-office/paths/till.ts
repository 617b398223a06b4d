/*
 * Answers a till's housekeeping requests: health, settings, telemetry, print jobs and the database
 * key. Some paths give a fixed answer, others read or change the shop, and those for the key hand
 * the body to escrow and return its answer. What a till says of itself is filed under its token
 * from the x-pos-token header, while sharedSettings is one set for all tills.
 */
import { done, type Paths } from '../answers'
import type { Shop } from '../shop'

export const tillPaths: Paths = {
  'GET /api/health': () => ({ json: done }),
  'GET /api/cluster/route': ({ shop }) => ({ json: { ok: true, company_id: shop.company.id, nodes: [] } }),
  'GET /api/storeserver/discover': () => ({ json: { ok: true, servers: [] } }),
  'POST /api/pos/retire': () => ({ json: done }),
  'POST /api/pos/display/push': () => ({ json: done }),
  'GET /api/pos/update/critical': ({ shop }) => ({
    json: { ok: true, critical_version: shop.criticalVersion },
  }),
  'GET /api/pos/printer-config': ({ shop }) => ({ json: { ok: true, config: shop.printerConfig } }),
  'GET /api/diag/speedtest': ({ query }) => ({
    json: '0'.repeat(Math.min(Number(query.size) || 0, 4_000_000)),
  }),
  'POST /api/diag/speedtest': () => ({ json: done }),
  'POST /api/pos/telemetry': ({ shop, body, headers }) => {
    shop.received[`telemetry:${headers['x-pos-token']}`] = body
    return { json: done }
  },
  'POST /api/pos/settings/sync': ({ shop, body, headers }) => {
    const till = headers['x-pos-token'] ?? ''
    shop.tillSettings[till] = body.local as Record<string, string>
    // The newer ts wins for each key, and a key not seen before counts as 0. On a tie the stored
    // value stays, so sending the same settings again changes nothing.
    for (const [key, sent] of Object.entries(body.settings as Shop['sharedSettings'])) {
      if (sent.ts > (shop.sharedSettings[key]?.ts ?? 0)) shop.sharedSettings[key] = sent
    }
    // The answer holds the merged set, so a till also learns what others changed.
    return { json: { ok: true, settings: shop.sharedSettings, ...shop.enforcedSettings } }
  },
  'GET /api/pos/print-jobs/pending': ({ shop }) => ({ json: { ok: true, jobs: shop.printJobs } }),
  'POST /api/pos/print-jobs/:id/resolve': ({ shop, params: [id] }) => {
    shop.printJobs = shop.printJobs.filter((job) => job.id !== id)
    return { json: done }
  },
  'POST /api/pos/db-key': ({ escrow, body, headers }) =>
    escrow.answer('/api/pos/db-key', body, headers['x-pos-token']),
  'POST /api/pos/db-key/recovery': ({ escrow, body }) => escrow.answer('/api/pos/db-key/recovery', body),
  'POST /api/pos/db-key/recovery/:id/poll': ({ escrow, body, params: [id] }) =>
    escrow.answer(`/api/pos/db-key/recovery/${id}/poll`, body),
}
