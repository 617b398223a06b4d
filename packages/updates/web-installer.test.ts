/*
 * Plays web updates through against a local update server and a simulated Windows till: one that
 * succeeds, one whose report tells of a failure, and one whose files or start go wrong. offered
 * publishes a release in both forms, and installed drives installNow to its answer. Time stands
 * still unless a test advances the clock, so each wait is written out. What the till did to its
 * machine is read from the did list.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { signManifest } from '../../tools/updates/sign'
import { PRODUCT_VARIANTS } from './build'
import { setSplashLabels } from './splash'
import { stagedUpdate } from './staged'
import { newUpdateServer, updatesOn } from './testing'
import { installNow, startUpdates, updateTick } from './updater'
import { reportPath } from './web-report'

const part = (filename: string, text: string) => {
  const file = Buffer.from(text)
  return {
    file,
    artifact: { filename, size: file.length, sha256: createHash('sha256').update(file).digest('hex') },
  }
}

/** A release with both ways to install it: the plain installer, and the web installer with its signed manifest. */
async function offered() {
  const server = await newUpdateServer()
  const installer = part('web.exe', 'MZ web installer')
  const payload = part('till.pkg', 'the whole till')
  const manifest = signManifest(server.key, {
    format: 1,
    product: 'ZoltPos',
    app_id: PRODUCT_VARIANTS.zoltpos.appId,
    arch: 'x86_64',
    channel: 'general',
    version: '2.1.0',
    payload: { ...payload.artifact, unpacked_size: 99, files: 3 },
    installer: installer.artifact,
  })
  // Web files are listed under 'other', which is where stageWeb looks for them; 'windows' marks
  // the plain installer.
  const publish = (filename: string, file: Buffer, os = 'other') =>
    server.publish({ version: '2.1.0', file, filename, os })
  publish('ZoltPOS-2.1.0-win-x64.manifest.json', Buffer.from(JSON.stringify(manifest)))
  publish('web.exe', installer.file)
  publish('till.pkg', payload.file)
  publish('plain.exe', Buffer.from('MZ plain'), 'windows')
  const keys = { [server.key.id]: server.key.publicKey }
  return { server, ...updatesOn('win32', { api: server.api, keys }) }
}

/**
 * installNow cannot simply be awaited, because its work hangs on the test's clock. The loop moves
 * that clock in steps of 100 ms until an answer is there, and the last 5 seconds let what follows
 * the answer, such as the quit, take place.
 */
async function installed({ updates, clock }: Awaited<ReturnType<typeof offered>>) {
  let answer: unknown
  void installNow(updates).then((given) => {
    answer = given
  })
  while (!answer) await clock.advance(100)
  await clock.advance(5000)
  return answer
}

test('a web installer gets the verified package, and speaks the language of the till', async () => {
  const till = await offered()
  setSplashLabels(till.updates, { title: ' ', lang: 'nl-BE' })
  expect(await installed(till)).toEqual({ ok: true })
  const folder = join(till.folder, 'ZoltPOS-updater', '2.1.0')
  expect(till.did).toEqual([
    [
      join(folder, 'web.exe'),
      ...['--update', '--version', '2.1.0', '--channel', 'general', '--wait-pid', '77', '--relaunch'],
      ...['--package', join(folder, 'till.pkg')],
      ...['--manifest', join(folder, 'ZoltPOS-2.1.0-win-x64.manifest.json')],
      '--lang=nl',
    ],
    ['quit'],
  ])
})

test('a web installer that failed is cleared away, and the version comes again as a plain installer', async () => {
  const till = await offered()
  const { updates, settings, clock, events, folder, did } = till
  await installed(till)
  mkdirSync(join(folder, 'updater'))
  // The text 'yes' is deliberate: only a real true counts as rolled back, so the stored failure
  // must say false.
  const report = { ok: false, version: '2.1.0', stage: 'unpack', code: 'E1', rolled_back: 'yes' }
  writeFileSync(reportPath(folder), JSON.stringify(report))
  // The same object plays the till after its restart, so the mark left by the first installation
  // is taken off by hand.
  updates.installing = false
  startUpdates(updates)
  await clock.advance(4000)
  expect(events.sent.at(-1)?.args).toEqual([
    { phase: 'error', version: '2.1.0', message: 'web_update_failed' },
  ])
  expect([stagedUpdate(updates), existsSync(reportPath(folder))]).toEqual([null, false])
  expect(settings.json('update.last_failure')).toMatchObject({
    via: 'web-installer',
    stage: 'unpack',
    rolled_back: false,
  })
  // Emptied so that the first entry below belongs to the second attempt, which must start the
  // plain installer.
  did.length = 0
  await installed(till)
  expect(did[0]?.[0]).toBe(join(folder, 'plain.exe'))
})

test('a package that was cut after its download is not installed; an installer that does not start is given up', async () => {
  const till = await offered()
  const { updates, folder, settings, machine, did } = till
  // Night mode lets the tick stage the release without installing it, which leaves time to damage
  // the package.
  settings.set('update.apply_mode', 'night')
  const ticking = updateTick(updates)
  while (!stagedUpdate(updates)) await till.clock.advance(100)
  await ticking
  const pkg = join(folder, 'ZoltPOS-updater', '2.1.0', 'till.pkg')
  // Nine bytes remain of the signed 14, so the size alone gives the cut away.
  writeFileSync(pkg, 'the whole')
  expect(await installed(till)).toEqual({ ok: false, message: 'size_mismatch' })
  writeFileSync(pkg, 'the whole till')
  // With the package whole again, the attempt gets as far as starting the installer, which the
  // machine now refuses.
  machine.startFails = 'not now'
  expect(await installed(till)).toEqual({ ok: false, message: 'not now' })
  expect([did, settings.get('update.web_failed_version'), existsSync(pkg)]).toEqual([[], '2.1.0', false])
})
