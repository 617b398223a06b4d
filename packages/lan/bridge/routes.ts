/*
 * Connects the bridge's work to the till's web server: two routes take a catalogue or an update
 * offer, and one hands out the installer. A catalogue takes two requests to the same path: the
 * first announces it and gets a question's number, the second brings the data with that number.
 */
import { existsSync } from 'node:fs'
import { mutationAllowed } from '../peers/scope'
import { BULK_BODY_LIMIT, type Routes, refuse, SMALL_BODY_LIMIT } from '../web/routes'
import { type BridgeTill, bridgeMemory } from './memory'
import { applyPeerCatalogue, awaitPeerCatalogue } from './push'
import { takeUpdateOffer } from './receive'

/** What a till takes from another one that reaches the internet, and what it gives. */
export const bridgeRoutes = (till: BridgeTill): Routes => ({
  'POST /peer/apply-catalog': {
    limit: BULK_BODY_LIMIT,
    async answer({ body }) {
      if (!mutationAllowed(till.peers.scope(), body.company_id)) return refuse(403, 'other_store')
      // A body without ok: true is the announcement; it carries no catalogue yet.
      if (body.ok !== true) return { json: { ok: true, question: awaitPeerCatalogue(till) } }
      try {
        await applyPeerCatalogue(till, body)
        return { json: { ok: true } }
      } catch (error) {
        till.log.error('[bridge] catalogue:', error)
        return refuse(500)
      }
    },
  },
  'POST /peer/apply-update': {
    limit: SMALL_BODY_LIMIT,
    answer: ({ body, client }) =>
      mutationAllowed(till.peers.scope(), body.company_id)
        ? takeUpdateOffer(till, body, client)
        : refuse(403, 'other_store'),
  },
  'GET /peer/app-installer': {
    answer() {
      const { published } = bridgeMemory(till)
      // The installer lies in a temporary folder and may be gone since it was published.
      if (!published || !existsSync(published.path)) return refuse(404)
      return { type: 'application/octet-stream', file: published }
    },
  },
})
