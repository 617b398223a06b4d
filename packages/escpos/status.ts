import type { PrinterHealth } from '@zoltpos/pos-core/events'

export type Fault = NonNullable<PrinterHealth['fault']>

/** The printer's four status bytes; one that it hasn't told yet is missing. */
export interface Status {
  /** Printer. */
  s1?: number
  /** Why it is offline. */
  s2?: number
  /** Which error. */
  s3?: number
  /** Paper sensors. */
  s4?: number
}

export type Query = 1 | 2 | 3 | 4
export const QUERIES: readonly Query[] = [1, 2, 3, 4]

const has = (byte: number | undefined, bits: number) => ((byte ?? 0) & bits) !== 0

/** The worst first: a cover is open because somebody changes the paper. */
export function faultOf({ s1, s2, s3, s4 }: Status): Fault | null {
  if (has(s4, 0x60) || has(s2, 0x20)) return 'paper_end'
  if (has(s2, 0x04)) return 'cover_open'
  if (has(s3, 0x0c)) return 'paper_jam'
  if (has(s3, 0x60) || has(s2, 0x40)) return 'printer_error'
  return has(s1, 0x08) ? 'offline' : null
}

export const paperNearEnd = ({ s4 }: Status) => has(s4, 0x0c) && !has(s4, 0x60)

const FIXED_BITS = 0x12

/** What the printer reports by itself, in the form of its answers. */
export function stateFromAsb([b0 = 0, b1 = 0, b2 = 0]: readonly number[]): Required<Status> {
  const when = (condition: boolean, bits: number) => (condition ? bits : 0)
  return {
    s1: FIXED_BITS | (b0 & 0x0c),
    s2:
      FIXED_BITS |
      when(has(b0, 0x20), 0x04) |
      when(has(b0, 0x40), 0x08) |
      when(has(b2, 0x0c), 0x20) |
      when(has(b1, 0x6c), 0x40),
    s3: FIXED_BITS | (b1 & 0x6c),
    s4: FIXED_BITS | when(has(b2, 0x03), 0x0c) | when(has(b2, 0x0c), 0x60),
  }
}

export const statusQuery = (query: Query) => Uint8Array.of(0x10, 0x04, query)

/** Drawer, online, error and paper: the printer then reports each change by itself. */
export const ASB_ENABLE = Uint8Array.of(0x1d, 0x61, 0x0f)

/** The printer answers with the same four letters once everything before has been printed. */
export const processIdRequest = (jobId: string) =>
  Buffer.concat([
    Uint8Array.of(0x1d, 0x28, 0x48, 6, 0, 0x30, 0x30),
    Buffer.from(jobId.padEnd(4, '0').slice(0, 4), 'ascii'),
  ])

/** Starts anywhere, so that two tills at one printer don't take each other's jobs for their own. */
export function jobIds(last = Math.floor(Math.random() * 1000)): () => string {
  return () => {
    last = (last + 1) % 1000
    return `R${String(last).padStart(3, '0')}`
  }
}
