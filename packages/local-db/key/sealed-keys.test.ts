/*
 * Opens entries sealed in advance with a fixed key pair, and checks that damaged entries are
 * dropped while a bad public key throws.
 */
import { createPrivateKey } from 'node:crypto'
import { expect, test } from 'vitest'
import { openSealedKeys } from './sealed-keys'

// Sealed by another implementation of the same standards, so an error here can't cancel itself out.
const till = {
  privateKey: createPrivateKey({
    key: {
      kty: 'OKP',
      crv: 'X25519',
      x: '-KlTWi0v9gXo4UTVT071xiMTogVduyH93T_ZwpnrAV0',
      d: 'dwdtCnMYpX08FsFyUbJmRd9ML5LrwJkqwXf7pR25LCo',
    },
    format: 'jwk',
  }),
  publicKey: Buffer.from('-KlTWi0v9gXo4UTVT071xiMTogVduyH93T_ZwpnrAV0', 'base64url'),
}
const epk = '3p7bfXt9wbTTW2HC7OQ1Nz+DQ8hbeGdNrfx+FG+IK08='
const sealed = {
  key_id: '8a575b5071c5a32758d11fe190effa2a',
  nonce: 'AQEBAQEBAQEBAQEB',
  ct: 'rw9C5yUfRep0WOX14Ne5pXBIDDuvF5LsSnH9B1de62SCSeSfDMXJ80nMx0sYq9mZ',
}
const sealedUnderAnotherName = {
  key_id: '00000000000000000000000000000000',
  nonce: 'AgICAgICAgICAgIC',
  ct: 'Wiobj//hSt5VOv7wyAyBIN4kb32qh+60EA+GSARa4tzCgO5oGRcoeKgzrgLp2odw',
}

test('a key sealed to this till opens; what is damaged or named wrongly is left out', () => {
  // The good entry comes last, so each bad one before it must be skipped without ending the run.
  const keys = openSealedKeys(till, 'req-7', epk, [
    sealedUnderAnotherName,
    { ...sealed, ct: `A${sealed.ct.slice(1)}` },
    { ...sealed, nonce: 'AQ==' },
    null,
    sealed,
  ])
  expect(keys).toEqual([Buffer.from(Array.from({ length: 32 }, (_, byte) => byte))])
  // The request's id is part of the derived key and of the authenticated data, so the same entry
  // is useless under 'req-8'.
  expect(openSealedKeys(till, 'req-8', epk, [sealed])).toEqual([])
})

// The first two decode to 0 and 3 bytes and fail the length check. The third has its 32 bytes and
// must be refused later, by the key agreement.
test.each([[undefined], ['AAAA'], [Buffer.alloc(32).toString('base64')]])('%s is no public key', (bad) => {
  expect(() => openSealedKeys(till, 'req-7', bad, [sealed])).toThrow('bad_epk')
})
