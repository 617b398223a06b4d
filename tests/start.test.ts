/*
 * Checks how a real till process ends: with a clear reason when it can't use its data folder, and
 * with a single database file after an orderly quit.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newDataDir, startTill } from './till'

async function lastWords(dataDir: string) {
  try {
    // It may answer a first call before it finds out that it can't start.
    const till = await startTill(dataDir)
    await till.ended
    return till.output()
  } catch (error) {
    // When the till ends while starting, startTill puts all its output into the error, so both
    // ways give the same words.
    return String(error)
  }
}

test('a till that cannot start says why and ends', async () => {
  const dataDir = newDataDir()
  // A file stands where the till wants a folder.
  writeFileSync(join(dataDir, 'products'), 'no folder')
  const words = await lastWords(dataDir)
  expect(words).toContain(
    "[dialog] ZoltPOS — errore di avvio: L'applicazione non può avviarsi:\n\nEEXIST: file already exists",
  )
  expect(words).toContain('[boot] fatal: Error: EEXIST')
})

test('a till that cannot keep its data says so in one sentence', async () => {
  const file = join(newDataDir(), 'file')
  writeFileSync(file, 'no folder')
  const words = await lastWords(file)
  expect(words).toContain(`[boot] the till cannot keep its data in ${file}: EEXIST`)
  // This name would appear in a stack trace.
  expect(words).not.toContain('node:fs')
})

test('a till that has ended leaves all of its data in one file, which can be copied', async () => {
  const till = await startTill()
  // By then it has started.
  await expect.poll(async () => (await till.call('net:info')).serverBaseUrl).toBeTruthy()
  await till.call('db:settings:set', 'register_name', 'Bar')
  // An orderly end, unlike kill, which leaves the process no time to tidy up.
  await till.call('app:quit')
  await till.ended
  expect(readdirSync(till.dataDir).filter((name) => name.startsWith('zoltpos-data.db'))).toEqual([
    'zoltpos-data.db',
  ])
})
