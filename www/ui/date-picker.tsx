/*
 * Shows one month as a grid of days, to be used by finger or keyboard. The month shown and the
 * focused day are separate states: the arrow keys move the day and carry it into the next or
 * previous month, while the chevrons and the page keys change the month alone. Nothing is stored
 * here as chosen; a day within `min` and `max` is handed to `onPick`, and the parent's `value`
 * decides what is highlighted.
 */
import {
  addMonths,
  daysInMonth,
  formatYmd,
  monthGrid,
  parseYmd,
  todayYmd,
  twoDigits,
  ymdInRange,
} from '@zoltpos/pos-core/calendar'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './button'
import { mergeClassNames } from './class-names'

/**
 * Falls back to French until a language is resolved.
 */
const useUiLanguage = () => useTranslation().i18n.resolvedLanguage ?? 'fr'

interface DatePickerProps {
  /** "2027-01-04", or empty. */
  value?: string | null
  /**
   * Both ends are optional; days outside them stay visible but can't be picked.
   */
  min?: string
  max?: string
  required?: boolean
  onPick: (date: string) => void
  onClear?: () => void
}

/** A month of days for the finger. */
export function DatePicker({ value, min, max, required, onPick, onClear }: DatePickerProps) {
  const { t } = useTranslation()
  const today = todayYmd(Date.now())
  // Without a readable value the calendar opens on today.
  const start = parseYmd(value) ?? parseYmd(today)!
  // `m` counts from one. The start is read on mounting alone: a later change of `value` moves the
  // highlight, not the month shown.
  const [{ y, m }, setMonth] = useState({ y: start.y, m: start.m })
  const [focused, setFocused] = useState(start.d)
  // The first ten characters are the date, so a value with a time behind it still marks its day.
  const chosen = value?.slice(0, 10)
  const grid = useRef<HTMLTableElement>(null)
  // The table takes the focus on mounting, so the arrow keys work at once; `preventScroll` keeps
  // the page from jumping.
  useEffect(() => grid.current?.focus({ preventScroll: true }), [])
  const free = (date: string) => ymdInRange(date, min, max)
  // Leaves `focused` alone, so 31 may stay the focused day in a month that is shorter.
  const turn = (by: number) => setMonth(addMonths(y, m, by))

  // Moves the focused day by one day or one week, so a step crosses at most one month's end.
  const walk = (days: number) => {
    const day = focused + days
    const length = daysInMonth(y, m)
    if (day >= 1 && day <= length) return setFocused(day)
    const next = addMonths(y, m, Math.sign(days))
    setMonth(next)
    // Seven days down from 30 January give 37, less 31 is 6 February. Seven up from 3 March 2027
    // give -4, plus February's 28 is the 24th. The length added is that of the month entered, the
    // one subtracted that of the month left.
    setFocused(day < 1 ? day + daysInMonth(next.y, next.m) : day - length)
  }
  const steer = (event: KeyboardEvent) => {
    // Up and down are a week, one row of the grid. Another key finds no entry and falls through to
    // the tests below.
    const days = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }[event.key]
    if (days) walk(days)
    else if (event.key === 'PageUp') turn(-1)
    else if (event.key === 'PageDown') turn(1)
    else if (event.key === 'Enter' || event.key === ' ') {
      // After a change of month the day may not exist.
      const date = focused <= daysInMonth(y, m) && formatYmd(y, m, focused)
      // The range must be tested here too: a disabled button stops a press, but this path never
      // goes through the button.
      if (date && free(date)) onPick(date)
    } else return
    // Reached by handled keys alone, so arrows and Space don't scroll the page while Tab and
    // Escape keep their effect.
    event.preventDefault()
  }

  return (
    <div className="mx-auto w-full max-w-sm">
      <div className="mb-2 flex items-center">
        <Button variant="ghost" size="icon" aria-label={t('ui.prev_month')} onClick={() => turn(-1)}>
          <ChevronLeft className="size-5" />
        </Button>
        <p aria-live="polite" className="flex-1 text-center font-semibold first-letter:uppercase">
          <MonthTitle y={y} m={m} />
        </p>
        <Button variant="ghost" size="icon" aria-label={t('ui.next_month')} onClick={() => turn(1)}>
          <ChevronRight className="size-5" />
        </Button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a grid takes the focus as a whole. */}
      <table ref={grid} role="grid" tabIndex={0} onKeyDown={steer} className="w-full table-fixed rounded-lg">
        <WeekdayNames />
        <tbody>
          {monthGrid(y, m).map((week, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the weeks are their places.
            <tr key={row}>
              {week.map((day, column) => {
                // biome-ignore lint/suspicious/noArrayIndexKey: an empty place has no name.
                if (!day) return <td key={`empty ${column}`} />
                // The same form as `value` and `today`, so that plain string comparison finds the
                // chosen and the current day.
                const date = formatYmd(y, m, day)
                return (
                  // biome-ignore lint/a11y/useFocusableInteractive: the grid has the focus.
                  <td
                    key={date}
                    // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: a cell of that grid.
                    role="gridcell"
                    aria-selected={date === chosen}
                    aria-current={date === today ? 'date' : undefined}
                    className="p-0.5"
                  >
                    <button
                      type="button"
                      tabIndex={-1}
                      disabled={!free(date)}
                      onClick={() => onPick(date)}
                      className={mergeClassNames(
                        'flex h-touch w-full items-center justify-center rounded-lg text-sm tabular-nums transition-colors',
                        'hover:bg-accent disabled:opacity-30',
                        day === focused && 'bg-accent',
                        date === today && 'ring-2 ring-primary ring-inset',
                        date === chosen && 'bg-primary font-bold text-primary-foreground hover:bg-primary',
                      )}
                    >
                      {day}
                    </button>
                  </td>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
      <div className="mt-3 flex justify-between">
        {!required && onClear ? (
          <Button variant="ghost" onClick={onClear}>
            {t('ui.clear')}
          </Button>
        ) : (
          <span />
        )}
        <Button variant="secondary" disabled={!free(today)} onClick={() => onPick(today)}>
          {t('ui.today')}
        </Button>
      </div>
    </div>
  )
}

/** The days are counted in UTC, so that no time zone shifts them. */
const format = (language: string, form: Intl.DateTimeFormatOptions, date: Date) =>
  new Intl.DateTimeFormat(language, { ...form, timeZone: 'UTC' }).format(date)

/**
 * `Intl` throws on a malformed language tag; the title then falls back to digits, such as 01/2027,
 * instead of breaking the calendar.
 */
function MonthTitle({ y, m }: { y: number; m: number }) {
  const language = useUiLanguage()
  try {
    // `Date.UTC` counts months from zero, hence `m - 1`.
    return format(language, { month: 'long', year: 'numeric' }, new Date(Date.UTC(y, m - 1, 1)))
  } catch {
    return `${twoDigits(m)}/${y}`
  }
}

/**
 * Names the columns from Monday to Sunday by formatting seven known dates, so no list per language
 * is needed.
 */
function weekdayNames(language: string) {
  try {
    // The first of January 2024 was a Monday.
    return [1, 2, 3, 4, 5, 6, 7].map((day) =>
      format(language, { weekday: 'narrow' }, new Date(Date.UTC(2024, 0, day))),
    )
  } catch {
    // French initials, again from Monday, for when the language tag is refused.
    return ['L', 'M', 'M', 'J', 'V', 'S', 'D']
  }
}

const WeekdayNames = () => (
  <thead>
    <tr className="text-xs text-muted-foreground uppercase">
      {weekdayNames(useUiLanguage()).map((name, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two days may share a letter.
        <th key={at} scope="col" className="pb-1 font-medium">
          {name}
        </th>
      ))}
    </tr>
  </thead>
)
