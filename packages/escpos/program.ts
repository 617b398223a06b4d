/*
 * Starts programs of the system and turns how they end into a value. A run gathers what the child
 * writes and settles when it closes; a bad exit, a kill or a failed start arrives in `error`
 * beside the output so far. Listening hands over lines as they come instead, until the returned
 * function kills the child.
 */
import { spawn } from 'node:child_process'
import type { Stop } from '@zoltpos/runtime/clock'

export interface ProgramEnd {
  output: string
  /** Why it didn't end well; null when it did. */
  error: string | null
}

/** Runs programs of the system; tests replace it. */
export interface Programs {
  platform: NodeJS.Platform
  run(
    program: string,
    args: readonly string[],
    options: { input?: Uint8Array | string; limitMs: number },
  ): Promise<ProgramEnd>
  /** One that goes on until it is stopped, and says something on each line. */
  listen(program: string, args: readonly string[], heard: (line: string) => void): Stop
}

const MOST_OUTPUT = 4 * 1024 * 1024

export const systemPrograms: Programs = {
  platform: process.platform,
  run: (program, args, { input, limitMs }) =>
    new Promise((done) => {
      const child = spawn(program, args, { windowsHide: true, timeout: limitMs, killSignal: 'SIGKILL' })
      let output = ''
      let complaint = ''
      const end = (error: string | null) => done({ output, error })
      child.stdout.setEncoding('utf8').on('data', (text: string) => {
        output += text
        // This kill reaches `close` with a signal, so it is told as 'timeout' just like a run past
        // `limitMs`.
        if (output.length > MOST_OUTPUT) child.kill('SIGKILL')
      })
      child.stderr.setEncoding('utf8').on('data', (text: string) => {
        complaint = (complaint + text).slice(-1000)
      })
      child.on('error', (error) => end(error.message))
      child.on('close', (code, signal) => {
        end(signal ? 'timeout' : code === 0 ? null : complaint.trim() || `${program}: exit ${code}`)
      })
      // A child that ends without reading its input breaks the pipe; with no listener that error
      // would be thrown in this process.
      child.stdin.on('error', () => {})
      child.stdin.end(input ?? '')
    }),
  listen(program, args, heard) {
    const child = spawn(program, args, { windowsHide: true, stdio: ['ignore', 'pipe', 'ignore'] })
    let rest = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      const lines = (rest + text).split('\n')
      // A chunk may end within a line, so the last piece waits here for the rest of it.
      rest = lines.pop()!
      for (const line of lines) heard(line.trim())
    })
    child.on('error', () => {})
    return () => void child.kill()
  },
}
