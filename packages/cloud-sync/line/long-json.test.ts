/*
 * Holds the piecewise reader to `JSON.parse`: equal values for sound text, an error for broken
 * text.
 */
import { expect, test } from 'vitest'
import { parseLongJson } from './long-json'

/**
 * One byte fills a piece, so each comma between a list's items cuts it.
 */
const read = (text: string) => parseLongJson(Buffer.from(text), 1)

test.each([
  {
    ok: true,
    products: [{ id: 'a, ]"\\', tags: [[1], []] }, { id: 'é{[' }, 3, null, 'x'],
    none: [],
    rest: { a: [1] },
  },
  [[1, 2], { a: [3] }, []],
  'text',
  [],
])('%j read in pieces is what it is read at once', async (value) => {
  for (const text of [JSON.stringify(value), JSON.stringify(value, null, 2)]) {
    expect(await read(text)).toEqual(value)
  }
})

// Behind the last comma of `[1,2,]` the piece is empty, and `[]` alone would parse.
test.each(['{"a":[1,2,]}', '{"a":[1,2', '{"a":[1,,2]}', '{"a":[1}', '{"a":[1]', '', '{"a":[1]]}'])(
  'what is no JSON (%s) is refused',
  async (text) => {
    await expect(read(text)).rejects.toThrow()
  },
)
