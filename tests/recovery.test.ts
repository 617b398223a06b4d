import { writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { createEscrowService } from '@zoltpos/local-db/key/escrow-service'
import { readKey } from '@zoltpos/local-db/key/key-file'
import { expect, onTestFinished, test } from 'vitest'
import { throwAwayAuthority } from '../tools/certificates'
import { newDataDir, startTill, tillStorage } from './till'

async function startOffice() {
  const office = createEscrowService()
  const authority = throwAwayAuthority('ZoltPOS key escrow')
  const server = createServer(authority.issue('localhost', '127.0.0.1'), async (request, reply) => {
    const { status, json: answer } = office.answer(request.url ?? '', await json(request))
    reply.writeHead(status).end(JSON.stringify(answer))
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  return {
    ...office,
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    authority: authority.certificate,
  }
}

test('a till whose secure storage was lost comes back with its data once the back office approves', async () => {
  const dataDir = newDataDir()
  const before = await startTill(dataDir)
  await before.call('db:settings:set', 'restaurant_name', 'Da Ada')
  await before.kill()

  const office = await startOffice()
  const stored = readKey(dataDir, tillStorage)
  if (stored.status !== 'ok') throw new Error(stored.status)
  const deposit = { key_id: stored.keyId, key: stored.key.toString('base64'), db_salt: null }
  office.answer('/api/pos/db-key', deposit, 'token')

  const authorityFile = join(dataDir, 'authority.pem')
  writeFileSync(authorityFile, office.authority)
  const newMachine = {
    ZOLT_SECRET_KEY: Buffer.alloc(32, 8).toString('base64'),
    ZOLTPOS_API_URL: office.url,
    NODE_EXTRA_CA_CERTS: authorityFile,
  }
  const lost = await startTill(dataDir, newMachine)
  expect(await lost.call('db-recovery:status')).toMatchObject({
    needed: true,
    reason: 'key_unreadable',
    detail: 'unseal_failed',
  })
  const request = await lost.call('db-recovery:start')
  expect(request).toMatchObject({ ok: true })
  expect(await lost.call('db-recovery:poll')).toEqual({ ok: true, status: 'pending' })
  office.approve(request.code ?? '')
  expect(await lost.call('db-recovery:poll')).toEqual({ ok: true, status: 'recovered' })
  await lost.kill()

  const after = await startTill(dataDir, newMachine)
  onTestFinished(() => after.kill())
  expect(await after.call('db-recovery:status')).toEqual({ needed: false })
  expect(await after.call('db:settings:get', 'restaurant_name')).toBe('Da Ada')
})
