import { execFile } from 'node:child_process'

/** Runs a program of the system; null on any failure. Tests replace it with recorded outputs. */
export type Run = (
  program: string,
  args: string[],
  options?: { input?: string; limitMs?: number },
) => Promise<string | null>

export const run: Run = (program, args, { input, limitMs = 3000 } = {}) =>
  new Promise((done) => {
    const child = execFile(program, args, { timeout: limitMs, windowsHide: true }, (error, stdout) =>
      done(error ? null : stdout),
    )
    child.stdin?.on('error', () => {})
    child.stdin?.end(input ?? '')
  })
