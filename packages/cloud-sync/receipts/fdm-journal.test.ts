/*
 * Flushes 450 signed events through a vault whose storage can't decrypt some of them, and checks
 * which ones reach the cloud, in what batches and in what form. The unreadable ones have the
 * lowest counters, so they fill the whole first batch.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { createVault } from '@zoltpos/local-db/vault'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { memoryLog } from '@zoltpos/runtime/log'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, testCloud } from '../line/testing'
import { flushFdmJournal } from './fdm-journal'

test('events that can’t be read stay here, and don’t hold up the later ones', async () => {
  const db = openTestStore()
  const storage = {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text),
    // Throws for one marked value, as happens when a value was sealed under another key.
    decryptString(bytes: Buffer) {
      if (bytes.toString() === 'lost') throw new Error('sealed elsewhere')
      return bytes.toString()
    },
  }
  const vault = createVault(storage, { platform: 'linux', log: memoryLog() })
  db.write((tx) => {
    const insert = tx.prepare(
      `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time,
         booking_date, booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter, simulated,
         input, result)
       VALUES (?, 'SALE', 'N', ?, 'C', 'T', '', '', '', '', '', '', ?, ?, ?, ?, '{}')`,
    )
    for (let n = 1; n <= 450; n++) {
      const input = JSON.stringify({ employeeId: vault.sealValue(n <= 200 ? 'lost' : 'ada') })
      insert.run(`event-${n}`, n, n, n, n === 450 ? 1 : 0, input)
    }
  })
  const batches: number[] = []
  const cloud = testCloud(({ body }) => {
    const events = fieldsOf(body).events as { id: string; input: unknown }[]
    batches.push(events.length)
    expect(events[0]).toMatchObject({ input: { employeeId: 'ada' }, result: {} })
    return accepted({ accepted: events.map(({ id }) => id) })
  })
  const till = testTill(db, { cloud, vault })
  expect(await flushFdmJournal(till)).toEqual({ sent: 249 })
  // Events 1 to 200 can't be read and cause no request. 201 to 400 make a batch of 200, and 401 to
  // 449 one of 49; event 450 is simulated and isn't sent. That gives 249.
  expect(batches).toEqual([200, 49])
  expect(await flushFdmJournal(till)).toEqual({ sent: 0 })
})
