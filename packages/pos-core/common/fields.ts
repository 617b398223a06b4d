// What comes from outside: the back office sends numbers as texts, leaves members out or sets them to null. Here each
// becomes what a column takes.

export type Fields = Record<string, unknown>

export const isRecord = (value: unknown): value is Fields =>
  value !== null && typeof value === 'object' && !Array.isArray(value)

/** The members of a record; none when it is something else. */
export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})

/** The records of a list; null when there is no list, which is not the same as an empty one. */
export const recordsOf = (value: unknown): Fields[] | null =>
  Array.isArray(value) ? value.filter(isRecord) : null

/** Those of them that have an id: the others can't be told apart the next time they come. */
export const itemsOf = (value: unknown): Fields[] | null =>
  recordsOf(value)?.filter(({ id }) => textOf(id)) ?? null

/** A text or a number as text; empty for everything else. */
export const textOf = (value: unknown): string =>
  typeof value === 'string'
    ? value
    : typeof value === 'number' || typeof value === 'bigint'
      ? String(value)
      : ''

export const textOrNull = (value: unknown): string | null => textOf(value) || null

export const trimmedOrNull = (value: unknown): string | null => textOf(value).trim() || null

/** An empty text counts as one that was sent. */
export const textUnlessAbsent = (value: unknown, absent: string): string =>
  value === null || value === undefined ? absent : textOf(value)

/** The first member that is there. */
export const firstOf = (...values: unknown[]): unknown =>
  values.find((value) => value !== null && value !== undefined)

export const numberOr = <T>(value: unknown, fallback: T): number | T => {
  if (value === null || value === undefined || value === '') return fallback
  const number = Number(value)
  return Number.isFinite(number) ? number : fallback
}

/**
 * What something costs; nothing when nothing was sent. One that can't be read doesn't make it free: the known price stays,
 * and without one it is null, which no table of articles takes.
 */
export const priceOr = (value: unknown, known: unknown): number | null =>
  value === null || value === undefined || value === '' ? 0 : numberOr(value, numberOr(known, null))

/** 1 or 0; the fallback when nothing was sent, while an empty text is 0. */
export const flagOr = <T>(value: unknown, fallback: T): 0 | 1 | T => {
  const number = value === '' ? 0 : numberOr(value, null)
  return number === null ? fallback : number === 0 ? 0 : 1
}

export const oneOf = <T extends string>(value: unknown, known: readonly T[], fallback: T): T =>
  known.find((each) => each === value) ?? fallback

/** Names by language: a text stays as it came, a record becomes its JSON. */
export const translationsOf = (value: unknown): string | null =>
  isRecord(value) ? JSON.stringify(value) : textOrNull(value)

/** The address of a page that may be opened or printed; empty for other schemes, some of which run a script. */
export const webAddressOf = (value: unknown): string =>
  /^https?:\/\/\S+$/i.test(textOf(value)) ? textOf(value) : ''
