/*
 * Holds deposited keys and open recovery requests in memory and answers a till's POSTs from them.
 * A recovery runs in a fixed order: a key is deposited, a till asks for it and gets a code and a
 * secret, `approve` is called with the code, and the next poll with the secret brings the keys,
 * encrypted to the public key the till sent. `answer` picks the step from the path alone.
 */
import {
  createCipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
  randomInt,
  randomUUID,
} from 'node:crypto'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { rawPublicKey, SEAL_LABEL } from './sealed-keys'

export interface Deposited {
  key_id: string
  key: string
  db_salt: string | null
  token: string
}

/**
 * The back office's side of escrow and recovery, for tests and for the demo shop. No till contains it. `asked` hears of
 * each till that wants its key back.
 */
export function createEscrowService(
  deposits: Deposited[] = [],
  asked: (code: string, device: string) => void = () => {},
) {
  // By request id, which polls use; `approve` has to search by code.
  const requests = new Map<
    string,
    { code: string; secret: string; pubkey: string; held: Deposited[]; approved: boolean }
  >()

  function deposit(body: Record<string, unknown>, token: string) {
    if (!token) return { status: 401, json: { ok: false, reason: 'unauthorized' } }
    const key_id = String(body.key_id)
    // A new deposit under the same key id replaces the old one, token and salt included.
    const known = deposits.findIndex((one) => one.key_id === key_id)
    if (known >= 0) deposits.splice(known, 1)
    deposits.push({ key_id, key: String(body.key), db_salt: body.db_salt as string, token })
    return { status: 200, json: { ok: true, pos_id: 'pos-1' } }
  }

  function recover({ key_id, db_salt, pubkey, device_name }: Record<string, unknown>) {
    // A machine with a key of its own may hold the database of another one: the till finds out which key opens it.
    const held = deposits.filter(
      (one) => one.key_id === key_id || (one.db_salt !== null && one.db_salt === db_salt),
    )
    if (held.length === 0) return { status: 404, json: { ok: false, reason: 'not_escrowed' } }
    const id = randomUUID()
    // The upper bound of `randomInt` is exclusive, so the code runs from 100000 to 999999 and has
    // six digits. `held` is settled here: a key deposited later is not added to this request.
    const request = {
      code: String(randomInt(100000, 1000000)),
      secret: randomUUID(),
      pubkey: String(pubkey),
      held,
      approved: false,
    }
    requests.set(id, request)
    asked(request.code, String(device_name))
    const expires_at = new Date(Date.now() + 900_000).toISOString()
    return {
      status: 200,
      json: { ok: true, request_id: id, code: request.code, secret: request.secret, expires_at },
    }
  }

  function poll(id: string, secret: unknown) {
    const request = requests.get(id)
    // An unknown id and a wrong secret get the same answer, so it doesn't tell which of them was
    // wrong.
    if (!request || request.secret !== secret) return { status: 404, json: { ok: false, reason: 'expired' } }
    if (!request.approved) return { status: 200, json: { ok: true, status: 'pending' } }
    // The keys are handed out once; another poll with the same id gets a 404.
    requests.delete(id)
    return { status: 200, json: { ok: true, status: 'approved', ...seal(id, request.pubkey, request.held) } }
  }

  return {
    deposits,
    /** What the back office answers to a POST under `/api/pos/db-key`. */
    answer(path: string, body: unknown, token = ''): { status: number; json: object } {
      // Without a match the empty array leaves `id` undefined, and the path goes on to the other
      // two steps.
      const [, id] = /\/recovery\/([^/]+)\/poll$/.exec(path) ?? []
      if (id) return poll(decodeURIComponent(id), fieldsOf(body).secret)
      return path.endsWith('/recovery') ? recover(fieldsOf(body)) : deposit(fieldsOf(body), token)
    },
    /** What an authorised person does with the code that the till shows. */
    approve(code: string): boolean {
      const request = [...requests.values()].find((one) => one.code === code)
      if (request) request.approved = true
      return request !== undefined
    },
  }
}

/**
 * The key pair made here serves for one answer. Its public half goes along as `epk`, from which
 * the till can derive the same shared secret with its own private key.
 */
function seal(requestId: string, pubkey: string, held: Deposited[]) {
  const tillKey = Buffer.from(pubkey, 'base64')
  const mine = generateKeyPairSync('x25519')
  const epk = rawPublicKey(mine.publicKey)
  const shared = diffieHellman({
    privateKey: mine.privateKey,
    publicKey: createPublicKey({
      key: { kty: 'OKP', crv: 'X25519', x: tillKey.toString('base64url') },
      format: 'jwk',
    }),
  })
  // Both sides need the same salt, `epk` before the till's key, and the same label with the
  // request id, or they derive different keys.
  const sealingKey = hkdfSync('sha256', shared, Buffer.concat([epk, tillKey]), SEAL_LABEL + requestId, 32)
  const keys = held.map(({ key_id, key }) => {
    // One sealing key encrypts all the keys held, so each needs a nonce of its own.
    const nonce = randomBytes(12)
    const cipher = createCipheriv('chacha20-poly1305', Buffer.from(sealingKey), nonce, { authTagLength: 16 })
    cipher.setAAD(Buffer.from(`${requestId}:${key_id}`), { plaintextLength: 32 })
    // The tag exists only after `final` and goes last: 32 bytes of key and 16 of tag make 48.
    const ct = Buffer.concat([cipher.update(Buffer.from(key, 'base64')), cipher.final(), cipher.getAuthTag()])
    return { key_id, nonce: nonce.toString('base64'), ct: ct.toString('base64') }
  })
  return { epk: epk.toString('base64'), keys }
}
