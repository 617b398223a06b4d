/*
 * Runs the real start sequence on temporary folders, with a clock that the test turns by hand, and
 * checks what a device registers, sends and logs. A second start on the same folder is a restart
 * with the data of the first, whose database is closed before. The mode is read only during a
 * start, so changing it takes such a restart. Where sending matters, a local back office records
 * the requests, and the test compares their paths.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { databaseOpener } from '@zoltpos/local-db/file/connection'
import { CHANNELS } from '@zoltpos/pos-core/channel-table'
import { handClock } from '@zoltpos/runtime/clock'
import { memoryLog } from '@zoltpos/runtime/log'
import { memoryEvents } from '@zoltpos/till/events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startBackOffice } from '../../tools/back-office/back-office'
import { createClockGuard } from '../device/clock-guard'
import { createRegistry } from '../ipc/registry'
import type { Host } from '../shell/host'
import { tabletHost } from '../shell/tablet'
import { sealingStorage } from '../shell/vault'
import { createMainWindow } from '../windows/main-window'
import { showFatalError, startTill } from './sequence'
import { steps } from './steps'

const MINUTE = 60_000

/** The start sequence of a real till, on a clock that the test turns. */
async function start(dataDir: string, env: NodeJS.ProcessEnv = {}, shell: Partial<Host> = {}) {
  const log = memoryLog()
  const registry = createRegistry(log)
  const clock = handClock()
  // The same on each start, so a later start on a folder can open what an earlier one sealed
  // there.
  const secret = Buffer.alloc(32, 7).toString('base64')
  const host: Host = {
    ...tabletHost({ env: { ZOLT_DATA_DIR: dataDir, ZOLT_SECRET_KEY: secret }, log, broadcast: () => {} }),
    ...shell,
  }
  // The addresses stay on this machine. What the test passes in env is spread last and wins, which
  // is how a test points the till at its own back office.
  const till = await startTill({
    host,
    registry,
    env: {
      ZOLTPOS_API_URL: 'http://127.0.0.1:9',
      ZOLTPOS_API_BACKUP_URL: 'http://127.0.0.1:9',
      ZOLT_UPDATE_API: 'https://127.0.0.1:9/api',
      ZOLT_LAN_ADDRESS: '127.0.0.1',
      ZOLT_LAN_PORT: '0',
      ...env,
    },
    run: async () => null,
    log,
    clock,
    events: memoryEvents(),
    clockGuard: createClockGuard({ env: {}, serverDate: async () => null }),
    mainWindow: createMainWindow(host, 'http://till/'),
    pageUrl: () => 'http://till/',
    guestPage: () => ({ url: 'http://till/', senderId: 2, leave: () => {} }),
  })
  // Runs after a failed test too. The till is null when the start ended in recovery, and a test
  // that restarts has already closed its database, so this may be a second close.
  onTestFinished(() => till?.db.close())
  return { till: till!, registry, log, clock }
}

const newFolder = () => mkdtempSync(join(tmpdir(), 'start-'))

/**
 * Mode and token are settings inside the database, so a first start has to create it. Only the
 * second start reads the mode and gets the env of the test.
 */
async function startAs(mode: 'pos' | 'kds', env?: NodeJS.ProcessEnv, token = '') {
  const dataDir = newFolder()
  const first = await start(dataDir)
  first.till.settings.set('device.mode', mode)
  first.till.settings.setSecret('pos_token', token)
  first.till.db.close()
  return start(dataDir, env)
}

test.each(['pos', 'kds'] as const)('in mode %s every channel has its handler', async (mode) => {
  const { registry } = await startAs(mode)
  // With an open database these four have no handler. The recovery's status channel is not in the
  // list, because it is registered before the database is tried.
  expect(Object.keys(CHANNELS).filter((channel) => !registry.has(channel))).toEqual([
    'db-recovery:start',
    'db-recovery:poll',
    'db-recovery:retry',
    'db-recovery:quit',
  ])
})

/** What a database says that finds no more room. */
function fullDisk(): unknown {
  const db = databaseOpener()(':memory:')
  // The one page allowed is taken by the database's own header and schema. The table needs a
  // second one, so the error comes from SQLite itself and is not an imitation.
  db.pragma('max_page_count = 1')
  try {
    return db.exec('CREATE TABLE sold (total REAL)')
  } catch (error) {
    return error
  }
}

test('a till with a full disk starts, and says in its calls why it can write nothing', async () => {
  const write = () => {
    throw fullDisk()
  }
  // This is the same array that startTill walks, so the added step runs first, and canWait lets
  // its failure pass. The shift at the end gives the other tests their list back.
  steps.unshift({ name: 'left by an earlier start', canWait: true, run: write })
  onTestFinished(() => void steps.shift())
  const { registry } = await start(newFolder())
  // The same error inside a call must come back as an answer with disk_full, not as a rejected
  // promise.
  registry.handle('db:receipts:create', write)
  expect(
    await registry.invoke('db:receipts:create', [], { sender: { id: 1 }, senderFrame: { url: '' } }),
  ).toEqual({
    ok: false,
    error: 'disk_full',
  })
})

// Each case names what the second start must work out from the rows below. The receipt paid for
// one soup, so settled holds {"soup":1}; the points belong to cem, although the order itself names
// dan.
test.each([
  ['who had what of it', "settled -> '$.qty'", '{"soup":1}'],
  ['whose points lower it', 'customer_id', 'cem'],
])('a till that comes from 1.1 with an open bill knows %s', async (_, column, known) => {
  const dataDir = newFolder()
  const left = await start(dataDir)
  // Written after the first start has done its steps, so only the second one can bring these rows
  // over. The sums agree: soup 4 and pie 6 make the total of 10, and the 4 paid are the receipt
  // for the soup.
  left.till.db.write((tx) => {
    for (const sql of [
      "INSERT INTO customers (id, name) VALUES ('cem', 'Cem'), ('dan', 'Dan')",
      "INSERT INTO orders (id, status, total, paid_amount, customer_id) VALUES ('o1', 'open', 10, 4, 'dan')",
      "INSERT INTO order_items (id, order_id, product_name, unit_price) VALUES ('soup', 'o1', 'Soup', 4), ('pie', 'o1', 'Pie', 6)",
      "INSERT INTO order_credits (order_id, kind, owner, points, euros) VALUES ('o1', 'points', 'cem', 20, 1)",
      `INSERT INTO receipts (id, order_id, receipt_number, payment_method, total, split_mode, split_lines)
       VALUES ('r1', 'o1', 1, 'cash', 4, 'items', '[{"order_item_id":"soup","qty":1}]')`,
    ])
      tx.prepare(sql).run()
  })
  left.till.db.close()
  const { till } = await start(dataDir)
  // A column cannot be bound as a parameter, so it goes into the text of the query. In SQLite the
  // arrow gives JSON as text, which is why a string is expected and not an object.
  expect(till.db.prepare(`SELECT ${column} AS known FROM orders`).get()).toEqual({ known })
})

test('a till that cannot even open its database on a full disk asks for room, not for a backup', async () => {
  const said: string[] = []
  // Only the two methods that showFatalError calls; exit does nothing here, so the test process
  // lives on.
  const host = { showError: async (_: string, text: string) => void said.push(text), exit: () => {} }
  await showFatalError(host as never, memoryLog(), fullDisk())
  expect(said).toEqual([expect.stringContaining('Il disco è pieno: libera spazio')])
  expect(said[0]).not.toContain('backup')
})

test('a kitchen display prints without waiting for tills that it never looks for', async () => {
  // The port is given on purpose: a kitchen display has to ignore it, since lanPeer is a job of
  // tills.
  const { till, clock } = await startAs('kds', { ZOLT_LAN_PORT: '8766' })
  const claim = till.peers.claim('printer 192.168.1.9:9100')
  await clock.advance(MINUTE)
  // If the claim is still open after the minute, the plain string wins the race, and the test
  // fails at once instead of hanging.
  expect(await Promise.race([claim, 'nothing yet'])).toMatchObject({ ok: true })
})

test('a till that cannot open its database answers for its recovery, and nothing else', async () => {
  const dataDir = newFolder()
  const { till } = await start(dataDir)
  till.db.close()
  // Same folder, but the storage now works with another key, so what the first start sealed cannot
  // be unsealed.
  const lost = await start(dataDir, {}, { secureStorage: sealingStorage(Buffer.alloc(32, 8)) })
  const known = [...Object.keys(CHANNELS), 'zuvo:clock-status', 'zuvo:api-fetch', 'zuvo:set-displays']
  expect(known.filter((channel) => lost.registry.has(channel))).toEqual([
    'app:version',
    'app:relaunch',
    'db-recovery:status',
    'db-recovery:start',
    'db-recovery:poll',
    'db-recovery:retry',
    'db-recovery:quit',
  ])
  // Had the steps run, they would have logged their lines about loops during the start. One single
  // line, even after ten minutes, shows that the start stopped at the recovery.
  await lost.clock.advance(10 * MINUTE)
  expect(lost.log.lines).toEqual([
    '[db] base locale illisible (key_unreadable, unseal_failed) : écran de récupération',
  ])
})

test('a kitchen display does no work of a till', async () => {
  const work = async (mode: 'pos' | 'kds', sign: string) => {
    const office = await startBackOffice()
    onTestFinished(() => office.close())
    // Each path once and sorted, because the number and order of requests depend on loops with
    // different periods.
    const asked = () => [...new Set(office.requests.map(({ path }) => path))].sort()
    const env = { ZOLTPOS_API_URL: office.url, ZOLTPOS_API_BACKUP_URL: office.url }
    const { clock, log } = await startAs(mode, env, office.token)
    // Turning the clock does not finish network work, so the sign is waited for in real time. The
    // twelve minutes after it give the loops of five minutes more rounds; the designs, due after
    // 30 s and then every six hours, get only their first.
    await clock.advance(3 * MINUTE)
    await vi.waitFor(() => expect(asked()).toContain(sign))
    await clock.advance(12 * MINUTE)
    return { asked: asked(), log: log.lines.join('\n') }
  }
  expect((await work('pos', '/api/sync/pull')).log).not.toContain('[kds]')
  const display = await work('kds', '/api/pos/kds/list')
  // The match is exact, so a till's job that slipped into this mode would show as one path too
  // many. The pull, which is the sign of a till, must be missing.
  expect(display.asked).toEqual([
    '/api/designs',
    '/api/diag/speedtest',
    '/api/health',
    '/api/pos/integrity/catalog',
    '/api/pos/kds/config',
    '/api/pos/kds/list',
    '/api/pos/rdp/host',
    '/api/pos/telemetry',
    '/api/pos/update/critical',
    '/api/storeserver/discover',
  ])
  // These two come first because skippedJobs keeps the order of the lists and the shared jobs
  // before them are filtered out.
  expect(display.log).toContain('[kds] mode écran cuisine — travaux de caisse coupés : peerKey, localBackup')
})

test('a till that becomes a kitchen display still sends what it sold', async () => {
  const office = await startBackOffice()
  onTestFinished(() => office.close())
  const dataDir = newFolder()
  const { till, registry } = await start(dataDir)
  till.settings.setSecret('pos_token', office.token)
  const call = (channel: string, argument: object) =>
    registry.invoke(channel, [argument], { sender: { id: 1 }, senderFrame: { url: '' } })
  // This start was not given the office's address, so the movement stays unsent in the database.
  await call('db:cash:add', { type: 'in', amount: 50 })
  await call('device:mode:set', { mode: 'kds' })
  till.db.close()

  // Now the mode is kds, and receiptsUpload, a job of tills, is skipped. The movement goes out
  // only because the step for a former till's outboxes finds something pending.
  const { clock } = await start(dataDir, { ZOLTPOS_API_URL: office.url, ZOLTPOS_API_BACKUP_URL: office.url })
  await clock.advance(MINUTE)
  await vi.waitFor(() => expect(office.requests.map(({ path }) => path)).toContain('/api/pos/cash-movement'))
})

test('a till that quits waits 4 s for its back office, not longer', async () => {
  const quit = vi.fn()
  const { till, registry, clock } = await start(newFolder(), {}, { quit })
  // Never settles, like a back office that does not answer, so only the time limit can end the
  // wait.
  till.sendAll = () => new Promise(() => {})
  const answer = registry.invoke('app:quit', [], { sender: { id: 1 }, senderFrame: { url: '' } })
  // 3900 ms lie just under the limit of 4 s; the 200 added below make 4100, just past it.
  await clock.advance(3900)
  expect(quit).not.toHaveBeenCalled()
  await clock.advance(200)
  expect(await answer).toEqual({ ok: true, result: { ok: true } })
  expect(quit).toHaveBeenCalledOnce()
})

test('a till with another shop’s token sends nothing there and takes nothing, until it is reset', async () => {
  const first = await startBackOffice()
  const next = await startBackOffice({ token: 'next-till' })
  onTestFinished(() => Promise.all([first.close(), next.close()]).then(() => {}))
  // Another company behind the address is what the till has to notice, as its database belongs to
  // the first one.
  next.change(({ company }) => {
    company.id = 'next'
  })
  const dataDir = newFolder()
  const begin = async ({ url, token }: typeof first) => {
    const { till, registry, clock } = await start(dataDir, {
      ZOLTPOS_API_URL: url,
      ZOLTPOS_API_BACKUP_URL: url,
    })
    const call = async (channel: string, ...args: unknown[]) => {
      // A refused call gives false, so a check on its result fails instead of reading an error as
      // data.
      const answer = await registry.invoke(channel, args, { sender: { id: 1 }, senderFrame: { url: '' } })
      return answer.ok && answer.result
    }
    await call('db:settings:set', 'pos_token', token)
    const pass = async (minutes: number) => {
      // Goes in pieces of 5 s with a turn of the event loop after each, so answers can come in
      // between the rounds: three minutes make 36 pieces.
      for (let s = 0; s < minutes * 60; s += 5) {
        await clock.advance(5_000)
        await new Promise(setImmediate)
      }
    }
    return { till, call, pass }
  }
  // Counts only requests that carry this office's token, each path once, in the order they first
  // came.
  const told = ({ requests, token }: typeof first) => [
    ...new Set(requests.filter(({ headers }) => headers['x-pos-token'] === token).map(({ path }) => path)),
  ]

  const own = await begin(first)
  await own.call('cloud:sync-now')
  expect(own.till.settings.get('cloud.company_id')).toBe(first.shop.company.id)
  // The 503 keeps the cash movement waiting, so the till changes shops with something unsent.
  // Calling mend lifts the fault.
  const mend = first.fault({ path: '/api/pos/cash-movement', status: 503 })
  await own.call('db:cash:add', { type: 'in', amount: 50 })
  own.till.db.close()

  const moved = await begin(next)
  await moved.pass(3)
  await vi.waitFor(() => expect(moved.till.cloud.shopFault()).toBe('other_shop'))
  await moved.call('cloud:flush-now')
  await moved.pass(3)
  // The pull shows the till whose office this is. Even a flush asked for by hand and three more
  // minutes add no other path under the new token.
  expect(told(next)).toEqual(['/api/sync/pull'])
  expect(moved.till.settings.get('cloud.company_id')).toBe(first.shop.company.id)
  // The reset is refused while work for the first shop is still unsent.
  expect(await moved.call('db:reset-local')).toMatchObject({
    ok: false,
    reason: 'other_shop',
    pending: { cancellations: 1 },
  })
  moved.till.db.close()

  mend()
  // Back at its own office, with the fault lifted, the till sends the movement and its pending
  // total falls to 0.
  const back = await begin(first)
  await back.pass(1)
  await vi.waitFor(() => expect(told(first)).toContain('/api/pos/cash-movement'))
  await vi.waitFor(async () => expect(await back.call('cloud:outbound-pending')).toMatchObject({ total: 0 }))
  back.till.db.close()

  const emptied = await begin(next)
  await vi.waitFor(() => expect(emptied.till.cloud.shopFault()).toBe('other_shop'))
  // An entry in the activity log does not hold the reset back as the cash movement did.
  await emptied.call('activity:log', { action: 'order.create' })
  expect(await emptied.call('db:reset-local')).toMatchObject({ ok: true })
  expect(told(next)).toEqual(['/api/sync/pull'])
  // The token is set again after the reset, and the sync that follows ties the emptied till to the
  // second company.
  await emptied.call('db:settings:set', 'pos_token', next.token)
  await emptied.call('cloud:sync-now')
  expect(emptied.till.settings.get('cloud.company_id')).toBe('next')
})
