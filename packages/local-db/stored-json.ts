import { type Fields, isRecord } from '@zoltpos/pos-core/fields'

// Columns that hold JSON. One unreadable row must not stop what reads it.

export function storedJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(text || 'null')
  } catch {
    return null
  }
}

export function storedList<T = unknown>(text: string | null | undefined): T[] {
  const value = storedJson(text)
  return Array.isArray(value) ? value : []
}

export function storedRecord(text: string | null | undefined): Fields | null {
  const value = storedJson(text)
  return isRecord(value) ? value : null
}
