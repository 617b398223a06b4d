/*
 * Runs key presses through the pad as the till would, one after another from an empty entry, and
 * checks the text of cents they leave, its value in euros and its limits.
 */
import { expect, test } from 'vitest'
import { type CentsEntry, numpadAddAmount, numpadAppend, numpadBackspace, numpadValue } from './numpad'

const typed = (...keys: string[]) => keys.reduce<CentsEntry>(numpadAppend, null)

test('keys make cents, from the right', () => {
  expect(typed('0', '0', '5')).toBe('5')
  expect(typed('1', '00', '.', '5')).toBe('1005')
  expect(typed('0')).toBe('0')
  // The spread sends nine separate keys; the ninth no longer fits and is dropped.
  expect(typed(...'123456789')).toBe('12345678')
  expect(numpadValue('1005')).toBe(10.05)
  // Nothing typed stays null, so that a caller can tell it from an amount of 0.
  expect([numpadValue(null), numpadValue('')]).toEqual([null, 0])
})

test('taking the last digit away leaves nothing typed', () => {
  expect([numpadBackspace('12'), numpadBackspace('5'), numpadBackspace(null)]).toEqual(['1', null, null])
})

test('quick cash adds up, within what the pad can show', () => {
  expect(numpadAddAmount('150', 20)).toBe('2150')
  expect(numpadAddAmount(null, 19.99)).toBe('1999')
  expect(numpadAddAmount('99999999', 5)).toBe('99999999')
  // 100 cents less 500 would be negative, which digits can't show, so it stops at 0.
  expect(numpadAddAmount('100', -5)).toBe('0')
})
