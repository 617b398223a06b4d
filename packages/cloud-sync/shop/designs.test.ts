/*
 * Runs syncDesigns and storedDesign against a test back office and a real temporary folder. Each
 * test publishes a design, syncs, and then looks at the result of the sync, at what the login
 * place shows and at the files left behind. The steps build on each other, because a sync compares
 * the list with what an earlier one stored.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setIntegrityValue } from '@zoltpos/integrity/values'
import { expect, onTestFinished, test } from 'vitest'
import { designPublisher } from '../../../tools/back-office/designs'
import { startConnected } from '../../../tools/back-office/testing'
import { storedDesign, syncDesigns } from './designs'

const svg = '<svg viewBox="0 0 1 1"></svg>'
const design = {
  id: 'summer',
  slot: 'login',
  revision: 1,
  name: 'Summer',
  layers: [{ id: 'sun', svg, x: 0, y: 0, w: 50 }],
}

async function start() {
  const { office, till } = await startConnected()
  const publisher = designPublisher()
  // The inner folder doesn't exist yet, so the first sync has to create it.
  const dir = join(mkdtempSync(join(tmpdir(), 'designs-')), 'designs')
  onTestFinished(() => rmSync(join(dir, '..'), { recursive: true, force: true }))
  // The store has to know this publisher's key before the first sync, or its envelopes are refused
  // as signed by an unknown key.
  till.db.write((tx) => setIntegrityValue(tx, 'pinned_key', JSON.stringify(publisher.trusted)))
  // `id` is only what the list says; the signed design keeps its own unless `changes` replaces it,
  // so the two can be made to differ.
  const publish = (changes: object = {}, from = publisher, id = design.id) =>
    office.change((shop) => {
      shop.designs = [{ id, slot: 'login', signed: from.sign({ ...design, ...changes }) }]
    })
  const shown = () => storedDesign(till, dir, 'login')?.name ?? null
  return { office, till, dir, publish, shown, sync: () => syncDesigns(till, dir) }
}

test('a design that was published here is shown, also without a line, until it is taken back', async () => {
  const { office, till, publish, shown, sync, dir } = await start()
  publish()
  expect(await sync()).toEqual({ offline: false, changed: ['login'], rejected: [] })
  expect(till.events.sent).toEqual([{ name: 'designs:changed', args: [] }])
  expect(readFileSync(join(dir, 'login--summer.zoltdesign'), 'utf8')).not.toContain('Summer')

  expect(await sync()).toMatchObject({ changed: [] })
  // The second sync found the digest of the stored envelope in the list and downloaded nothing.
  expect(office.requests.filter(({ path }) => path === '/api/designs/summer')).toHaveLength(1)
  const back = office.fault({ line: 'drop' })
  expect(await sync()).toMatchObject({ offline: true })
  expect(shown()).toBe('Summer')
  back()
  office.change((shop) => {
    shop.designs = []
  })
  expect(await sync()).toMatchObject({ changed: ['login'] })
  // Only the design's file goes. The device key stays for the designs that come later.
  expect([shown(), readdirSync(dir)]).toEqual([null, ['device.key']])
})

test('what its publisher did not sign, or is no design, is refused and the one that is here stays', async () => {
  const { publish, shown, sync } = await start()
  publish()
  await sync()
  const stranger = designPublisher()
  publish({ name: 'Other' }, stranger)
  expect((await sync()).rejected).toEqual([
    { slot: 'login', reason: `clé inconnue (${stranger.trusted.key_id})` },
  ])
  // The signature is good here, so it is the validation of the content that refuses.
  publish({ revision: 0 })
  expect((await sync()).rejected).toEqual([
    { slot: 'login', reason: 'design refusé : revision : entier ≥ 1' },
  ])
  // Listed as winter but signed as summer: digest and signature pass, and the comparison of the
  // ids refuses it.
  publish({ name: 'Other' }, undefined, 'winter')
  expect((await sync()).rejected).toEqual([{ slot: 'login', reason: 'emplacement ou identifiant différent' }])
  expect(shown()).toBe('Summer')
})

test('a file that was changed on the disk, or given another name, shows nothing and is fetched again', async () => {
  const { publish, shown, sync, dir } = await start()
  publish()
  await sync()
  const file = join(dir, 'login--summer.zoltdesign')
  const text = readFileSync(file, 'utf8')
  // The id in the file name is bound into the encryption, so the same bytes under winter no longer
  // decrypt.
  writeFileSync(join(dir, 'login--winter.zoltdesign'), text)
  rmSync(file)
  expect(shown()).toBeNull()
  expect(await sync()).toMatchObject({ changed: ['login'] })
  expect([shown(), existsSync(join(dir, 'login--winter.zoltdesign'))]).toEqual(['Summer', false])
})
