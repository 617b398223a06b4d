/*
 * Shows what still has to go to the kitchen and offers the fitting next step. With suite mode off,
 * the main button sends the order as a whole, or offers a resend once nothing is unsent. With it
 * on, the order goes course by course: the footer sends the next course, and the list below
 * handles the others. Everything shown is worked out from the cart's items on each render, so the
 * dialog follows the cart while it is open.
 */
import { countCartItems } from '@zoltpos/pos-core/cart-lines'
import { Check, ChefHat, Zap } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { Spinner } from '../../ui/spinner'
import { Switch } from '../../ui/switch'
import { useCartStore } from '../cart/cart'
import {
  type CourseProgress,
  courseLabel,
  courseProgress,
  coursesToChoose,
  isAutoFireCourse,
  isUnsent,
} from '../courses'
import { askResend, sendComanda, sendCourse, toggleSuite } from '../kitchen'
import { report } from '../message'
import { usePosField } from '../screen'
import type { DialogLife } from './dialogs'

/** What the kitchen has of the order, and what it gets next. */
export default function KitchenSendDialog({ onClose: close }: DialogLife) {
  const { t } = useTranslation()
  const [suiteMode] = usePosField('suiteMode')
  const [kitchenBusy] = usePosField('kitchenBusy')
  const [busyFire] = usePosField('busyFire')
  const items = useCartStore((cart) => cart.items)
  // Either kind of kitchen work locks the whole dialog. Both close handlers are withheld too, so
  // it can't be dismissed in the middle of sending.
  const busy = kitchenBusy || busyFire !== null
  const progress = courseProgress(items)
  // Counts the unsent items by the cart's own counting rule, which need not equal the number of
  // lines. Used only while suite mode is off.
  const toSend = countCartItems(items.filter(isUnsent))
  // Closes the dialog once the reported sending has settled. The send buttons in the course list
  // call report without this step, so the dialog stays open there and further courses can follow.
  const send = (sending: Promise<void>) => void report(sending).then(close)
  // Closes this dialog first, then lets askResend take over. The optional test picks the courses:
  // a row in the list passes one that matches only its own course, while the footer passes none.
  const resend = (wanted?: (course: number) => boolean) => {
    close()
    askResend(wanted)
  }
  // Shared by both modes, so that spinner, "sending" label and lock look the same. The label given
  // here shows only while nothing is being sent.
  const mainButton = (label: string, onClick: () => void) => (
    <Button size="lg" className="h-14" disabled={busy} onClick={onClick}>
      {busy ? <Spinner className="size-5" /> : <ChefHat className="size-5" />}
      {busy ? t('pos.sending') : label}
    </Button>
  )

  return (
    <Dialog
      title={t('pos.kitchen_send.title')}
      onClose={busy ? undefined : close}
      closeLabel={busy ? undefined : t('common.close')}
      footer={
        !suiteMode ? (
          toSend > 0 ? (
            mainButton(t('pos.comanda'), () => send(sendComanda()))
          ) : (
            <Button size="lg" variant="secondary" disabled={busy} onClick={() => resend()}>
              {t('pos.kitchen_send.resend')}
            </Button>
          )
        ) : progress.next !== null ? (
          mainButton(t('pos.kitchen_send.send_next', { course: courseLabel(progress.next) }), () =>
            send(sendCourse(progress.next!)),
          )
        ) : (
          <p className="flex min-h-12 items-center justify-center gap-2 font-medium text-success-ink">
            <Check className="size-5" />
            {t('pos.kitchen_send.everything_sent')}
          </p>
        )
      }
    >
      <Switch
        on={suiteMode}
        disabled={busy}
        label={t('pos.suite_mode_label')}
        hint={t('pos.kitchen_send.suite_hint')}
        onChange={() => void toggleSuite()}
      />
      {suiteMode ? (
        <>
          <EntryCourse disabled={busy} />
          <Progress
            progress={progress}
            busy={busy}
            onResend={(course) => resend((sent) => sent === course)}
          />
        </>
      ) : (
        <p className="mt-4 text-muted-foreground">
          {toSend > 0 ? t('pos.kitchen_send.all_count', { count: toSend }) : t('pos.kitchen_send.all_sent')}
        </p>
      )}
    </Dialog>
  )
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h3 className="mt-5 mb-2 text-sm font-semibold text-muted-foreground">{children}</h3>
)

/** The course that new lines enter. */
function EntryCourse({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation()
  // The choice lives in the screen's fields and not in this component, so it is not lost when the
  // dialog unmounts.
  const [chosen, choose] = usePosField('defaultCourse')
  return (
    <>
      <Heading>{t('pos.enter_on_course')}</Heading>
      <div className="flex flex-wrap gap-2">
        {coursesToChoose().map((course) => (
          <Button
            key={course}
            variant={course === chosen ? 'default' : 'secondary'}
            aria-pressed={course === chosen}
            disabled={disabled}
            className="h-11"
            onClick={() => choose(course)}
          >
            {courseLabel(course)}
            {isAutoFireCourse(course) && <Zap className="size-4" />}
          </Button>
        ))}
      </div>
    </>
  )
}

interface ProgressProps {
  /**
   * The parent's own result, passed down so that the footer and the list agree on which course is
   * next.
   */
  progress: CourseProgress
  busy: boolean
  /**
   * Gets the course number of the row; the parent turns it into a test for askResend.
   */
  onResend: (course: number) => void
}

/**
 * Each row gets the button that fits its state. With course 1 sent, 2 next and 3 waiting, row 1
 * offers a resend, row 2 has no button because the footer already sends it, and row 3 can be sent
 * ahead of its turn. The key on the resend button makes React mount a new button when a row turns
 * to sent, rather than reuse the Send button that was just pressed.
 */
function Progress({ progress, busy, onResend }: ProgressProps) {
  const { t } = useTranslation()
  // The counts go into the heading, and a total of zero adds the text for an empty order. The next
  // course is marked by its border colour.
  const { courses, sent, total, next } = progress
  return (
    <>
      <Heading>{t('pos.kitchen_send.progress', { sent, total })}</Heading>
      {!total && <p className="text-muted-foreground">{t('pos.kitchen_send.nothing')}</p>}
      <ul className="flex flex-col">
        {courses.map(({ course, qty, sent: isSent }) => (
          <li key={course} className="flex min-h-13 items-center gap-3 border-b last:border-0">
            <span
              className={mergeClassNames(
                'flex size-6 shrink-0 items-center justify-center rounded-full border-2 border-input',
                isSent && 'border-success bg-success text-white',
                course === next && 'border-primary',
              )}
            >
              {isSent && <Check className="size-4" />}
            </span>
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium">{courseLabel(course)}</span>
              <span className="block text-sm text-muted-foreground">
                {t('pos.course_qty', { count: qty })} ·{' '}
                {isSent ? t('pos.status_sent') : t('pos.kitchen_send.to_send')}
              </span>
            </span>
            {isSent ? (
              <Button key="resend" variant="ghost" disabled={busy} onClick={() => onResend(course)}>
                {t('pos.kitchen_send.resend')}
              </Button>
            ) : (
              course !== next && (
                <Button variant="outline" disabled={busy} onClick={() => void report(sendCourse(course))}>
                  {t('pos.kitchen_send.send')}
                </Button>
              )
            )}
          </li>
        ))}
      </ul>
    </>
  )
}
