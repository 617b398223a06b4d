/*
 * Covers the whole screen with a choice about a waiting update for as long as the shared state
 * says 'full'. That state brings the version and the three ways out: install now, at a chosen
 * time, or later. The buttons only call these; nothing here closes the layer, which goes when the
 * view changes. The one thing kept locally is whether the times to choose from are showing.
 */
import { ShieldAlert } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { CRITICAL_SCHEDULE_OPTIONS } from '../state/critical-update'
import { useCriticalUpdate } from '../state/use-critical-update'
import { Button } from '../ui/button'
import { Layer } from '../ui/layer'
import { Unasked, useUnread } from '../ui/unasked'
import { useKeys } from '../ui/use-keys'

/** Asks for a decision on an update that should not wait. */
export function CriticalUpdateDialog() {
  const update = useCriticalUpdate()
  // In any other view the question is unmounted, so it opens again with its first set of buttons.
  if (update.view !== 'full') return null
  return (
    <Unasked>
      <Layer on="criticalUpdate" className="inset-0 animate-fade overflow-y-auto bg-background">
        <Question {...update} />
      </Layer>
    </Unasked>
  )
}

function Question({ version, installNow, schedule, snooze }: ReturnType<typeof useCriticalUpdate>) {
  const { t } = useTranslation()
  // Swaps one set of buttons for the other and does no more: nothing is scheduled until a time is
  // pressed, and "cancel" leads back to the first set without snoozing.
  const [planning, setPlanning] = useState(false)
  // Answers false to every key, so no key decides anything here. The registration is made for the
  // sake of `covers`.
  useKeys(() => false, { covers: true })
  // As long as useUnread gives true, `inert` keeps pointer and focus away from everything inside,
  // so no button can be pressed. The text is visible all the same.
  return (
    <div
      inert={useUnread()}
      role="alertdialog"
      aria-modal
      aria-labelledby="critical-update"
      className="mx-auto flex min-h-full max-w-2xl flex-col items-center justify-center gap-5 p-8 text-center"
    >
      <span className="rounded-full bg-primary-soft p-5 text-primary-ink">
        <ShieldAlert className="size-10" />
      </span>
      <h1 id="critical-update" className="text-balance text-3xl font-semibold tracking-tight">
        {t('update.critical.title')}
      </h1>
      <p className="text-pretty text-muted-foreground">{t('update.critical.intro', { version })}</p>
      <div className="panel border flex flex-col gap-3 rounded-2xl p-6 text-left text-sm">
        <p>{t('update.critical.what')}</p>
        <p>{t('update.critical.why')}</p>
        <p>{t('update.critical.reassure')}</p>
      </div>
      {planning ? (
        <div className="flex w-full flex-col gap-3">
          <h2 className="font-semibold">{t('update.critical.schedule_when')}</h2>
          <div className="flex gap-3">
            {CRITICAL_SCHEDULE_OPTIONS.map((option) => (
              <Button
                key={option}
                variant="outline"
                size="lg"
                className="h-14 flex-1"
                onClick={() => schedule(option)}
              >
                {t(`update.critical.sched_${option}`)}
              </Button>
            ))}
          </div>
          <Button variant="ghost" onClick={() => setPlanning(false)}>
            {t('common.cancel')}
          </Button>
        </div>
      ) : (
        <div className="flex w-full flex-col gap-3">
          <Button size="lg" className="h-14" onClick={installNow}>
            {t('update.critical.now')}
          </Button>
          <div className="flex gap-3 *:flex-1">
            <Button variant="outline" size="lg" className="h-14" onClick={() => setPlanning(true)}>
              {t('update.critical.schedule')}
            </Button>
            <Button variant="outline" size="lg" className="h-14" onClick={snooze}>
              {t('update.critical.later')}
            </Button>
          </div>
        </div>
      )}
      <p className="text-sm text-muted-foreground">{t('update.critical.footer')}</p>
    </div>
  )
}
