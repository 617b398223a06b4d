/*
 * Checks which relayed paths become a back office address, and how a refused method and a failed
 * connection are reported.
 */
import { expect, test } from 'vitest'
import { cloudAddress, forwardToCloud } from './cloud-proxy'

/**
 * The base has a path of its own, so `/api/../admin` resolves to `/shop/admin`, outside
 * `/shop/api/`.
 */
const BASE = 'https://cloud.test/shop'

test.each([
  ['/api/pos/changes?since=1..5', `${BASE}/api/pos/changes?since=1..5`],
  ['/api/../admin', null],
  ['/api/%2e%2e/admin', null],
  ['/api/x/%2E%2E/%2e./admin', null],
  ['/api/..%2fadmin', null],
  ['/api/..\\..\\admin', null],
  ['/admin', null],
  ['.evil.test/api/', null],
  ['@evil.test/api/', null],
])('a till that relays %s asks %s', (path, address) => {
  expect(cloudAddress(BASE, path)).toBe(address)
})

test('only what the back office understands is sent on', async () => {
  expect(await forwardToCloud({ method: 'CONNECT', path: '/api/x' }, BASE)).toMatchObject({
    reason: 'bad_method',
  })
  // Method and path pass here; the refusal comes from the connection itself, which fails at this
  // local port.
  expect(await forwardToCloud({ path: '/api/health' }, 'http://127.0.0.1:9')).toMatchObject({
    reason: 'proxy_failed',
  })
})
