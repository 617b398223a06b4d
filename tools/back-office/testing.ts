import { createCloud } from '@zoltpos/cloud-sync/cloud'
import { flushOutbox } from '@zoltpos/cloud-sync/outbound'
import { openTestStore } from '@zoltpos/local-db/testing'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import type { BackOffice } from './back-office'

/** A till on a new database that really talks to the demo back office. */
export function connectTill(
  office: BackOffice,
  { primaryBase = office.url, backupBase = '', token = office.token } = {},
): TestTill {
  const till = testTill(openTestStore())
  till.settings.set('pos_token', token)
  till.cloud = createCloud(till, {
    primaryBase,
    backupBase,
    version: '1.0.0',
    flush: (outbox) => flushOutbox(till, outbox),
  })
  return till
}
