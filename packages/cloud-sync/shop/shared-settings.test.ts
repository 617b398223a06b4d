/*
 * Runs syncPosSettings against a scripted cloud, and once against the connected test back office,
 * to pin down which settings leave the till, which are taken, and with what time. Most tests store
 * values with a chosen time, script the reply, sync, and then look at the answer, the stored
 * values and the request body.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { startConnected } from '../../../tools/back-office/testing'
import { accepted, testCloud } from '../line/testing'
import { syncPosSettings } from './shared-settings'

/**
 * In whole seconds, the unit of ts in the exchange; the table holds an ISO text instead, hence the
 * factor 1000 in store.
 */
const AT = 1_800_000_000

function start() {
  const cloud = testCloud(() => accepted({ ok: true }))
  const till = testTill(openTestStore(), { cloud })
  // Writes the row directly, so that the test decides its updated_at.
  const store = (key: string, value: string, seconds = AT) =>
    till.db.write((tx) =>
      tx
        .prepare('INSERT OR REPLACE INTO settings (key, value, updated_at) VALUES (?, ?, ?)')
        .run(key, value, new Date(seconds * 1000).toISOString()),
    )
  // The body of the latest request, so it has to be called after the sync it is about.
  const sent = () =>
    cloud.asked.at(-1)?.body as { settings: Record<string, object>; local: Record<string, string> }
  return { cloud, till, store, sent }
}

test('the newer value wins, and the older till never passes it on as its own', async () => {
  const { cloud, till, store, sent } = start()
  store('theme', 'dark')
  store('receipt_footer', 'Ciao')
  // Theme arrives with the same second as the stored one, and a tie keeps what is here; the footer
  // is one second newer and wins.
  cloud.reply = () =>
    accepted({ settings: { theme: { v: 'light', ts: AT }, receipt_footer: { v: 'Hello', ts: AT + 1 } } })
  expect(await syncPosSettings(till)).toEqual(['receipt_footer'])
  expect([till.settings.get('theme'), till.settings.get('receipt_footer')]).toEqual(['dark', 'Hello'])
  expect(till.events.sent).toEqual([{ name: 'settings:changed', args: [['receipt_footer']] }])
  // The same reply again changes nothing, because the footer was stored with the time it came
  // with, AT + 1. That time is also what goes out, not the moment of the sync.
  expect(await syncPosSettings(till)).toEqual([])
  expect(sent().settings.receipt_footer).toEqual({ v: 'Hello', ts: AT + 1 })
})

test('what is changed here is newer than what it replaces, though a clock that was ahead had dated that', async () => {
  const { till, store, sent } = start()
  // The old value is dated a year ahead. Were the new one dated by today's clock, it would lose to
  // the old one on every other till, so it gets one second more than what it replaces.
  const nextYear = Math.floor(Date.now() / 1000) + 365 * 86_400
  store('theme', 'dark', nextYear)
  till.settings.set('theme', 'light')
  await syncPosSettings(till)
  expect(sent().settings.theme).toEqual({ v: 'light', ts: nextYear + 1 })
})

test("a new till's factory settings overwrite nothing", async () => {
  // A shared setting is sent only when its updated_at gives a time above zero.
  const { till, sent } = start()
  await syncPosSettings(till)
  expect(sent().settings).toEqual({})
})

test.each([
  ['pos_token', 'a'],
  ['cloud.company_id', 'a'],
  ['app_language', 'nl'],
  ['peer_sync_enabled', '1'],
  ['bridge.mode', 'always'],
  ['pos.cashier_code', '004'],
  ['smtp.password', 'a'],
  ['pos.idle_media_base64', 'file:///C:/Till/idle-cache/a.mp4'],
  ['floor.dirty_since', '2027-01-04 09:00:00.000'],
  ['update.current_version', '1.0.0'],
  ['rt.void_unknown.r1', '1'],
  ['fdm.open_sales', '[]'],
  ['fdm.client_key', 'a'],
  ['fdm.event_counter', '5'],
  ['printer.job_seq', '5'],
])('%s neither leaves the till nor comes from outside', async (key, value) => {
  const { cloud, till, store, sent } = start()
  store(key, value)
  const given = value.startsWith('file') ? value.replace('/a.', '/b.') : 'given'
  cloud.reply = () =>
    accepted({
      settings: { [key]: { v: given, ts: AT + 9 } },
      local: { [key]: given },
      enforced: { [key]: given },
    })
  expect(await syncPosSettings(till)).toEqual([])
  expect(till.settings.get(key)).toBe(value)
  // The key is given as an array, since a plain string with dots would be read as a nested path.
  expect({ ...sent().settings, ...sent().local }).not.toHaveProperty([key])
})

test('a value that nobody could have meant changes nothing else', async () => {
  const { cloud, till, store } = start()
  store('theme', 'dark')
  // Bad entries are skipped one by one: a null value, then a time beyond the year 9999. The
  // footer, not stored here yet, counts as older than AT and is still taken.
  cloud.reply = () =>
    accepted({
      settings: {
        theme: { v: null, ts: AT + 9 },
        currency: { v: 'CHF', ts: 1e20 },
        receipt_footer: { v: 'Hello', ts: AT },
      },
    })
  expect(await syncPosSettings(till)).toEqual(['receipt_footer'])
  expect(till.settings.get('theme')).toBe('dark')
})

test('two tills of a shop end up with the same settings, and with the devices that the back office prescribes', async () => {
  const { office, till } = await startConnected()
  office.change((shop) => {
    shop.sharedSettings = { theme: { v: 'light', ts: AT } }
    shop.enforcedSettings = { enforced: { 'printer.copies': '2' }, locked_groups: ['stations'] }
  })
  till.settings.set('scale.port', 'COM3')
  // Shared settings are taken before enforced ones, hence this order. The locked groups are stored
  // too, but not reported as changed.
  expect(await syncPosSettings(till)).toEqual(['theme', 'printer.copies'])
  expect(till.settings.json('sync.printer_locked_groups')).toEqual(['stations'])
  expect(office.shop.tillSettings[office.token]).toEqual({ 'scale.port': 'COM3' })
  // An empty list has to overwrite the stored one, or the groups would stay locked.
  office.change((shop) => {
    shop.enforcedSettings = { enforced: {}, locked_groups: [] }
  })
  await syncPosSettings(till)
  expect(till.settings.get('sync.printer_locked_groups')).toBe('[]')
})
