import { createCloud } from '@zoltpos/cloud-sync/line/cloud'
import { flushOutbox } from '@zoltpos/cloud-sync/send/outbound'
import { openTestStore } from '@zoltpos/local-db/testing'
import { type TestTill, testTill } from '@zoltpos/till/testing'
import { onTestFinished } from 'vitest'
import { type BackOffice, startBackOffice } from './back-office'

/** A till on a new database that really talks to the demo back office. */
export function connectTill(
  office: BackOffice,
  { primaryBase = office.url, backupBase = '', token = office.token } = {},
): TestTill {
  return connect(testTill(openTestStore()), { primaryBase, backupBase, token })
}

/** Whatever the till was before. */
export function connect(
  till: TestTill,
  { primaryBase, backupBase, token }: Record<'primaryBase' | 'backupBase' | 'token', string>,
): TestTill {
  till.settings.set('pos_token', token)
  till.cloud = createCloud(till, {
    primaryBase,
    backupBase,
    version: '1.0.0',
    flush: (outbox) => flushOutbox(till, outbox),
  })
  return till
}

/** A new back office with a till of its own, for the length of a test. */
export async function startConnected(): Promise<{ office: BackOffice; till: TestTill }> {
  const office = await startBackOffice()
  onTestFinished(() => office.close())
  return { office, till: connectTill(office) }
}
