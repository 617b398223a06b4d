/*
 * Checks that guarded work refuses a second start and recovers after an error, and that queued
 * steps keep their order.
 */
import { expect, test } from 'vitest'
import { createQueue, oneAtATime } from './turns'

test('work runs once at a time, and again after it failed', async () => {
  const pay = oneAtATime(async (sum: number) => {
    if (sum < 0) throw new Error('refused')
    return sum
  }, 'busy')
  // The second call comes while the first is still pending, so it gets "busy" and its work never
  // starts.
  expect(await Promise.all([pay(1), pay(2)])).toEqual([1, 'busy'])
  await expect(pay(-1)).rejects.toThrow('refused')
  expect(await pay(3)).toBe(3)
})

test('steps run in the order in which they were asked for, past one that failed', async () => {
  const inTurn = createQueue()
  const done: string[] = []
  const slow = inTurn(async () => {
    // This pause would let the quick step overtake if the queue didn't hold it back.
    await Promise.resolve()
    done.push('slow')
    throw new Error('lost')
  })
  await Promise.all([expect(slow).rejects.toThrow('lost'), inTurn(async () => done.push('quick'))])
  expect(done).toEqual(['slow', 'quick'])
})
