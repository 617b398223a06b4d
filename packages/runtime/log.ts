/** Lines begin with their area in brackets: `[db]`, `[cloud]`, `[print]`. */
export interface Log {
  info(...parts: unknown[]): void
  warn(...parts: unknown[]): void
  error(...parts: unknown[]): void
}

export const consoleLog: Log = {
  info: (...parts) => console.log(...parts),
  warn: (...parts) => console.warn(...parts),
  error: (...parts) => console.error(...parts),
}

export interface LogMemory extends Log {
  lines: string[]
}

/**
 * The three levels share one array in the order of the calls, so a line doesn't tell which level
 * it came from.
 */
export function memoryLog(): LogMemory {
  const lines: string[] = []
  const keep = (...parts: unknown[]) => {
    // An Error leaves only its message here, without name or stack.
    lines.push(parts.map((part) => (part instanceof Error ? part.message : String(part))).join(' '))
  }
  return { lines, info: keep, warn: keep, error: keep }
}
