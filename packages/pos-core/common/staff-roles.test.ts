/*
 * Checks who counts as a supervisor: a flag of "1" or true suffices, and a manager needs none.
 */
import { expect, test } from 'vitest'
import { isSupervisorStaff } from './staff-roles'

test.each([
  [{ role: 'waiter', is_supervisor: '1' }, true],
  [{ role: 'waiter', is_supervisor: true }, true],
  [{ role: 'manager', is_supervisor: 0 }, true],
  [{ role: 'waiter', is_supervisor: null }, false],
  [null, false],
])('%j is a supervisor: %s', (staff, answer) => {
  expect(isSupervisorStaff(staff)).toBe(answer)
})
