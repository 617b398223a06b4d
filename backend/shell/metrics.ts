import type { Browser } from './browser'
import type { ProcessMetric } from './host'

/** What the till and its windows use, by kind of process. */
export async function browserMetrics(browsers: Browser[]): Promise<ProcessMetric[]> {
  const own = await Promise.all(
    browsers.map((browser) =>
      browser.call('SystemInfo.getProcessInfo').then(
        ({ processInfo }) => processInfo as { type: string; id: number }[],
        () => [],
      ),
    ),
  )
  const types = new Map([[process.pid, 'main'], ...own.flat().map(({ id, type }) => [id, type] as const)])
  // Half as much code as the till itself, for a question that is rarely asked.
  const { processes } = await import('systeminformation')
  const { list } = await processes()
  return list
    .filter(({ pid }) => types.has(pid))
    .map(({ pid, memRss, cpu }) => ({ type: types.get(pid)!, memoryKb: memRss, cpuPercent: cpu }))
}
