/*
 * Runs importFdmPems on throwaway certificates from two authorities: Maker, whose till certificate
 * and key belong together, and Other, whose files must not fit them. The first test covers what is
 * accepted, the table one refusal per row. The outcome also depends on what is stored already, so
 * a call gets either none or stored.
 */
import { expect, test } from 'vitest'
import { throwAwayAuthority } from '../../../tools/certificates'
import { importFdmPems, type StoredPems } from './certificates'

const maker = throwAwayAuthority('Maker')
const other = throwAwayAuthority('Other')
const till = maker.issue('till')
const none: StoredPems = { cert: '', key: '', ca: '' }
const stored: StoredPems = { cert: till.cert, key: till.key, ca: maker.certificate }
/**
 * Twenty years in milliseconds, 630,720,000,000, added to now so that the fresh certificates have
 * run out.
 */
const YEARS = 20 * 365 * 86_400_000

test('the files of a module are recognised by what is in them, in any order', () => {
  // Windows line ends, text before a block and a key sharing a file with its certificate must not
  // matter.
  const files = [maker.certificate.replaceAll('\n', '\r\n'), `Bag Attributes\n${till.key}${till.cert}`]
  expect(importFdmPems(files, none, Date.now())).toMatchObject({
    ok: true,
    store: { clientCert: till.cert, clientKey: till.key, caCert: maker.certificate },
    info: { client: { cn: 'till' }, hasKey: true },
  })
  // Only a client pair is chosen here, so the authority it is checked against comes from stored.
  const renewed = maker.issue('till 2')
  expect(importFdmPems([renewed.key, renewed.cert], stored, Date.now())).toMatchObject({
    store: { clientCert: renewed.cert, clientKey: renewed.key },
  })
})

test.each<[string, string[], StoredPems, string, number?]>([
  ['eleven files', Array(11).fill(till.cert), none, 'too_large'],
  ['a letter', ['Dear customer'], none, 'no_pem'],
  ['a locked key', [till.key.replaceAll('PRIVATE', 'ENCRYPTED PRIVATE')], none, 'key_encrypted'],
  ['a damaged certificate', [till.cert.replace(/M/g, 'A')], none, 'bad_cert'],
  ['a key alone', [till.key], none, 'missing_cert'],
  ['a certificate alone', [till.cert], none, 'missing_key'],
  ['somebody else’s key', [till.cert, other.issue('x').key], none, 'key_mismatch'],
  ['another authority', [other.certificate], stored, 'not_issued_by_ca'],
  ['old files', [till.cert, till.key], none, 'expired', YEARS],
])('%s is refused, and why', (_, files, known, error, later = 0) => {
  expect(importFdmPems(files, known, Date.now() + later)).toEqual({ ok: false, error })
})
