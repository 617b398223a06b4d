/*
 * Starts real till processes and a back office on this machine and lets the tills share tables,
 * orders and payments over the local network. Tables are heard of through a till's event stream,
 * taken over with the payload found there and then paid or changed through calls. The first two
 * tills, bar and terrace, serve all tests, so orders and receipt numbers carry on from one test to
 * the next and the tests have to run in this order. The last test adds a till that is cut off from
 * the back office.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ownUdpPort } from '@zoltpos/lan/testing'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type BackOffice, startBackOffice } from '../tools/back-office/back-office'
import { buildAdoptPeerPayload, type PeerTable } from '../www/state/peer-tables'
import { newDataDir, startTill, type TillProcess } from './till'

vi.setConfig({ testTimeout: 60_000 })
const SOON = { timeout: 25_000, interval: 200 }

let office: BackOffice
let env: Record<string, string>
/**
 * The first two places belong to bar and terrace; later tills are added behind them and are ended
 * with the rest.
 */
const tills: TillProcess[] = []

/** A till of the demo shop; it hears only those of this test, on this machine. */
async function open(number: number) {
  const till = await startTill(newDataDir(), env)
  // The first till bears the shop's plain token, the others the token with their number behind it,
  // as in '-2'.
  await till.call('db:settings:set', 'pos_token', number === 1 ? office.token : `${office.token}-${number}`)
  await till.call('db:settings:set', 'register_name', `Till ${number}`)
  await till.call('cloud:sync-now')
  tills.push(till)
  return till
}

beforeAll(async () => {
  office = await startBackOffice()
  // Node reads the additional authority when a process starts, so the file has to be written
  // before the first till is opened.
  const authority = join(newDataDir(), 'office.pem')
  writeFileSync(authority, office.authority)
  env = {
    ZOLTPOS_API_URL: office.secureUrl,
    ZOLTPOS_API_BACKUP_URL: office.secureUrl,
    NODE_EXTRA_CA_CERTS: authority,
    ZOLT_APP_VERSION: '2.0.0',
    ZOLT_LAN_PORT: String(ownUdpPort()),
  }
  await open(1)
  await open(2)
  // Only what goes over the shop's own network counts here.
  office.fault({ path: '/api/pos/peers', status: 503 })
})
afterAll(async () => {
  // The till that the last test ends and starts again is in this list as well, so kill is called
  // on it a second time.
  await Promise.all(tills.map((till) => till.kill()))
  await office.close()
})

/** The tables that other tills hold, as the floor plan hears of them. */
function peerTables(till: TillProcess) {
  const tables = new Map<string, PeerTable | null>()
  const ended = new AbortController()
  const listen = async () => {
    const { body } = await fetch(`${till.base}/events?token=${till.token}`, { signal: ended.signal })
    let text = ''
    for await (const chunk of body!.pipeThrough(new TextDecoderStream())) {
      text += chunk
      // A chunk may end in the middle of a frame. What follows the last blank line is kept for the
      // next chunk: 'a', blank line, 'b' gives the frame 'a' and leaves 'b'.
      const frames = text.split('\n\n')
      text = frames.pop()!
      for (const frame of frames) {
        // The greeting ': ok' carries no JSON; it becomes an empty object, has no channel and is
        // passed over.
        const { channel, args } = JSON.parse(frame.replace(/^data: /, '').replace(/^: ok$/, '{}'))
        if (channel !== 'peer:events') continue
        // A later state of the same table replaces the earlier one, and its payload may be null.
        for (const { entity_id, payload } of args[0].states) tables.set(entity_id, payload)
      }
    }
  }
  // Ending the stream makes the reading fail, which would otherwise be an unhandled rejection.
  // Other failures are silent too and show only in that no table arrives.
  listen().catch(() => {})
  return { tables, end: () => ended.abort() }
}

/**
 * Opens an order for two guests at the table with this place in the list. Two pizzas at 7 make the
 * 14 that pay asks for.
 */
async function serve(till: TillProcess, at: number) {
  const table = (await till.call('db:tables:list'))[at]!
  const { id } = await till.call('db:orders:create', { type: 'dine-in', table_id: table.id, guests: 2 })
  const line = { order_id: id, product_id: 'pizza-margherita', product_name: 'Margherita' }
  await till.call('db:order-items:add', { ...line, qty: 2, unit_price: 7, vat_rate: 10 })
  return { id, table: table.id }
}

/** Takes the other till's order over, as a cashier does who taps the table. */
async function takeOver(till: TillProcess, table: string) {
  const { tables, end } = peerTables(till)
  // Tried again until the table is there; one that is known but has a null payload is not enough.
  const held = await vi.waitFor(() => {
    const found = tables.get(table)
    expect(found).toBeTruthy()
    return found!
  }, SOON)
  end()
  await till.call('db:orders:adopt-peer', buildAdoptPeerPayload(held, table))
  return held
}

const pay = (till: TillProcess, order_id: string) =>
  till.call('db:receipts:create', { order_id, total: 14, payments: [{ media: 'cash', amount: 14 }] })

const statusOf = async (till: TillProcess, id: string) => (await till.call('db:orders:get', id))?.status

test('one till pays what the other took, and the other closes its copy', async () => {
  const [bar, terrace] = tills as [TillProcess, TillProcess]
  const { id, table } = await serve(bar, 0)
  expect(await takeOver(terrace, table)).toMatchObject({ order_id: id, total: 14, guests: 2 })
  // The first receipt of the file. The next test expects number 2, so a payment added in between
  // would move it.
  expect(await pay(terrace, id)).toMatchObject({ receipt_number: 1 })
  // Before the table is closed there, and before this till has heard of it.
  expect(await pay(bar, id)).toEqual({ ok: false, reason: 'paid_elsewhere' })
  await terrace.call('db:orders:update', id, { status: 'closed' })
  await vi.waitFor(async () => expect(await statusOf(bar, id)).toBe('closed'), SOON)
})

test('a till that is busy for a moment is waited for: it may have taken the money', async () => {
  const [bar, terrace] = tills as [TillProcess, TillProcess]
  const { id, table } = await serve(bar, 0)
  await takeOver(terrace, table)
  expect(await pay(terrace, id)).toMatchObject({ receipt_number: 2 })
  // The process is frozen, not ended: its connections stay open but nobody answers. It goes on
  // after half a second, and the bar must not take the silence for a no.
  terrace.process.kill('SIGSTOP')
  setTimeout(() => terrace.process.kill('SIGCONT'), 500)
  expect(await pay(bar, id)).toEqual({ ok: false, reason: 'paid_elsewhere' })
})

test('a till that looked at a table before hears of every later dish, and keeps its own', async () => {
  const [bar, terrace] = tills as [TillProcess, TillProcess]
  const { id, table } = await serve(bar, 0)
  await takeOver(terrace, table)
  await bar.call('db:order-items:add', { order_id: id, product_name: 'Soup', unit_price: 5, qty: 1 })
  await terrace.call('db:order-items:add', { order_id: id, product_name: 'Beer', unit_price: 4, qty: 1 })
  for (const till of [terrace, bar]) {
    await vi.waitFor(async () => {
      // Taken over anew at each attempt, so that a dish that arrives late is still found. In the
      // end both hold 14 + 5 + 4 = 23 and three lines.
      await takeOver(till, table)
      expect(await till.call('db:orders:get', id)).toMatchObject({ total: 23, items: { length: 3 } })
    }, SOON)
  }
  // Both copies go, so that neither till keeps the table occupied.
  await terrace.call('db:orders:delete', id)
  await bar.call('db:orders:delete', id)
})

test('two tills that are asked to pay the same bill at the same moment write one receipt', async () => {
  const [bar, terrace] = tills as [TillProcess, TillProcess]
  // Five bills on five tables, because a race that goes well once shows little.
  const bills = await Promise.all([1, 2, 3, 4, 5].map((at) => serve(bar, at)))
  await Promise.all(bills.map(({ table }) => takeOver(terrace, table)))
  for (const { id } of bills) {
    // Neither waits for the other. Either may win, but exactly one answer has a receipt id and the
    // other is the refusal.
    const answers = await Promise.all([pay(bar, id), pay(terrace, id)])
    expect(answers.filter((answer) => 'id' in answer)).toHaveLength(1)
    expect(answers).toContainEqual({ ok: false, reason: 'paid_elsewhere' })
  }
})

test('a till without internet reaches the back office through another one', async () => {
  const cellar = await open(3)
  // Its key comes with the first look at the back office, a few seconds after the start.
  await vi.waitFor(async () => expect(await cellar.call('db:settings:get', 'peer.secret')).toBeTruthy(), SOON)
  await cellar.kill()
  // The same data directory keeps the key and the settings, while both ways to the back office now
  // lead to a port of this machine.
  const cut = await startTill(cellar.dataDir, {
    ...env,
    ZOLTPOS_API_URL: 'https://127.0.0.1:9',
    ZOLTPOS_API_BACKUP_URL: 'https://127.0.0.1:9',
  })
  tills.push(cut)
  const addresses = await Promise.all(tills.slice(0, 2).map((till) => till.call('net:info')))
  await vi.waitFor(async () => {
    const { online, relayPeer } = await cut.call('net:info')
    expect([online, addresses.some(({ serverBaseUrl }) => serverBaseUrl === relayPeer)]).toEqual([true, true])
  }, SOON)
  // The price changes only after the till was cut off, so the 99 can reach it only by way of
  // another till.
  office.change((shop) => {
    shop.products[0]!.price = 99
  })
  expect(await cut.call('cloud:sync-now')).toMatchObject({ ok: true })
  const products = await cut.call('db:products:list')
  expect(products.find(({ id }) => id === office.shop.products[0]!.id)).toMatchObject({ price: 99 })
})
