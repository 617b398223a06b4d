/*
 * Drives the whole updater, from the check to the start of the installer, against a local server
 * and a machine that only records. A test publishes a release, calls a tick or a request by hand,
 * and moves the clock until that work is over. It then compares the recorded actions, the news
 * sent and the settings with what it expects. Time passes only when a test advances the clock, so
 * waits of minutes or days take moments.
 */
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { signRelease } from '../../tools/updates/sign'
import type { Published } from '../../tools/updates/update-server'
import { progressNow, updateConfig } from './config'
import { markStaged, stagedUpdate } from './staged'
import { AFTERNOON, newUpdateServer, updatesOn } from './testing'
import { installNow, offerPeerInstaller, startUpdates, updateTick } from './updater'

const MINUTE = 60_000
/**
 * 03:40, when an update may be installed although an old order is still open.
 */
const NIGHT = new Date(2027, 0, 4, 3, 40).getTime()
const file = Buffer.from('MZ the next version')

/** A till for which version 2.1.0 lies on the update server. */
async function offered(
  os: NodeJS.Platform,
  { now = AFTERNOON, ...release }: Partial<Published> & { now?: number } = {},
) {
  const server = await newUpdateServer()
  server.publish({ version: '2.1.0', file, filename: 'setup.exe', ...release })
  // Without this key no release could pass the signature check, since updatesOn knows none by
  // default.
  const keys = { [server.key.id]: server.key.publicKey }
  return { server, ...updatesOn(os, { api: server.api, keys }, now) }
}

/** Lets the work that waits for the disk or the network go on, and the clock with it. */
async function until(clock: { advance(ms: number): Promise<void> }, done: Promise<unknown>) {
  let over = false
  const end = () => {
    over = true
  }
  // Both outcomes end the loop. A rejection is not swallowed, because the promise itself is
  // returned and the caller sees it.
  done.then(end, end)
  // Small steps let timers that are set along the way, such as those of the countdown or of the
  // look for the splash window, fire in their turn.
  while (!over) await clock.advance(100)
  return done
}

test('an idle till downloads, counts down, starts the installer and ends', async () => {
  const { updates, clock, did, phases, folder, server, settings } = await offered('win32')
  await until(clock, updateTick(updates))
  // The server has its own names: win32 is asked for as windows, x64 as x86_64 and the general
  // channel as stable.
  expect(server.requests[0]).toBe(
    '/api/projects/zoltpos/check?current=2.0.0&os=windows&arch=x86_64&channel=stable',
  )
  expect(phases()).toEqual(['downloading', 'ready', 'installing'])
  await clock.advance(2000)
  // The order matters: the installer starts first because the splash needs its process id, and the
  // till quits last, when both are running.
  expect(did.map(([program]) => program)).toEqual([join(folder, 'setup.exe'), 'powershell.exe', 'quit'])
  expect(did[0]).toEqual([join(folder, 'setup.exe'), '--updated', '/S', '--force-run'])
  expect(settings.get('update.just_installed')).toBe('2.1.0')
  // What the screen says meanwhile travels in a file: a label in a command line could be a command.
  const config = JSON.parse(readFileSync(did[1]!.at(-1)!, 'utf8'))
  // 77 and 4242 are the ids that the fake platform gives to the till and to the program it starts.
  expect(config).toMatchObject({ version: '2.1.0', title: 'ZoltPOS', appPid: 77, installerPid: 4242 })
})

// Each row gives a change to the release, a fault on the line, and the reason expected in the
// news.
test.each([
  ['unsigned', { unsigned: true }, {}, 'release_signature_missing'],
  ['changed on the way', {}, { line: 'falsify' }, 'sha256_mismatch'],
  ['cut off', {}, { line: 'cut' }, 'response_aborted'],
] as const)('a release that is %s is never installed', async (_, release, fault, message) => {
  const { updates, clock, server, did, events } = await offered('win32', release)
  server.fault(fault)
  // The caller only learns that the download failed; the precise reason travels in the news.
  expect(await until(clock, installNow(updates))).toEqual({ ok: false, message: 'download_failed' })
  expect(events.sent.at(-1)?.args).toEqual([{ phase: 'error', version: '2.1.0', message }])
  expect([stagedUpdate(updates), did]).toEqual([null, []])
  // Only the broken connection is tried again: once the line is whole, the same request must
  // succeed, so the failure may leave nothing behind that blocks it.
  if (message !== 'response_aborted') return
  server.fault()
  expect(await until(clock, installNow(updates))).toEqual({ ok: true })
})

test('a file that was changed after its download is not started', async () => {
  const { updates, clock, folder, did, settings } = await offered('win32')
  // In night mode an afternoon tick downloads and stops there, which leaves time to change the
  // file.
  updates.settings.set('update.apply_mode', 'night')
  await until(clock, updateTick(updates))
  // Only the first two bytes change. The length stays the same, so stagedUpdate still accepts the
  // file and just the hash can tell.
  writeFileSync(join(folder, 'setup.exe'), Buffer.from(file).fill(1, 0, 2))
  expect(await until(clock, installNow(updates))).toEqual({ ok: false, message: 'sha256_mismatch' })
  // A file that fails this check is forgotten and deleted, so that it isn't tried again.
  expect([did, settings.get('update.staged_version')]).toEqual([[], ''])
  expect(existsSync(join(folder, 'setup.exe'))).toBe(false)
})

test('nothing is installed during a sale: not before, not during the countdown, not while a device answers', async () => {
  const { updates, clock, db, did, machine, events, openOrder } = await offered('win32')
  // An order that is open from the start doesn't prevent the download, only the installation.
  openOrder('lunch')
  await until(clock, updateTick(updates))
  expect(progressNow(updates).phase).toBe('ready')
  db.write((tx) => tx.prepare(`UPDATE orders SET status = 'closed'`).run())

  // Not awaited, because the next order has to arrive in the middle of the countdown, four seconds
  // in. The update then goes back to "ready".
  const interrupted = updateTick(updates)
  await clock.advance(4000)
  openOrder('dinner')
  await until(clock, interrupted)
  expect(events.sent.at(-1)?.args).toMatchObject([{ phase: 'ready' }])
  db.write((tx) => tx.prepare(`UPDATE orders SET status = 'closed'`).run())

  // No order is open now; quiet() alone holds the installation back.
  machine.busy = true
  await until(clock, updateTick(updates))
  expect(did).toEqual([])
  machine.busy = false
  await until(clock, updateTick(updates))
  // The installer and the splash. The quit would be a third entry, but it follows only when the
  // clock moves on.
  expect(did).toHaveLength(2)
})

test('at night an order that was forgotten keeps nobody from installing, one that is served does', async () => {
  const { updates, clock, did, db, openOrder } = await offered('win32', { now: NIGHT })
  // Last touched at 02:40, far outside the ten minutes that isServing looks back; the other order,
  // from 03:39, lies inside them.
  openOrder('forgotten', NIGHT - 60 * MINUTE)
  openOrder('served', NIGHT - MINUTE)
  await until(clock, updateTick(updates))
  expect(did).toEqual([])
  // The forgotten order stays open, so what follows shows that it doesn't count at night.
  db.write((tx) => tx.prepare(`UPDATE orders SET status = 'closed' WHERE id = 'served'`).run())
  await until(clock, updateTick(updates))
  expect(did).toHaveLength(2)
})

test('by hand means by hand, except for a critical update whose chosen time has come', async () => {
  const { updates, clock, did, settings, server } = await offered('win32')
  // With automatic updates off, only the critical version that was scheduled for one minute from
  // now can set a tick to work.
  settings.set('update.auto_enabled', false)
  settings.set('update.critical_version', '2.1.0')
  settings.set('update.critical_decided_for', '2.1.0')
  settings.set('update.critical_decision', 'scheduled')
  settings.set('update.critical_due_at', clock.now() + MINUTE)
  await updateTick(updates)
  // Before the chosen time the server isn't even asked.
  expect(server.requests).toEqual([])
  await clock.advance(MINUTE)
  await until(clock, updateTick(updates))
  expect(did).toHaveLength(2)
})

test('a server that does not answer is asked again after 50 minutes', async () => {
  // No server is started here, so the check fails and leaves one line in the log, which is what
  // the test counts.
  const { updates, clock, log } = updatesOn('linux')
  await updateTick(updates)
  // A tick after 49 minutes must stay silent; one minute later the pause is over.
  await clock.advance(49 * MINUTE)
  await updateTick(updates)
  const asked = () => log.lines.filter((line) => line.includes('check a échoué')).length
  expect(asked()).toBe(1)
  await clock.advance(MINUTE)
  await updateTick(updates)
  expect(asked()).toBe(2)
})

test('an installer that ran and left the old version is dropped the third time, and not fetched again that day', async () => {
  const { updates, clock, did, events, server } = await offered('win32')
  for (const attempt of [1, 2, 3]) {
    await until(clock, updateTick(updates))
    // The quit of this round is still to come, so only those of the earlier rounds are on the
    // list.
    expect(did.filter(([program]) => program === 'quit')).toHaveLength(attempt - 1)
    await clock.advance(5000)
    // The next start, still the old version.
    updates.installing = false
    // The platform still reports 2.0.0 although 2.1.0 was noted as just installed, and that counts
    // as a failed installation.
    const stop = startUpdates(updates)
    await clock.advance(5000)
    stop()
    expect(events.sent.at(-1)?.args).toMatchObject([{ phase: 'error', message: 'install_failed' }])
  }
  // The first two failures are only counted; the third reaches MOST_FAILURES, clears the staged
  // update and notes the version as abandoned.
  expect(stagedUpdate(updates)).toBeNull()
  await clock.advance(60 * MINUTE)
  await until(clock, updateTick(updates))
  // All three attempts used one download, and an hour later the abandoned version is not fetched
  // again. After the day has passed it is, which makes two.
  expect(server.requests.filter((path) => path.startsWith('/files/'))).toHaveLength(1)
  await clock.advance(24 * 60 * MINUTE)
  await until(clock, updateTick(updates))
  expect(server.requests.filter((path) => path.startsWith('/files/'))).toHaveLength(2)
})

test('an installer that the system never starts rests for a day after the third try', async () => {
  const { updates, clock, machine, events, server } = await offered('win32')
  machine.startFails = 'spawn EACCES'
  // Sixty ticks over ten hours, of which only three may lead to a try.
  for (let minute = 0; minute < 600; minute += 10) {
    await until(clock, updateTick(updates))
    await clock.advance(10 * MINUTE)
  }
  const tries = () =>
    events.sent.filter(({ args: [news] }) => (news as { message?: string }).message === 'spawn EACCES').length
  expect([tries(), server.requests.filter((path) => path.startsWith('/files/')).length]).toEqual([3, 1])
  expect(updateConfig(updates).goesOn).toBe(false)
  machine.startFails = ''
  // A day later the version is no longer held back, and this time the start succeeds.
  await clock.advance(24 * 60 * MINUTE)
  await until(clock, updateTick(updates))
  expect(updates.settings.get('update.just_installed')).toBe('2.1.0')
})

test('an installer that was given up is taken once it is repaired under the same number', async () => {
  const file = Buffer.from('MZ broken')
  const { updates, clock, machine, settings } = await offered('win32', { file })
  machine.startFails = 'spawn EACCES'
  // Three failed starts in a row are enough; no time has to pass between them.
  for (const _ of [1, 2, 3]) await until(clock, updateTick(updates))
  await clock.advance(60 * MINUTE)
  await until(clock, updateTick(updates))
  // The hash is still that of the abandoned file, so an hour later nothing is staged.
  expect(stagedUpdate(updates)).toBeNull()
  // Written into the buffer that was published, with the same length and the same version. Only
  // the hash differs, and that is what lets wasAbandoned answer false within the day.
  file.write('MZ mended')
  machine.startFails = ''
  await clock.advance(60 * MINUTE)
  await until(clock, updateTick(updates))
  expect(settings.get('update.just_installed')).toBe('2.1.0')
})

test('who wants an update while somebody is served gets it when the till is free, whatever the mode', async () => {
  const { updates, clock, did, settings, db, openOrder } = await offered('win32')
  settings.set('update.auto_enabled', false)
  const asked = installNow(updates)
  // Waits for the countdown to begin, so that the order comes after the request.
  while (updates.news.last().phase !== 'installing') await clock.advance(100)
  openOrder('lunch')
  expect(await until(clock, asked)).toEqual({ ok: false, message: 'till_busy' })
  // The order is still open, so this tick installs nothing. The wish outlives the refusal: once
  // the order is closed, a tick carries it out although automatic updates are off.
  await until(clock, updateTick(updates))
  expect(did).toEqual([])
  db.write((tx) => tx.prepare(`UPDATE orders SET status = 'closed'`).run())
  await until(clock, updateTick(updates))
  expect(did).toHaveLength(2)
})

test('the new version says that it runs, and throws its installer away', async () => {
  const { updates, clock, folder, events } = updatesOn('win32')
  const installer = join(folder, 'setup.exe')
  writeFileSync(installer, file)
  // The staged version equals the running one, as it does at the first start after a successful
  // installation. It is no longer news, so its record and its file go.
  markStaged(updates, { version: '2.0.0', file: installer, size: file.length, sha256: '', signed: null })
  updates.settings.set('update.just_installed', '2.0.0')
  startUpdates(updates)
  await clock.advance(4000)
  expect(events.sent.at(-1)?.args).toEqual([{ phase: 'done', version: '2.0.0' }])
  expect([stagedUpdate(updates), existsSync(installer)]).toEqual([null, false])
})

test.each(['darwin', 'android'] as const)(
  'on %s the system asks whoever is there: the till goes on, and offers it again half an hour later',
  async (os) => {
    // Here the file is opened rather than started, and the till neither quits nor stays in the
    // installing state.
    const { updates, clock, did, machine, phases, folder } = await offered(os, { filename: 'till.apk' })
    await until(clock, updateTick(updates))
    expect([did, updates.installing]).toEqual([[['open', join(folder, 'till.apk')]], false])
    // Ten minutes are too soon for a second offer; with twenty more the half hour is full.
    await clock.advance(10 * MINUTE)
    await until(clock, updateTick(updates))
    expect(did).toHaveLength(1)
    await clock.advance(20 * MINUTE)
    // A text returned by open() is a failure, and it must reach the news as an error.
    machine.opener = 'no application for this file'
    await until(clock, updateTick(updates))
    expect([did.length, phases().at(-1), updates.installing]).toEqual([2, 'error', false])
  },
)

test('an installer prepared outside the temporary folder is ignored and stays where it is', () => {
  const { updates, settings } = updatesOn('win32')
  // A real file outside the temporary folder. The record is blanked, but the file must survive,
  // because a path from the settings is no proof that the updater put it there.
  const strange = join(process.cwd(), 'package.json')
  markStaged(updates, { version: '3.0.0', file: strange, size: 0, sha256: '', signed: null })
  expect(stagedUpdate(updates)).toBeNull()
  expect([settings.get('update.staged_path'), existsSync(strange)]).toEqual(['', true])
})

test('who wants an update while it is being downloaded waits for it', async () => {
  const { updates, clock, did, server, openOrder } = await offered('win32')
  openOrder('lunch')
  const tick = updateTick(updates)
  // Once the download has begun, the request by hand joins it instead of starting another; the
  // single file request below shows that.
  while (updates.news.last().phase !== 'downloading') await clock.advance(100)
  expect(await until(clock, installNow(updates))).toEqual({ ok: true })
  await tick
  // The order that was already open doesn't stop a request by hand, so the installer and the
  // splash have both been started.
  expect([did.length, server.requests.filter((path) => path.startsWith('/files/')).length]).toEqual([2, 1])
})

test('another till hands its installer over: only a newer, signed one of the same build is taken', async () => {
  const { updates, clock, folder, server, did, settings } = await offered('win32', { version: '2.2.0' })
  // Three times it could not be started here.
  settings.set('update.last_abandoned', { version: '2.1.2', at: clock.now() })
  // Writes the file, offers it with a valid signature and tells whether it was taken and whether
  // it still exists. The change is spread last, so it can replace any field, even the path.
  const offer = (version: string, change = {}) => {
    const received = join(folder, `peer-${version}.exe`)
    writeFileSync(received, file)
    const release = { version, size: file.length, sha256: createHash('sha256').update(file).digest('hex') }
    const taken = offerPeerInstaller(updates, {
      file: received,
      ...release,
      ...signRelease(server.key, release),
      ...change,
    })
    return [taken, existsSync(received)]
  }
  // The offers build on one another. The second 2.1.0 is refused because the first is staged, and
  // the file seen to exist is that first one. 2.1.1 then replaces it, and 2.1.2 is turned away as
  // abandoned.
  expect([
    offer('2.0.0'),
    offer('2.1.0', { channel: 'be' }),
    offer('2.1.0', { release_signature: 'AAAA' }),
    offer('2.1.0'),
    offer('2.1.0', { file: join(folder, 'again.exe') }),
    offer('2.1.1'),
    offer('2.1.2'),
  ]).toEqual([
    [false, false],
    [false, false],
    [false, false],
    [true, true],
    [false, true],
    [true, true],
    [false, false],
  ])
  expect(stagedUpdate(updates)?.version).toBe('2.1.1')
  await clock.advance(2000)
  await clock.advance(12_000)
  // No tick is called: taking the offer is enough to set the installation going. Reading the file
  // takes real time, so the clock is moved on until the start shows up.
  await expect.poll(() => clock.advance(300).then(() => did[0]?.[0])).toBe(join(folder, 'peer-2.1.1.exe'))
})
