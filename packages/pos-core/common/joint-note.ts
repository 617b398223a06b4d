/** Of two orders that become one: both parties' wishes still hold. */
export const jointNote = (notes: readonly (string | null | undefined)[]): string | null =>
  [...new Set(notes.filter(Boolean))].join('\n') || null
