import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { createEscrowService } from '@zoltpos/local-db/key/escrow-service'
import { readKey } from '@zoltpos/local-db/key/key-file'
import { onTestFinished } from 'vitest'
import { throwAwayAuthority } from '../tools/certificates'
import { tillStorage } from './till'

/** A back office that keeps the keys of databases, for the length of a test. */
export async function startEscrowOffice() {
  const office = createEscrowService()
  const authority = throwAwayAuthority('ZoltPOS key escrow')
  const server = createServer(authority.issue('localhost', '127.0.0.1'), async (request, reply) => {
    // A running till also asks for things that this office doesn't have, without a body.
    const body = await json(request).catch(() => ({}))
    const { status, json: answer } = office.answer(request.url ?? '', body)
    reply.writeHead(status).end(JSON.stringify(answer))
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  return {
    ...office,
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    authority: authority.certificate,
    /** Takes the key of a till's data folder into its keeping. */
    keepKeyOf(dataDir: string) {
      const stored = readKey(dataDir, tillStorage)
      if (stored.status !== 'ok') throw new Error(stored.status)
      const deposit = { key_id: stored.keyId, key: stored.key.toString('base64'), db_salt: null }
      office.answer('/api/pos/db-key', deposit, 'token')
    },
  }
}
