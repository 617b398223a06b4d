/*
 * Draws cart lines as cards, either the whole cart or one course of it under a heading. The group
 * narrows the lines to its course, puts them in order, and joins each with its name, costs and
 * promotions from the bill. The heading is given the unfiltered lines, because the course helpers
 * it asks pick out the course themselves.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { Places } from '../../ui/places'
import { useBill } from '../cart/bill'
import type { CartLine } from '../cart/cart'
import { useLineName } from '../cart/line-name'
import { rowId } from '../cart/stored-line'
import { courseHasPendingSaved, courseHasUnsaved, courseLabel, courseOf, courseQty } from '../courses'
import { useRegisterFlags } from '../flags'
import { fireSuite } from '../kitchen'
import { report } from '../message'
import { usePosField } from '../screen'
import { CartLineCard } from './cart-line'

interface CourseGroupProps {
  lines: CartLine[]
  /** With it the group has a heading, and holds the lines of this course only. */
  course?: number
}

export function CourseGroup({ lines, course }: CourseGroupProps) {
  const { promoByItem, costOf } = useBill()
  const { kitchenOn } = useRegisterFlags()
  const nameOf = useLineName()
  // The test is for undefined, so a course numbered 0 would still filter. Filtering comes before
  // the ordering below, which therefore works on the lines of this course and can't place one
  // under a dish of another.
  const ofCourse = course === undefined ? lines : lines.filter((line) => courseOf(line) === course)
  const own = underTheirDish(ofCourse, rowId)
  return (
    <section>
      {course !== undefined && <CourseHeading lines={lines} course={course} />}
      <Places className="divide-y overflow-hidden rounded-xl border">
        {own.map((line) => (
          <CartLineCard
            key={line.id}
            line={line}
            name={nameOf(line)}
            {...costOf(line)}
            promotions={promoByItem.get(line.id)}
            kitchen={kitchenOn}
          />
        ))}
      </Places>
    </section>
  )
}

function CourseHeading({ lines, course }: Required<CourseGroupProps>) {
  const { t } = useTranslation()
  // Holds the number of the course being called, not a plain yes or no: with 2 in it, the button
  // of course 2 is disabled and says so, while that of course 3 can still be pressed.
  const [busyFire] = usePosField('busyFire')
  const label = courseLabel(course)
  // Both checks must be false, for saved lines that still wait and for lines not saved yet. If
  // either is true, a course above 1 gets a button to call it, and course 1 gets a note that it
  // goes with the comanda.
  const sent = !courseHasPendingSaved(lines, course) && !courseHasUnsaved(lines, course)
  return (
    // What follows the name goes below it where the cart is narrow.
    <header className="flex min-h-11 flex-wrap items-center justify-between gap-x-2 px-1 text-sm">
      <h3 className="min-w-0 wrap-break-word text-xs font-semibold uppercase tracking-wide">
        {label}
        <span className="ml-1.5 whitespace-nowrap font-normal normal-case tracking-normal text-muted-foreground">
          · {t('pos.course_qty', { count: courseQty(lines, course) })}
        </span>
      </h3>
      {sent ? (
        <span className="flex items-center gap-1 text-xs font-medium text-success-ink">
          <Check className="size-4" />
          {t('pos.status_sent')}
        </span>
      ) : course > 1 ? (
        <Button
          variant="outline"
          size="sm"
          disabled={busyFire === course}
          onClick={() => void report(fireSuite(course))}
        >
          {busyFire === course
            ? t('pos.sending')
            : t('pos.call_course', { course: label.toLocaleLowerCase() })}
        </Button>
      ) : (
        <em className="text-xs text-muted-foreground">{t('pos.goes_with_comanda')}</em>
      )}
    </header>
  )
}
