/*
 * Lets the cashier tick courses that were already fired and send them to the kitchen again. The
 * ticked course numbers are the only local state, and the count on the button and the select-all
 * label are derived from them on each render. While a fire is running, the screen's busyFire field
 * blocks sending, closing and the checkboxes.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { doResend } from '../kitchen'
import { report } from '../message'
import { type FiredCourse, usePosField } from '../screen'
import type { DialogLife } from './dialogs'

interface KitchenResendProps extends DialogLife {
  options: FiredCourse[]
  /**
   * Course numbers ticked at the start. They only seed the state, so a later change of this prop
   * has no effect on an open dialog.
   */
  preselected: number[]
}

/** Which courses the kitchen gets once more. */
export default function KitchenResend({ options, preselected, onClose }: KitchenResendProps) {
  const { t } = useTranslation()
  const [busyFire] = usePosField('busyFire')
  const busy = busyFire !== null
  const [chosen, setChosen] = useState<readonly number[]>(preselected)
  // Adds up the pieces and not the courses: with courses of 3 and 2 pieces, ticking only the first
  // gives 3, and both give 5.
  const count = options.reduce((sum, one) => (chosen.includes(one.course) ? sum + one.count : sum), 0)
  // Decides whether the button above the list selects or clears everything. That button is drawn
  // only when there is more than one course.
  const isAll = options.every(({ course }) => chosen.includes(course))
  // Builds a new array each time, because React would not notice a change made inside the old one.
  const toggle = (course: number) =>
    setChosen(chosen.includes(course) ? chosen.filter((one) => one !== course) : [...chosen, course])

  return (
    <Dialog
      title={t('pos.resend_what_title')}
      onClose={busy ? undefined : onClose}
      footer={
        <>
          <Button size="lg" variant="secondary" disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={busy || !chosen.length} onClick={() => void report(doResend(chosen))}>
            {busy ? t('pos.sending') : t('pos.resend_btn', { count })}
          </Button>
        </>
      }
    >
      <p className="text-muted-foreground">
        {t('pos.resend_already_sent')} {t('pos.resend_choose_courses')}
      </p>
      {options.length > 1 && (
        <Button
          variant="ghost"
          className="mt-2 -ml-4 text-primary-ink"
          onClick={() => setChosen(isAll ? [] : options.map(({ course }) => course))}
        >
          {t(isAll ? 'pos.deselect_all' : 'pos.select_all')}
        </Button>
      )}
      <div className="my-3 flex flex-col gap-2">
        {options.map(({ course, label, count: pieces }) => (
          <label
            key={course}
            className="flex min-h-14 cursor-pointer items-center gap-3 rounded-xl border px-4 has-checked:border-primary/60 has-checked:bg-primary-soft"
          >
            <input
              type="checkbox"
              className="size-6 accent-primary"
              checked={chosen.includes(course)}
              disabled={busy}
              onChange={() => toggle(course)}
            />
            <span className="min-w-0 flex-1 font-medium">{label}</span>
            <span className="text-sm text-muted-foreground">{t('pos.course_qty', { count: pieces })}</span>
          </label>
        ))}
      </div>
      <p className="text-sm text-muted-foreground">{t('pos.resend_logged')}</p>
    </Dialog>
  )
}
