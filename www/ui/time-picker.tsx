/*
 * Picks a time in two grids, hours above minutes. An hour is reported at once with final false, a
 * minute with final true, so the parent can tell when the choice is complete. The hour is also
 * kept here, because the minute tapped next has to be joined to it.
 */
import { formatHm, parseHm, twoDigits } from '@zoltpos/pos-core/calendar'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from './class-names'

interface TimePickerProps {
  /** "09:30", or empty. */
  value?: string | null
  /** Minutes between two choices. */
  step: number
  /** `final`: the minute is chosen too. */
  onPick: (time: string, final: boolean) => void
}

export function TimePicker({ value, step, onPick }: TimePickerProps) {
  const { t } = useTranslation()
  const time = parseHm(value)
  // Read from value on the first render only. A minute is marked only while this hour is that of
  // value.
  const [hour, setHour] = useState(time?.h)
  // Rounded up, so a step that doesn't divide 60 still gets its last choice: 25 gives 0, 25 and
  // 50. The step must be above 0.
  const steps = Array.from({ length: Math.ceil(60 / step) }, (_, at) => at * step)
  // A minute off the steps stays visible: 09:37 with a step of 15 gives 0, 15, 30, 37, 45. The set
  // drops it when it is a step already.
  const minutes = [...new Set(time ? [...steps, time.min] : steps)].sort((a, b) => a - b)
  return (
    <div className="mx-auto flex w-full max-w-sm flex-col gap-4">
      <Choices
        title={t('ui.hours')}
        values={Array.from({ length: 24 }, (_, at) => at)}
        chosen={hour}
        onChoose={(h) => {
          setHour(h)
          // The minute is kept: 11 tapped at 09:30 reports 11:30. Without a time it is 0.
          onPick(formatHm(h, time?.min ?? 0), false)
        }}
      />
      <Choices
        title={t('ui.minutes')}
        values={minutes}
        chosen={time && time.h === hour ? time.min : undefined}
        onChoose={(min) => onPick(formatHm(hour ?? time?.h ?? 0, min), true)}
      />
    </div>
  )
}

interface ChoicesProps {
  title: string
  values: number[]
  chosen?: number
  onChoose: (value: number) => void
}

const Choices = ({ title, values, chosen, onChoose }: ChoicesProps) => (
  <section>
    <h3 className="mb-1.5 text-sm font-medium text-muted-foreground">{title}</h3>
    <div className="grid grid-cols-6 gap-1.5">
      {values.map((value) => (
        <button
          key={value}
          type="button"
          aria-pressed={value === chosen}
          onClick={() => onChoose(value)}
          className={mergeClassNames(
            'flex h-touch items-center justify-center rounded-lg bg-muted text-sm font-medium tabular-nums transition-colors hover:bg-accent',
            value === chosen && 'bg-primary font-bold text-primary-foreground hover:bg-primary',
          )}
        >
          {twoDigits(value)}
        </button>
      ))}
    </div>
  </section>
)
