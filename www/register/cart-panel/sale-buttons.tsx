/*
 * Draws the buttons that move an order on: send to the kitchen, print the preconto, pay, and open
 * the keypad where it is a dialog. The same buttons are laid out in one row of mostly icons on a
 * compact screen, or in two rows with text. Each reads its own state from the bill, the cart and
 * the screen, so the parent passes down layout and nothing else. Work that returns a promise is
 * handed to report, and busy fields on the screen lock the kitchen and preconto buttons meanwhile.
 */
import { ChefHat, Grid3x3, ReceiptText } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Spinner } from '../../ui/spinner'
import { useBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { toHandBack } from '../closing/money-taken'
import { printPreconto } from '../closing/preconto'
import { courseProgress } from '../courses'
import { openDialog } from '../dialogs/open'
import { useRegisterFlags } from '../flags'
import { sendComanda } from '../kitchen'
import { report } from '../message'
import { openPayment } from '../order'
import { usePosField } from '../screen'

interface SaleButtonsProps {
  compact: boolean
  /** The keypad opens over the page. */
  keypadButton: boolean
}

/** Where an order goes from here: to the kitchen, to the guest, to the payment. */
export function SaleButtons({ compact, keypadButton }: SaleButtonsProps) {
  const { kitchenOn } = useRegisterFlags()
  const pay = <PayButton stacked={compact} />
  // False when no button is wanted, which React draws as nothing, so both layouts can place it
  // without a test.
  const keypad = keypadButton && <KeypadButton compact={compact} />
  if (compact)
    return (
      <div className="flex gap-1.5">
        {kitchenOn && <KitchenButton iconOnly />}
        <PrecontoButton iconOnly />
        {pay}
        {keypad}
      </div>
    )
  return (
    <div className="flex flex-col gap-1.5">
      {/* The longer text gets the more room. */}
      <div className="flex gap-1.5 *:flex-auto">
        {kitchenOn && <KitchenButton />}
        <PrecontoButton />
      </div>
      <div className="flex gap-1.5">
        {pay}
        {keypad}
      </div>
    </div>
  )
}

/**
 * Shared by the kitchen and preconto buttons, which stand side by side and have to match in height
 * and wrapping.
 */
const SECOND = 'h-auto min-h-12 min-w-min shrink gap-2 whitespace-normal px-2 text-sm leading-tight'

function KitchenButton({ iconOnly }: { iconOnly?: boolean }) {
  const { t } = useTranslation()
  // This flag alone decides the click: with it the kitchen dialog opens, without it the comanda is
  // sent at once. The suite mode below changes the title, and the strip of courses needs both.
  const { suiteUiOn } = useRegisterFlags()
  const [suiteMode] = usePosField('suiteMode')
  const [busy] = usePosField('kitchenBusy')
  // Also the button's key, so when the text changes React mounts a new button instead of updating
  // the old one. In the icon layout it is the accessible name as well.
  const text = busy ? t('pos.sending') : t('pos.comanda')
  const title = t(suiteMode ? 'pos.comanda_suite_title' : 'pos.comanda_all_title')
  return (
    <Button
      key={text}
      variant="outline"
      title={iconOnly ? `${text} — ${title}` : title}
      aria-label={iconOnly ? text : undefined}
      aria-busy={busy}
      disabled={busy}
      className={mergeClassNames(SECOND, 'relative overflow-hidden', iconOnly && 'h-14 w-12')}
      onClick={() => {
        if (suiteUiOn) openDialog('kitchen')
        else void report(sendComanda())
      }}
    >
      {busy ? <Spinner className="size-5" /> : <ChefHat className="size-5" />}
      {!iconOnly && text}
      {suiteUiOn && suiteMode && <CourseStrip />}
    </Button>
  )
}

/** One piece for each course: sent, next, later. */
function CourseStrip() {
  const { t } = useTranslation()
  // With courses 1, 2 and 3, the first sent and the second next, the pieces are coloured as sent,
  // next and plain. A total of 0 draws nothing, which also avoids a progress bar whose highest
  // value is 0.
  const { courses, sent, total, next } = courseProgress(useCartStore((cart) => cart.items))
  if (!total) return null
  return (
    <span
      data-suite-progress
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={total}
      aria-valuenow={sent}
      aria-label={t('pos.kitchen_send.progress', { sent, total })}
      className="absolute inset-x-0 bottom-0 flex h-1 gap-px"
    >
      {courses.map(({ course, sent: isSent }) => (
        <span
          key={course}
          className={mergeClassNames(
            'flex-1 bg-secondary',
            isSent && 'bg-success',
            course === next && 'bg-primary/50',
          )}
        />
      ))}
    </span>
  )
}

function PrecontoButton({ iconOnly }: { iconOnly?: boolean }) {
  const { t } = useTranslation()
  const [busy] = usePosField('precontoBusy')
  // The selector returns a boolean, so the button renders again when the cart becomes empty or
  // stops being so, not for each line.
  const empty = useCartStore((cart) => !cart.items.length)
  return (
    <Button
      variant="outline"
      title={t('pos.preconto')}
      aria-label={iconOnly ? t('pos.preconto') : undefined}
      disabled={empty || busy}
      className={mergeClassNames(SECOND, iconOnly && 'h-14 w-12')}
      onClick={() => void report(printPreconto())}
    >
      <ReceiptText className="size-5" />
      {!iconOnly && t(busy ? 'pos.preconto_preparing' : 'pos.preconto')}
    </Button>
  )
}

function PayButton({ stacked }: { stacked: boolean }) {
  const { t } = useTranslation()
  const { dueAfterPrepaid } = useBill()
  // Called for its subscription; the value isn't used. The next line is a plain call and not a
  // hook, so by itself it wouldn't render the button again when the prepaid lines change.
  usePosField('prepaidLines')
  // An amount other than 0 takes over the button: label and figure turn to the change, and it can
  // be pressed even with an empty cart. With 3.50 to hand back it shows 3.50 as change; with 0 it
  // shows what is due, and an empty cart disables it.
  const back = toHandBack()
  const empty = useCartStore((cart) => !cart.items.length)
  return (
    <Button
      disabled={empty && !back}
      className={mergeClassNames(
        'h-14 min-w-0 flex-1 gap-2.5 rounded-xl text-lg font-semibold tabular-nums',
        stacked && 'flex-col gap-0 px-1 leading-tight',
      )}
      onClick={() => void report(openPayment())}
    >
      <span className={stacked ? 'text-xs font-medium' : ''}>{t(back ? 'pos.change' : 'pos.pay')}</span>{' '}
      <span>{formatMoney(back || dueAfterPrepaid)}</span>
    </Button>
  )
}

function KeypadButton({ compact }: { compact: boolean }) {
  const { t } = useTranslation()
  // Serves as tooltip and accessible name, since the button shows just an icon.
  const title = t('pos.numpad_open')
  return (
    <Button
      variant="outline"
      title={title}
      aria-label={title}
      className={compact ? 'h-14 w-12 px-0' : 'size-14 px-0'}
      onClick={() => openDialog('keypad')}
    >
      <Grid3x3 className="size-5" />
    </Button>
  )
}
