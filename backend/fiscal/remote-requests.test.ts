/*
 * Polls twice against a cloud that lists the same requests each time, and checks what was signed
 * and what was answered.
 */
import { accepted, testCloud } from '@zoltpos/cloud-sync/line/testing'
import { expect, test } from 'vitest'
import { answerFiscalRequests } from './remote-requests'
import { CASHIER, openBelgianShop } from './testing'

test('the back office may try the module and have work signed; the same request is carried out once', async () => {
  const cloud = testCloud(({ path }) =>
    accepted(
      path.endsWith('/pending') && {
        tests: [
          { id: 't1', type: 'fdm' },
          { id: 't2', type: 'printer' },
        ],
        clocks: [{ id: 'c1', employee_id: CASHIER.id, action: 'start' }],
      },
    ),
  )
  const { till, belgian, signed, run } = await openBelgianShop({ cloud })
  // Without this flag the second poll, 5 seconds later, could fall under the pace of once a
  // minute.
  run("INSERT INTO feature_flags (key, enabled) VALUES ('module.fiscal_be', 1)")
  const asked = { ...till, fdm: belgian }
  await answerFiscalRequests(asked)
  await till.clock.advance(5000)
  await answerFiscalRequests(asked)
  expect(signed()).toEqual(['1 WORK_IN'])
  const resolved = cloud.asked
    .filter(({ path }) => path.endsWith('/resolve'))
    .map(({ path, body }) => [path, body])
  // Two polls, each answering the clock and the module's test; the printer's test gets no answer.
  // The second clock answer repeats the first without signing.
  expect(resolved).toHaveLength(4)
  expect(resolved.slice(0, 2)).toMatchObject([
    ['/api/pos/clock/c1/resolve', { ok: true }],
    ['/api/pos/fiscal/tests/t1/resolve', { ok: true, message: 'FDM opérationnel' }],
  ])
})
