/*
 * Shows how much memory the till uses now, and a short history of memory and processor load. The
 * figures come from one request whose answer holds the current values and the samples; the heap of
 * the interface is measured here and added to them. Without samples a line of text takes the place
 * of the table.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatTime } from '../format/time'
import { api } from '../shell/api'
import { SettingsSection } from './section'
import { useAnswer } from './use-answer'

/**
 * The table takes this many samples from the end of the list and turns them round: of 30 samples
 * it shows index 29 down to 18.
 */
const SHOWN = 12

/**
 * Expects KiB and rounds to whole numbers: 153600 becomes "150 MB".
 */
const megabytes = (kib: number) => `${(kib / 1024).toFixed(0)} MB`

/** Some engines don't say. */
function interfaceHeap(): number | null {
  // `memory` is not part of the standard type, hence the cast. It counts bytes, which are turned
  // into KiB to suit megabytes(): 52428800 gives 51200, shown as "50 MB".
  const { memory } = performance as { memory?: { usedJSHeapSize?: number } }
  return memory?.usedJSHeapSize ? Math.round(memory.usedJSHeapSize / 1024) : null
}

export function PerformancePanel() {
  const { t } = useTranslation()
  const metrics = useAnswer(() => api.invoke('perf:metrics'))
  // Measured once when the panel opens; later renders keep the figure.
  const [ownHeap] = useState(interfaceHeap)
  if (!metrics) return null
  const { current, samples } = metrics
  const processes = t('about.perf_processes', { count: current.processes })
  // A heap that couldn't be measured is left out rather than shown as zero.
  const facts = [
    [t('about.perf_memory'), `${megabytes(current.totalKb)} · ${processes}`],
    [t('about.perf_main_heap'), megabytes(current.mainHeapKb)],
    ...(ownHeap === null ? [] : [[t('about.perf_ui_heap'), megabytes(ownHeap)]]),
  ]
  return (
    <SettingsSection label={t('about.perf_title')}>
      <dl className="grid gap-3 sm:grid-cols-3">
        {facts.map(([name, value]) => (
          <div key={name} className="rounded-lg bg-muted px-4 py-3">
            <dt className="text-sm text-muted-foreground">{name}</dt>
            <dd className="font-semibold tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      <p className="text-sm text-muted-foreground">
        {t(samples.length > 0 ? 'about.perf_history' : 'about.perf_none')}
      </p>
      {samples.length > 0 && (
        <table className="w-full text-sm tabular-nums">
          <thead className="text-muted-foreground">
            <tr>
              {[t('about.perf_time'), t('about.perf_memory'), t('about.perf_cpu')].map((name) => (
                <th key={name} className="py-1 text-left font-medium last:text-right">
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {samples
              .slice(-SHOWN)
              .reverse()
              .map((sample) => (
                <tr key={sample.at} className="border-t">
                  <td className="py-1.5">{formatTime(new Date(sample.at).toISOString())}</td>
                  <td>{megabytes(sample.totalKb)}</td>
                  <td className="text-right">{sample.cpuPercent.toFixed(1)} %</td>
                </tr>
              ))}
          </tbody>
        </table>
      )}
    </SettingsSection>
  )
}
