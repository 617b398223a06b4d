/** What a call answers when the till could not write, and the interface says in its words. */
export const DISK_FULL = 'disk_full'

// The last one: the database needs a small file beside it to be opened.
const CODES: unknown[] = ['SQLITE_FULL', 'ENOSPC', 'SQLITE_IOERR_SHMSIZE']

export const isDiskFull = (error: unknown): boolean =>
  CODES.includes((error as { code?: unknown } | null | undefined)?.code)
