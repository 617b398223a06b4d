/*
 * Measures memory and processor use of the till's processes and keeps the latest 24 measurements
 * in memory. The figures come from the metrics function that is passed in; when it returns an
 * empty list, the current process measures itself. Samples can also be taken without keeping them,
 * which leaves the history and the processor reference untouched.
 */
import type { Clock } from '@zoltpos/runtime/clock'
import type { ProcessMetric } from '../shell/host'

export const PERF_SAMPLE_MS = 5 * 60_000
const PERF_MAX_SAMPLES = 24
export const PERF_FIRST_MS = 60_000

interface PerfSample {
  at: number
  totalKb: number
  byType: Record<string, number>
  processes: number
  cpuPercent: number
  mainHeapKb: number
}

export interface PerfProbe {
  sample(keep?: boolean): Promise<PerfSample>
  samples(): PerfSample[]
}

/** A short history of what the till's processes use. */
export function createPerfProbe(clock: Clock, metrics: () => Promise<ProcessMetric[]>): PerfProbe {
  let history: PerfSample[] = []
  let reference: { at: number; cpuMs: number } | null = null

  const ownUse = (at: number, keep: boolean): ProcessMetric => {
    const { user, system } = process.cpuUsage()
    const cpuMs = (user + system) / 1000
    // Processor time spent since the last kept sample, as a share of the time that passed: 3000 ms
    // within 300,000 ms is 1 %. The first sample has nothing to compare with and gives 0, and the
    // minimum of 1 ms prevents a division by zero.
    const cpuPercent = reference ? ((cpuMs - reference.cpuMs) / Math.max(1, at - reference.at)) * 100 : 0
    // A passing look must not move the reference, or the next kept sample would cover only the
    // time since that look.
    if (keep) reference = { at, cpuMs }
    return { type: 'main', memoryKb: Math.round(process.memoryUsage.rss() / 1024), cpuPercent }
  }

  return {
    async sample(keep = true) {
      const found = await metrics()
      const at = clock.now()
      const used = found.length > 0 ? found : [ownUse(at, keep)]
      const byType: Record<string, number> = {}
      for (const { type, memoryKb } of used) byType[type] = (byType[type] ?? 0) + memoryKb
      const sample = {
        at,
        totalKb: used.reduce((sum, { memoryKb }) => sum + memoryKb, 0),
        byType,
        processes: used.length,
        cpuPercent: Math.round(used.reduce((sum, { cpuPercent }) => sum + cpuPercent, 0) * 10) / 10,
        mainHeapKb: Math.round(process.memoryUsage().heapUsed / 1024),
      }
      if (keep) history = [...history, sample].slice(-PERF_MAX_SAMPLES)
      return sample
    },
    // A copy, so callers can't change the history.
    samples: () => [...history],
  }
}
