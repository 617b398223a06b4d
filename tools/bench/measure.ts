import { readFileSync } from 'node:fs'
import type { TillProcess } from '../../tests/till'

/** The middle of several runs, in milliseconds: one slow run says nothing. */
export async function median(
  runs: number,
  step: (run: number) => unknown,
  before: () => unknown = () => {},
): Promise<number> {
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    await before()
    const start = performance.now()
    await step(run)
    times.push(performance.now() - start)
  }
  return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!
}

/** The most that a till took since its start; where the system doesn't remember that, what it takes now. */
export async function peakMb(till: TillProcess): Promise<number> {
  if (process.platform !== 'linux') return (await till.call('perf:metrics')).current.totalKb / 1024
  const status = readFileSync(`/proc/${till.process.pid}/status`, 'utf8')
  return Number(status.match(/VmHWM:\s+(\d+)/)?.[1]) / 1024
}
