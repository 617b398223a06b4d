/*
 * Gives a test shop a price list that is signed with a key pair made at load time. The test cloud
 * answers requests for the public key and for the catalogue; `publish` signs a new catalogue, puts
 * it into the cloud's answer and has the till refresh from there. Reply handler and `publish`
 * share that one answer, so each publication replaces the one before.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { accepted, type TestCloud, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { refreshIntegrityCatalog } from '@zoltpos/integrity/catalogue'
import { createMarks } from '@zoltpos/lan/peers/marks'
import { noPeers } from '@zoltpos/till/peers'
import type { Till } from '@zoltpos/till/till'
import { openCounter } from '../receipts/testing'
import { fiscalChannels } from './channels'

export const SHOP_KEY = Buffer.alloc(32, 7)
const { privateKey, publicKey } = generateKeyPairSync('ed25519')
/**
 * Ed25519 in SPKI form is a 12-byte header and then the 32 bytes of the key itself.
 */
const raw = publicKey.export({ format: 'der', type: 'spki' }).subarray(-32)
const key = {
  key_id: createHash('sha256').update(raw).digest('hex').slice(0, 16),
  public_key: raw.toString('base64'),
}

/** A back office that signs the price list which the test sets. */
export function signsPrices(cloud: TestCloud) {
  // Until the first publication a catalogue request gets a bare `ok: true`, without payload or
  // signature.
  let answer: object = {}
  cloud.reply = ({ path }) => {
    if (path.startsWith('/api/pos/integrity/catalog')) return accepted({ ok: true, ...answer })
    if (path === '/api/pos/integrity/public-key') return accepted({ configured: true, ...key })
    return accepted({ ok: true })
  }
  return (till: Till, catalogue: object, more: object = {}) => {
    const payload = JSON.stringify({ issued_at: '2027-01-04', ...catalogue })
    const sig = sign(null, Buffer.from(payload), privateKey).toString('base64')
    // `more` comes last, so a test can overrule any field, such as `sig`, after the signing.
    answer = { payload, signed: true, sig, key_id: key.key_id, digest: payload.length.toString(), ...more }
    return refreshIntegrityCatalog(till)
  }
}

export function openPricedShop(shopKey: () => Buffer | null = () => SHOP_KEY) {
  const cloud = testCloud()
  const counter = openCounter({ cloud })
  counter.till.peers = { ...noPeers, ...createMarks(counter.till.settings, { current: shopKey }) }
  const publish = signsPrices(cloud)
  const kinds = () => counter.rows('SELECT kind FROM integrity_log ORDER BY id').map((row) => row.kind)
  return {
    ...counter,
    cloud,
    kinds,
    publish: (catalogue: object, more?: object) => publish(counter.till, catalogue, more),
    fiscal: fiscalChannels(counter.till),
  }
}

export const priceOf = (cents: number) => ({ p: { pizza: [cents, cents, cents, 0, 1] } })
