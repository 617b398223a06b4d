/*
 * Plays an X server on a socket in a temporary folder and checks the bytes teachWindowState sends,
 * and that its promise resolves after an answer, after silence and with no socket at all.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { teachWindowState } from './x-server'

const entry = (...fields: string[]) =>
  Buffer.concat([
    Buffer.from([1, 0]),
    ...fields.flatMap((field) => [Buffer.from([0, field.length]), Buffer.from(field)]),
  ])

test('a locked display learns the name, and one that is silent keeps nobody waiting', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'x-'))
  const asked: string[] = []
  // Only the first request is answered: its length field of 1 means 4 more bytes, so 8 + 4 + 32 =
  // 44 bytes arrive in all. The second call has to end by its own timeout.
  const display = createServer((line) =>
    line.on('data', (request) => {
      asked.push(request.toString('latin1'))
      // Let in, with a welcome of 4 bytes; then the number of the name.
      if (asked.length === 1)
        line.write(Buffer.concat([Buffer.from([1, 0, 11, 0, 0, 0, 1, 0]), Buffer.alloc(36)]))
    }),
  )
  await new Promise<void>((listening) => display.listen(join(folder, 'X7'), listening))
  onTestFinished(() => {
    display.close()
    rmSync(folder, { recursive: true, force: true })
  })
  const XAUTHORITY = join(folder, 'keys')
  const method = 'MIT-MAGIC-COOKIE-1'
  writeFileSync(
    XAUTHORITY,
    Buffer.concat([entry('till', '5', method, 'foreign'), entry('till', '7', method, 'secret')]),
  )
  const env = { DISPLAY: ':7.0', XAUTHORITY }
  await teachWindowState(env, folder)
  await teachWindowState(env, folder)
  // Method and key are padded to multiples of 4: the 18 bytes of the method get two zeros, the 6
  // of the key get two.
  const hello = `l\0\x0b\0\0\0\x12\0\x06\0\0\0${method}\0\0secret\0\0`
  expect(asked).toEqual(Array(2).fill(`${hello}\x10\0\x04\0\x08\0\0\0WM_STATE`))
  await teachWindowState({ DISPLAY: ':8' }, folder)
})
