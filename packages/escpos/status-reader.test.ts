/*
 * Feeds a status reader bytes by hand and checks how it sorts them, what it asks next, and which
 * fault the status bytes amount to. The test moves the clock on itself to let questions go
 * unanswered.
 */
import { handClock } from '@zoltpos/runtime/clock'
import { expect, test } from 'vitest'
import { faultOf, jobIds, paperNearEnd } from './status'
import { statusReader } from './status-reader'

/** A printer whose answers a test gives by hand. */
function connected() {
  const clock = handClock()
  const asked: number[] = []
  const reader = statusReader({ clock, useFrames: true, send: ([, , query]) => asked.push(query!) })
  return { clock, asked, reader }
}

test.each([
  [{ s4: 0x7e, s2: 0x16 }, 'paper_end', false],
  [{ s4: 0x1e }, null, true],
  [{ s2: 0x16, s1: 0x1a }, 'cover_open', false],
  [{ s3: 0x16 }, 'paper_jam', false],
  [{ s3: 0x32 }, 'printer_error', false],
  [{ s1: 0x1a }, 'offline', false],
  [{ s1: 0x16, s2: 0x12 }, null, false],
])('the status %j', (state, fault, nearEnd) => {
  expect([faultOf(state), paperNearEnd(state)]).toEqual([fault, nearEnd])
})

test('answers, reports and names of jobs are told apart, however they are cut', () => {
  const { reader } = connected()
  reader.ask(1, 2)
  // 0x12 answers query 1, and 0x10 opens a frame that takes four bytes, up to the 0x00 of the next
  // feed. 0x37 then starts a job name, which ends with the 0x00 after 'R042', so 0x16 is left as
  // the answer to query 2.
  reader.feed([0x12, 0x10, 0x00])
  reader.feed([0x0c, 0x00, 0x37])
  reader.feed([0x22, ...Buffer.from('R042')])
  reader.feed([0x00, 0x16])
  expect(reader.processed).toBe('R042')
  // The cover was closed again after the report.
  expect(reader.state).toEqual({ s1: 0x12, s2: 0x16, s3: 0x12, s4: 0x72 })
  expect([reader.answered, reader.frames, reader.idle()]).toEqual([2, 1, true])
})

test('a question that stays unanswered twice is left out, until the printer speaks again', async () => {
  const { clock, asked, reader } = connected()
  // Two silences of 400 ms mute query 3, so the third round sends nothing. The answer to query 1
  // then lowers its misses to one, and it is asked again.
  for (let round = 0; round < 3; round++) {
    reader.ask(3)
    await clock.advance(400)
  }
  expect([asked, reader.firstAnswering()]).toEqual([[3, 3], 1])
  reader.ask(1)
  reader.feed([0x12])
  reader.ask(3)
  expect(asked).toEqual([3, 3, 1, 3])
})

test('after the thousandth job the names begin anew', () => {
  const next = jobIds(998)
  expect([next(), next()]).toEqual(['R999', 'R000'])
})
