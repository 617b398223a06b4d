/*
 * Listens to the progress of the cloud sync and shows it as a small toast with a bar. The listener
 * is set up once on mount; it decides which events count, puts the latest into state and lets a
 * timer take it away when no more come.
 */
import type { SyncProgress } from '@zoltpos/pos-core/events'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { isTextKey } from '../shell/i18n/translator'
import { Layer } from '../ui/layer'
import { Spinner } from '../ui/spinner'

/**
 * Counted from the last event shown, so a finished sync stays visible at 100 % for this long.
 */
const QUIET_MS = 2500

/** Shows that the catalogue is coming down from the back office. */
export function SyncProgressToast() {
  const { t } = useTranslation()
  const [progress, setProgress] = useState<SyncProgress | null>(null)

  useEffect(() => {
    // Tells the listener whether the toast is up: set while it shows, undefined otherwise.
    let timer: ReturnType<typeof setTimeout> | undefined
    const stop = api.onCloudSyncProgress((event) => {
      // A single step, or the end of one that was never shown, is no news.
      if (!timer && !(event.total > 1 && event.done < event.total)) return
      clearTimeout(timer)
      timer = setTimeout(() => {
        // Without this the toast would still count as shown, and a single step would bring it
        // back.
        timer = undefined
        setProgress(null)
      }, QUIET_MS)
      setProgress(event)
    })
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [])

  if (!progress) return null
  const { section, done, total } = progress
  // 3 of 8 gives 38; a total of 0 gives 0 instead of NaN, and done beyond total stops at 100.
  const percent = total ? Math.min(100, Math.round((done / total) * 100)) : 0
  // A section without a text of its own is shown by its raw name below.
  const key = `sync.section_${section}`
  return (
    // Beside the keypad where there is room, and never over it.
    <Layer
      on="news"
      className="inset-x-0 bottom-5 flex justify-center px-4 lg:right-auto lg:w-96 lg:pl-6 lg:pr-0"
    >
      <div
        role="status"
        className="panel border w-full max-w-sm animate-rise rounded-xl bg-card-solid p-4 text-sm shadow-lg"
      >
        <div className="flex items-center gap-3">
          <Spinner className="size-5" />
          <span className="flex-1 font-medium">{t('sync.updating_catalog')}</span>
          <span className="tabular-nums text-muted-foreground">{percent} %</span>
        </div>
        <div className="my-2.5 h-1.5 overflow-hidden rounded-full bg-secondary">
          <div
            className="h-full rounded-full bg-primary transition-[width] duration-300"
            style={{ width: `${percent}%` }}
          />
        </div>
        <p className="tabular-nums text-muted-foreground">
          {done}/{total} — {isTextKey(key) ? t(key) : section}
        </p>
      </div>
    </Layer>
  )
}
