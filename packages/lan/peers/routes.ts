/*
 * Answers what tills ask of each other: greetings, state, kitchen tickets, payment claims, fiscal
 * data and requests to be relayed to the back office. Each route is wrapped in shared or guarded,
 * which compare the asker's company with scope() before the handler runs. Fiscal events and
 * relayed answers leave sealed with the shared key, so those handlers refuse when there is none.
 */
import { mainLastZForPeer, ownEventsForPeer, readCursors } from '@zoltpos/fdm/journal/peer-journal'
import { fieldsOf, textOf } from '@zoltpos/pos-core/fields'
import { utcStamp } from '@zoltpos/pos-core/time'
import { tellCooks } from '@zoltpos/pos-services/kitchen/cooks'
import { noteListRead } from '@zoltpos/pos-services/kitchen/displays'
import type { Till } from '@zoltpos/till/till'
import { BULK_BODY_LIMIT, type Route, type Routes, refuse, type WebAnswer, type WebAsk } from '../web/routes'
import type { Bell } from './bell'
import type { OrderClaims } from './claims'
import { forwardToCloud } from './cloud-proxy'
import type { Discovery } from './discovery'
import type { PeerKey } from './key'
import { buildLocalKdsTickets, bumpLines } from './kitchen'
import { mutationAllowed, sameStore } from './scope'
import { peerOpen, peerSeal } from './signing'
import { tillState } from './state'

const COOKED_WITHIN_MS = 2 * 3_600_000

interface PeerRoutesOptions {
  /** Under which this till announces itself. */
  id: string
  met: Discovery['met']
  version: string
  key: Pick<PeerKey, 'current'>
  /**
   * A function, like online and localAddress, so that each request sees the present value and not
   * the one from when the routes were built.
   */
  scope(): string
  /** Whether this till reaches the back office by itself. */
  online(): boolean
  claims: OrderClaims
  bell: Pick<Bell, 'heard'>
  /** The machine's own address that reaches the internet. */
  localAddress(): string | undefined
}

/** What the shop's tills ask of each other. The server has checked who asks; here it is checked for which company. */
export function peerRoutes(
  till: Till,
  { id, met, version, key, scope, online, claims, bell, localAddress }: PeerRoutesOptions,
): Routes {
  const { db, settings, cloud, clock } = till
  // Worked out anew at each call: at 20:00 it gives the stamp of 18:00.
  const counterSince = () => utcStamp(clock.now() - COOKED_WITHIN_MS)

  const shared = (answer: (ask: WebAsk) => WebAnswer): Route => ({
    answer(ask) {
      const company = ask.query.get('company_id')
      // An asker that names no company is let through. One that sends an empty company_id passes
      // only if this till has no company either.
      return company === null || sameStore(scope(), company) ? answer(ask) : refuse(403, 'other_store')
    },
  })
  const guarded = (answer: Route['answer'], limit?: number): Route => ({
    limit,
    // The body's company goes before the query's; GET routes rely on the query. Unlike shared, a
    // missing company is refused here, and so is everything while this till has no company itself.
    answer: (ask) =>
      mutationAllowed(scope(), ask.body.company_id ?? ask.query.get('company_id'))
        ? answer(ask)
        : refuse(403, 'other_store'),
  })

  return {
    'GET /peer/hello': shared(({ query, client }) => {
      const [till, port] = [query.get('till'), Number(query.get('port'))]
      // Only the port is taken from the asker's word; the host is the address the request came
      // from. A missing port becomes 0 and a garbled one NaN, and both fail the comparison, yet
      // the greeting is still answered.
      if (till && port > 0) met(till, `http://${client}:${port}`)
      return { json: { ok: true, till: id } }
    }),
    'GET /peer/state': shared(({ query }) => {
      // Splitting an empty text gives one empty entry, which the filter drops: '' becomes [] and
      // 'a,,b' becomes ['a', 'b'].
      const open = (query.get('open') ?? '').split(',').filter(Boolean)
      // version and online are what findProxyPeer in relay.ts looks at when it chooses a till to
      // relay through.
      return { json: { ok: true, ...tillState(till, open), company_id: scope(), version, online: online() } }
    }),

    'GET /peer/kds': shared(() => {
      noteListRead(till)
      return {
        json: {
          ok: true,
          pos_name: settings.text('restaurant_name') || 'Caisse',
          company_id: scope(),
          tickets: buildLocalKdsTickets(db, cloud.token() && cloud.online() ? undefined : counterSince()),
        },
      }
    }),
    'POST /peer/kds/bump': guarded(({ body }) => {
      // A refused bump goes out as ordinary JSON with a reason, not through refuse.
      return { json: bumpLines(till, body) ? { ok: true } : { ok: false, reason: 'changed' } }
    }),

    // Whoever is about to act on an order asks here, not only for its payment.
    'POST /peer/paying': guarded(({ body }) => {
      const orderId = textOf(body.order_id)
      // Whoever acts on it goes on from what the cooks have read.
      tellCooks(till, orderId)
      return { json: { ok: true, ...claims.answer(orderId, textOf(body.till), body.receipts) } }
    }),

    'POST /peer/news': guarded(() => {
      bell.heard()
      return { json: { ok: true } }
    }),

    // For the main till of a POS id, which reports what its terminals signed.
    'GET /peer/fdm-events': guarded(({ query }) => {
      const secret = key.current()
      // Checked before the page is read, since the events never leave unsealed.
      if (!secret) return refuse(503, 'no_peer_key')
      const page = ownEventsForPeer(till, query.get('pos_id') ?? '', readCursors(query.get('cursors')))
      return { json: { ok: true, company_id: scope(), enc: peerSeal(secret, page) } }
    }),
    'GET /peer/fdm-status': guarded(({ query }) => ({
      json: {
        ok: true,
        company_id: scope(),
        last_z_booking_date: mainLastZForPeer(till, query.get('pos_id') ?? ''),
      },
    })),

    'POST /peer/cloud-proxy': guarded(async ({ body }) => {
      const secret = key.current()
      const envelope = secret && peerOpen(secret, body.enc)
      // No key and an envelope that doesn't open get the same answer.
      if (!secret || !envelope) return refuse(400, 'bad_envelope')
      // Uses this till's own base and outgoing address, as the asker has no working way out.
      const relayed = await forwardToCloud(fieldsOf(envelope), cloud.base(), localAddress())
      if (!relayed.ok) return refuse(relayed.status, relayed.reason)
      // Sealed with the key that opened the request. send() in relay.ts opens the answer with the
      // key it sealed with, so reading the key again here could break the pair.
      return { json: { ok: true, enc: peerSeal(secret, relayed.answer) } }
    }, BULK_BODY_LIMIT),
  }
}
