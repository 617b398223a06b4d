import { FdmError } from '@zoltpos/pos-core/fiscal-belgium/fdm-error'

/** Without a readable answer nobody knows: the same event is sent again, with its number, before any other. */
export const mayHaveSigned = (error: unknown): boolean =>
  error instanceof FdmError &&
  (error.kind === 'network' ||
    error.kind === 'timeout' ||
    (error.kind === 'unknown' && error.code === 'INTERNAL_ERROR'))

const EVENT_FAULTS = new Set([
  'INVALID_REQUEST',
  'UNDEFINED_ERROR',
  'UNDEFINED_OTHER',
  'UNKNOWN_POS',
  'UPDATE_POS_VATNO',
  'UPDATE_POS_ESTNO',
])

/**
 * What the module finds wrong with an event, it found wrong the first time. A full buffer or a lock only says that it
 * can't answer now: it may have signed before that.
 */
export const isAboutTheEvent = (error: unknown): boolean =>
  error instanceof FdmError && error.kind === 'graphql' && EVENT_FAULTS.has(error.code)

/** What it can't do with an event now, it may never be able to do. */
export const isHopeless = (error: unknown): boolean =>
  error instanceof FdmError &&
  (error.code === 'INTERNAL_ERROR' || error.code === 'CORRUPT_RECORD_ENCOUNTERED')

export const isDuplicate = (error: unknown): boolean =>
  error instanceof FdmError && error.code === 'DUPLICATE_REQUEST'
