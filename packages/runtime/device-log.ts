/*
 * Each line goes to the given log at its own level, marked with area and time. A detail is first
 * copied by redact, which walks nested objects and arrays, then added as JSON.
 */
import { isoStamp } from '@zoltpos/pos-core/time'
import type { Clock } from './clock'
import type { Log } from './log'

const SECRET = new Set(['token', 'authorization', 'bearer', 'password', 'secret'])

export type DeviceLog = Record<'info' | 'warn' | 'error', (message: string, detail?: object) => void>

/** A fiscal device's own lines in the till's log. No secret and no whole signature ever gets there. */
export function deviceLog(area: 'fdm' | 'rt', { log, clock }: { log: Log; clock: Clock }): DeviceLog {
  const write = (level: keyof DeviceLog) => (message: string, detail?: object) =>
    log[level](
      `[${area}] ${isoStamp(clock.now())} ${message}`,
      ...(detail ? [JSON.stringify(redact(detail))] : []),
    )
  return { info: write('info'), warn: write('warn'), error: write('error') }
}

function redact(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redact)
  if (value === null || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      const key = name.toLowerCase()
      // The name decides before the value is looked at, so even a whole object under such a name
      // disappears.
      if (SECRET.has(key)) return [name, '«redacted»']
      return [name, key === 'digitalsignature' ? shortened(String(member ?? '')) : redact(member)]
    }),
  )
}

function shortened(signature: string) {
  if (!signature) return '∅'
  // A signature of 88 characters leaves its first 8 and …(88); of 12 or fewer, 8 would show most.
  return signature.length <= 12 ? '••••' : `${signature.slice(0, 8)}…(${signature.length})`
}
