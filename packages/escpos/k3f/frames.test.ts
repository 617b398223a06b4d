/*
 * Pins down the text formats of the K3F protocol with worked examples: frames, replies, nine-digit
 * numbers, cleaned texts and wrapped descriptions. The functions are pure, so no printer is
 * needed.
 */
import { expect, test } from 'vitest'
import { k3fAmount, k3fFrame, k3fLine, k3fParseFrame, k3fQty, k3fSanitize, wrapDescription } from './frames'

test('a command travels between its markers, with its number and checksum', () => {
  // The codes of "0001009" add up to 346, and the last two digits, 46, are the checksum.
  expect(k3fFrame(0, '1009').toString('latin1')).toBe('\x02000100946\x03')
})

test('a reply counts when it is whole', () => {
  const reply = Buffer.from('\x0600\x02000100900000\x03', 'latin1')
  // What stands before the start marker is skipped; then three leading signs and two trailing ones
  // are taken off.
  expect(k3fParseFrame(reply)).toBe('1009000')
  expect(k3fParseFrame(reply.subarray(0, -1))).toBeNull()
  expect(k3fParseFrame(Buffer.from('\x020046\x03'))).toBeNull()
})

test('amounts and quantities fill their nine digits, or fail before anything is sent', () => {
  expect(k3fAmount(-12.34)).toBe('000001234')
  expect([2, 0.5].map(k3fQty)).toEqual(['000002000', '000000500'])
  // Ten million euros are 1,000,000,000 cents, one digit too many.
  expect(() => k3fAmount(10_000_000)).toThrow('amount overflow')
  expect(() => k3fQty(-1)).toThrow('hors bornes')
})

test('texts are plain, and leave the word for the total to the printer', () => {
  expect(k3fSanitize('  Caffè Totale 2 € ', 44)).toBe('Caffe TOT. 2 EUR')
  // Unlike `k3fSanitize`, this keeps the blanks in front, because they place the text.
  expect(k3fLine('   Totale ~ ', 42)).toBe('   TOT.')
})

// The width is 18. "one two three four" fills it exactly, and a fourth line isn't allowed, so
// "eleven twelve" is dropped.
test.each([
  ['Caffe Espresso 2x  12,80', ['Caffe Espresso 2x', '12,80']],
  ['', ['']],
  ['Precipitevolissimevolmente', ['Precipitevolissime', 'volmente']],
  [
    'one two three four five six seven eight nine ten eleven twelve',
    ['one two three four', 'five six seven', 'eight nine ten'],
  ],
])('"%s" is broken into %j', (text, lines) => {
  expect(wrapDescription(text, 18)).toEqual(lines)
})
