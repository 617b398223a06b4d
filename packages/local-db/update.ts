import type { Value } from './store'

/** The UPDATE that writes what a patch names, or null when it names nothing that may be written. */
export function buildUpdate(
  table: string,
  patch: object,
  columns: readonly string[],
  id: string,
): { sql: string; params: Value[] } | null {
  // Only names from `columns` reach the statement, never a key of the patch that isn't one of them.
  const named = Object.entries(patch).filter(([key, value]) => columns.includes(key) && value !== undefined)
  if (!named.length) return null
  return {
    sql: `UPDATE ${table} SET ${named.map(([key]) => `${key} = ?`).join(', ')} WHERE id = ?`,
    params: [...named.map(([, value]) => (typeof value === 'boolean' ? Number(value) : value)), id],
  }
}
