import { isRecord } from '@zoltpos/pos-core/fields'
import { letOthers } from '@zoltpos/runtime/turns'

const PIECE_BYTES = 64 * 1024
const [QUOTE, BACKSLASH, COMMA, OPEN, CLOSE, OPEN_LIST, CLOSE_LIST] = Buffer.from('"\\,{}[]')

/** Stands in the place of a list that is read by itself; no text of a shop begins like it. */
const LIST = '\0list '

/**
 * The value of a long JSON text. The lists in its record are read piece by piece, and whoever waits for the one thread
 * has it in between: thousands of customers at once would hold a cashier up. Throws where `JSON.parse` does.
 */
export async function parseLongJson(bytes: Buffer, pieceBytes = PIECE_BYTES): Promise<unknown> {
  const lists: unknown[][] = []
  let rest = ''
  let restFrom = 0
  let depth = 0
  let isInText = false
  let list: unknown[] | null = null
  let pieceFrom = 0

  const readPiece = (to: number) => {
    const piece: unknown[] = JSON.parse(`[${bytes.toString('utf8', pieceFrom, to)}]`)
    if (piece.length === 0 && list!.length > 0) throw new SyntaxError('nothing behind a comma')
    for (const item of piece) list!.push(item)
    pieceFrom = to + 1
  }

  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]
    if (isInText) {
      if (byte === BACKSLASH) at++
      else if (byte === QUOTE) isInText = false
    } else if (byte === QUOTE) isInText = true
    else if (byte === OPEN || byte === OPEN_LIST) {
      depth++
      if (byte !== OPEN_LIST || depth !== 2) continue
      list = []
      pieceFrom = at + 1
      rest += bytes.toString('utf8', restFrom, at) + JSON.stringify(LIST + lists.length)
    } else if (byte === CLOSE || byte === CLOSE_LIST) {
      depth--
      if (!list || depth !== 1) continue
      readPiece(at)
      lists.push(list)
      list = null
      restFrom = at + 1
    } else if (byte === COMMA && list && depth === 2 && at - pieceFrom >= pieceBytes) {
      readPiece(at)
      await letOthers()
    }
  }
  if (list) throw new SyntaxError('a list without its end')
  const value: unknown = JSON.parse(rest + bytes.toString('utf8', restFrom))
  const listOf = (member: unknown) =>
    typeof member === 'string' && member.startsWith(LIST) ? lists[Number(member.slice(LIST.length))] : member
  if (Array.isArray(value)) return value.map(listOf)
  return isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, member]) => [name, listOf(member)]))
    : value
}
