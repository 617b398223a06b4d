/*
 * Wraps the till's log so that a line carries the tag [rt] and a timestamp, and any data beside
 * the message is redacted before it is turned into JSON.
 */
import { isRecord } from '@zoltpos/pos-core/fields'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'

/**
 * Tested against the whole key in either case, so `Token` is masked while `tokenCount` is written
 * out.
 */
const SECRET = /^(authorization|token|bearer|password|secret)$/i

/** The printers' own lines in the log: with their time, and without anybody's password. */
export function rtLog({ log, clock }: Pick<Till, 'log' | 'clock'>) {
  const write =
    (level: 'info' | 'warn' | 'error') =>
    (message: string, data?: unknown): void => {
      const line = `[rt] ${isoStamp(clock.now())} ${message}`
      if (data === undefined) log[level](line)
      else log[level](line, JSON.stringify(redacted(data)))
    }
  return { info: write('info'), warn: write('warn'), error: write('error') }
}

export type RtLog = ReturnType<typeof rtLog>

/**
 * Rebuilds arrays and records level by level, so nested keys are reached too and the caller's
 * object stays unchanged.
 */
function redacted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redacted)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, each]) => [name, SECRET.test(name) ? '«redacted»' : redacted(each)]),
  )
}
