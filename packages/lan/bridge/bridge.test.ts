/*
 * Runs bridge rounds between several tills that talk over local web servers, with one of them
 * reaching the internet. The tills come from bridgeTill and learn of each other through meet; then
 * helpPeers or pushToPeers is called by hand, so no 30 s loop has to be waited for. What arrives
 * is read at the receiving till: its staged version, its products or its settings. The counts that
 * a push returns tell how many tills were found behind and how many took something.
 */
import { randomBytes } from 'node:crypto'
import { accepted } from '@zoltpos/cloud-sync/line/testing'
import { clearStaged } from '@zoltpos/updates/staged'
import { newUpdateServer, updatesOn } from '@zoltpos/updates/testing'
import { stagedUpdateVersion } from '@zoltpos/updates/updater'
import type { UpdateOptions } from '@zoltpos/updates/updates'
import { expect, onTestFinished, test, vi } from 'vitest'
import { meet, shopTill } from '../testing'
import { helpPeers, pushToPeers, stripRegisterSpecific } from './push'
import { bridgeRoutes } from './routes'

/**
 * The web server is started a second time because bridgeRoutes needs the finished till, with lan
 * and updates on it. The address is read after that restart, since the new server may listen on
 * another port.
 */
async function bridgeTill(os: NodeJS.Platform, version: string, options: Partial<UpdateOptions> = {}) {
  const shop = await shopTill({ version })
  const { updates } = updatesOn(os, options)
  updates.platform.appVersion = version
  const till = Object.assign(shop.till, { lan: shop.lan, updates })
  await shop.lan.stopServer()
  await shop.lan.startServer(till, bridgeRoutes(till))
  onTestFinished(() => shop.lan.stopServer())
  return { ...shop, till, url: shop.lan.baseUrl() }
}

test('a till without internet gets the newest version from one that has it, checked at each step', async () => {
  const server = await newUpdateServer()
  const file = randomBytes(300_000)
  server.publish({ version: '2.2.0', os: 'windows', file })
  const options = { api: server.api, keys: { [server.key.id]: server.key.publicKey } }
  const bridge = await bridgeTill('linux', '2.1.0', options)
  const old = await bridgeTill('win32', '2.0.0', options)
  const tablet = await bridgeTill('android', '2.0.0', options)
  meet([bridge, old, tablet])
  bridge.till.settings.set('bridge.mode', 'always')

  await helpPeers(bridge.till)
  await vi.waitFor(() => expect(stagedUpdateVersion(old.till.updates)).toBe('2.2.0'))
  // Both old tills still run 2.0.0, so they still count as outdated: total is 2. Neither takes the
  // offer: one has 2.2.0 staged already, the other isn't on Windows.
  expect(await pushToPeers(bridge.till)).toEqual({ data: 0, app: 0, total: 2 })

  // Windows couldn't start it, until it was repaired under the same number.
  const { updates } = old.till
  const { settings, clock } = updates
  const sha256 = settings.get('update.staged_sha256')
  clearStaged(updates)
  settings.set('update.last_abandoned', { version: '2.2.0', sha256, at: clock.now() })
  expect(await pushToPeers(bridge.till)).toMatchObject({ app: 0 })
  // Same version number, other bytes, so another SHA-256. The abandoned mark holds the old one and
  // no longer fits. helpPeers is needed here, as it asks for the release again before it pushes.
  file.fill(1)
  await helpPeers(bridge.till)
  await vi.waitFor(() => expect(stagedUpdateVersion(updates)).toBe('2.2.0'))

  // Signed by a till of the shop, but not by who makes the releases.
  const offer = {
    version: '2.3.0',
    sha256: 'ab'.repeat(32),
    size: 10,
    port: 80,
    channel: 'general',
  }
  // The offer passes the checks for system, form, channel and version (2.3.0 is newer than 2.0.0),
  // so the answer can name the missing signature.
  const answer = await bridge.lan.door.ask(`${old.url}/peer/apply-update`, { body: offer })
  expect(answer).toEqual({ ok: true, accepted: false, reason: 'release_signature_invalid' })
})

test('a till without internet gets the catalogue once, without what belongs to one register', async () => {
  const bridge = await bridgeTill('linux', '2.0.0')
  const offline = await bridgeTill('linux', '2.0.0')
  meet([bridge, offline])
  offline.cloud.online = () => false
  // A till counts as behind when it is offline and its revision differs from the bridge's, which
  // must not be empty.
  bridge.till.settings.set('cloud.master_rev', 'rev-2')
  const snapshot = {
    ok: true,
    company: { id: 'company-1', name: 'Shop' },
    categories: [{ id: 'pizza', name: 'Pizza' }],
    products: [{ id: 'margherita', category_id: 'pizza', name: 'Margherita', price: 8, vat_rate: 10 }],
  }
  bridge.cloud.reply = () => accepted(snapshot)
  const rounds = [await pushToPeers(bridge.till), await pushToPeers(bridge.till)]
  expect(rounds).toEqual([
    { data: 1, app: 0, total: 1 },
    { data: 0, app: 0, total: 0 },
  ])
  // The second round found nobody, though the offline till can't report rev-2 itself: the bridge
  // remembers having sent it.
  expect(offline.till.db.prepare('SELECT name, price FROM products').all()).toEqual([
    { name: 'Margherita', price: 8 },
  ])
  expect(offline.till.settings.get('cloud.last_sync_at')).toBeNull()

  // Changed there while the back office answers the till that asks for it.
  bridge.cloud.reply = () => {
    // The empty first request has opened a question at the offline till by now, so price 9 counts
    // as newer than the 8 in the answer and survives it.
    offline.till.db.write((tx) => tx.prepare('UPDATE products SET price = 9').run())
    return accepted(snapshot)
  }
  bridge.till.settings.set('cloud.master_rev', 'rev-3')
  expect(await pushToPeers(bridge.till)).toMatchObject({ data: 1 })
  expect(offline.till.db.prepare('SELECT price FROM products').all()).toEqual([{ price: 9 }])
})

test('the cashier is asked once whether other tills may be brought up to date', async () => {
  const bridge = await bridgeTill('linux', '2.1.0')
  const old = await bridgeTill('win32', '2.0.0')
  meet([bridge, old])
  // No mode is set, so it is "ask". The second call stops at the asked flag.
  await helpPeers(bridge.till)
  await helpPeers(bridge.till)
  const asked = bridge.till.events.sent.filter(({ name }) => name === 'bridge:outdated')
  expect(asked).toMatchObject([
    { args: [[{ url: old.url, version: '2.0.0', latest: '2.1.0', appOutdated: true }]] },
  ])
})

test('settings of one device stay with it', () => {
  // The first key has a 36-character device id after "pos." and goes, as does "peer."; "pos.theme"
  // belongs to the shop.
  const settings = {
    'pos.0f8fad5b-d9cb-469f-a165-70867728950e.lang': 'fr',
    'peer.secret': 'x',
    'pos.theme': 'dark',
  }
  expect(stripRegisterSpecific({ ok: true, printer_config: {}, settings })).toEqual({
    ok: true,
    settings: { 'pos.theme': 'dark' },
  })
})
