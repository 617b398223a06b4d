import { testCloud } from '@zoltpos/cloud-sync/line/testing'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { PeerEvent } from '@zoltpos/pos-core/events'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { HandClock } from '@zoltpos/runtime/clock'
import { testTill } from '@zoltpos/till/testing'
import { createLan, type LanOptions } from './lan'
import { createPeerFetch } from './peers/client'

const LOOPBACK = '127.0.0.1'
const KEY = 'ab'.repeat(32)

/** A till of one shop with its web server, on this machine's loopback address only. */
export async function shopTill({
  clock,
  name = 'Bar',
  company = 'company-1',
  key = KEY,
  ...options
}: { clock?: HandClock; name?: string; company?: string; key?: string } & Partial<LanOptions> = {}) {
  const cloud = testCloud()
  const till = testTill(openTestStore(), { cloud, ...(clock && { clock }) })
  const lan = createLan(till, {
    version: '2.0.0',
    primaryBase: 'https://cloud.test',
    bases: () => [],
    relayStarted: () => {},
    only: LOOPBACK,
    discoveryPort: 0,
    ...options,
  })
  till.peers = lan.door
  till.settings.set('restaurant_name', name)
  till.settings.set('cloud.company_id', company)
  till.settings.set('peer.secret', JSON.stringify({ k: key, c: company, t: null }))
  lan.key.load()
  await lan.startServer(till)
  // Also what is no answer to `ask`.
  return { till, cloud, lan, url: lan.urlOf(LOOPBACK), fetch: createPeerFetch(lan.sign) }
}

export type ShopTill = Awaited<ReturnType<typeof shopTill>>

/** As if each had heard the others' announcements. */
export function meet(tills: Pick<ShopTill, 'lan' | 'url'>[]) {
  for (const till of tills) {
    const others = tills.filter((other) => other !== till)
    till.lan.discovery.live = () => others.map(({ url }) => ({ id: url, urls: [url], answeredAt: 0 }))
  }
}

/** Table 5 with an order of one article on it. */
export function seat({ till }: ShopTill, orderId: string, price = 10) {
  till.db.write((tx) => {
    tx.prepare("INSERT OR IGNORE INTO rooms (id, name) VALUES ('room', 'Room')").run()
    tx.prepare("INSERT OR IGNORE INTO tables (id, room_id, name) VALUES ('table-5', 'room', '5')").run()
    tx.prepare(
      `INSERT INTO orders (id, type, status, table_id, total, created_at)
       VALUES (?, 'dine-in', 'in-progress', 'table-5', ?, ?)`,
    ).run(orderId, price, utcStamp(till.clock.now()))
    tx.prepare(
      "INSERT INTO order_items (id, order_id, product_name, qty, unit_price, status) VALUES (?, ?, 'Soup', 1, ?, 'sent')",
    ).run(`${orderId}-1`, orderId, price)
  })
}

/** What a till has told the others through the back office. */
export const toldOffice = ({ cloud }: ShopTill) =>
  cloud.asked.flatMap(({ path, body }) =>
    path === '/api/pos/peers/broadcast' ? (fieldsOf(body).events as PeerEvent[]) : [],
  )

/** For announcements that only the tills of one test hear; the system hands out none below 32768. */
export const ownUdpPort = () => 10_000 + (process.pid % 20_000)
