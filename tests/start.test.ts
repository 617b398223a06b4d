import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newDataDir, startTill } from './till'

test('a till that cannot start says why and ends', async () => {
  const dataDir = newDataDir()
  writeFileSync(join(dataDir, 'products'), 'no folder')
  const failure = await startTill(dataDir).catch((error) => String(error))
  expect(failure).toContain(
    "[dialog] ZoltPOS — errore di avvio: L'applicazione non può avviarsi:\n\nEEXIST: file already exists",
  )
  expect(failure).toContain('[boot] fatal: Error: EEXIST')
})

test('a till that cannot keep its data says so in one sentence', async () => {
  const file = join(newDataDir(), 'file')
  writeFileSync(file, 'no folder')
  const failure = await startTill(file).catch((error) => String(error))
  expect(failure).toContain(`[boot] the till cannot keep its data in ${file}: EEXIST`)
  expect(failure).not.toContain('node:fs')
})
