/*
 * Draws the figures of a payment and the keys that change them. The amounts come in ready-made
 * through the view, and a key calls a method of the payment store, whose change comes back as new
 * props; nothing here keeps state. Once the bill is fully covered, the entry box and the keypad
 * give way to the change, if there is some, and a notice that nothing is left to pay.
 */
import { CircleCheck, Delete } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { BigAmount } from '../ui/big-amount'
import { mergeClassNames } from '../ui/class-names'
import { NumpadKey } from '../ui/numpad'
import { Choice } from './choice'
import type { Payment } from './payment'
import type { PaymentView } from './payment-dialog'

/** The amount due, what the customer gives, and what goes back. */
export function PaymentAmounts({ children, ...view }: PaymentView & { children: ReactNode }) {
  const { t } = useTranslation()
  const { payment, amounts, bill } = view
  // The rest is exact, and due is what the chosen method collects: with cash and steps of 0.05, a
  // rest of 12.32 gives due 12.30 and rounding -0.02. The line showing this disappears when
  // rounding is 0. A plus sign is added by hand, while a minus is left to formatMoney.
  const { started, fullyCovered, due, rest, rounding } = amounts
  return (
    <section className="flex min-w-0 flex-col gap-4 low:flex-row low:gap-3">
      <header className="flex min-w-0 gap-4 low:min-w-fit low:flex-1 low:flex-col low:gap-2.5">
        <div className="min-w-0 flex-1">
          <p className="text-base font-medium text-muted-foreground">
            {t(started ? 'pos.pay_remaining' : 'pos.total_to_pay')}
            {started && (
              <s className="ml-3 text-sm font-normal">
                {t('pos.payment_total_ticket')} {formatMoney(bill.total)}
              </s>
            )}
          </p>
          <BigAmount
            amount={fullyCovered ? 0 : due}
            className="[--most:4.5rem] low:[--most:2.75rem] tall:[--most:6rem]"
          />
        </div>
        <div className="flex shrink-0 flex-col items-end gap-2 low:flex-row low:items-center">
          {children}
          {rounding !== 0 && (
            <p className="mt-auto text-sm text-muted-foreground tabular-nums">
              {formatMoney(rest)} {t('pos.rounding_label')} {rounding > 0 && '+'}
              {formatMoney(rounding)}
            </p>
          )}
        </div>
      </header>
      {!fullyCovered && <Given {...payment} {...amounts} />}
      {fullyCovered && amounts.change > 0 && <Change amount={amounts.change} />}
    </section>
  )
}

/**
 * Both outcomes sit in the first grid column, so the side panel keeps its place when the keypad is
 * replaced.
 */
export function PaymentPad(view: PaymentView) {
  const { t } = useTranslation()
  if (!view.amounts.fullyCovered) return <Keypad {...view} />
  return (
    <div className="col-start-1 flex flex-col items-center justify-center gap-4 rounded-xl bg-success-soft p-6 text-center text-xl font-medium text-success-ink">
      <CircleCheck className="size-14" />
      {t('pos.pay_fully_covered')}
    </div>
  )
}

/**
 * The caller spreads payment first and amounts second, so a name found in both takes its value
 * from amounts.
 */
type GivenProps = Pick<PaymentView['payment'], 'method'> & PaymentView['amounts']

/**
 * With nothing typed, amount is the proposed sum and is drawn muted. Change takes the place of the
 * message; otherwise a refusal goes before the note on a partial payment. The paragraph stays when
 * there is no message, because the low layout tests for :empty to hide it and give the box the
 * full width. A stray space inside would defeat that.
 */
function Given({ method, typed, amount, change, partial, left, blocked }: GivenProps) {
  const { t } = useTranslation()
  return (
    <div className="grid h-24 shrink-0 grid-cols-2 gap-3 low:h-auto low:flex-[2] low:has-[>:last-child:empty]:grid-cols-1 tall:h-32 upright:h-24">
      <Box label={t(method === 'cash' ? 'pos.cash_received' : 'pos.pay_now.amount_now')}>
        <BigAmount
          amount={amount}
          className={mergeClassNames(
            '[--most:2.25rem] tall:[--most:3rem]',
            typed === null && 'text-muted-foreground',
          )}
        />
      </Box>
      {change > 0 ? (
        <Change amount={change} />
      ) : (
        <p
          role="status"
          className={mergeClassNames(
            'flex items-center px-2 text-balance font-medium leading-tight low:empty:hidden',
            blocked ? 'text-destructive-ink' : 'text-warning-ink',
          )}
        >
          {blocked === 'card_over' && t('pos.pay_now.card_over')}
          {blocked === 'card_partial_off' && t('pos.pay_now.card_exact')}
          {!blocked && partial && t('pos.pay_now.partial', { amount: formatMoney(left) })}
        </p>
      )}
    </div>
  )
}

/**
 * Serves two moments: beside the amount while cash is being entered, and alone once the bill is
 * covered. Callers check that the amount is above 0.
 */
function Change({ amount }: { amount: number }) {
  const { t } = useTranslation()
  return (
    <Box label={t('pos.change')} className="bg-success-soft text-success-ink">
      <BigAmount
        amount={amount}
        className="[--most:3rem] low:[--most:2.5rem] tall:[--most:4.5rem] upright:[--most:3rem]"
      />
    </Box>
  )
}

/**
 * Drawn as a paragraph, so children have to be inline content; a div inside a p is invalid HTML.
 */
const Box = (props: { label: string; className?: string; children: ReactNode }) => (
  <p
    className={mergeClassNames(
      'flex min-w-0 flex-col justify-between gap-1 rounded-xl bg-muted px-4 py-3 leading-none font-semibold',
      props.className,
    )}
  >
    <span className="text-sm leading-tight font-medium opacity-80">{props.label}</span>
    {props.children}
  </p>
)

/**
 * The rows share the height evenly and h-full lets a key fill its row. It is repeated for short
 * and low because a plain class does not displace a height set under a variant.
 */
const KEY = 'h-full short:h-full low:h-full tall:text-3xl'
/**
 * KEY comes first so that the smaller tall size for words follows the one for digits.
 */
const WORD = mergeClassNames(KEY, 'text-base tall:text-xl')

/**
 * Digits fill the amount from the cents up, so 5 and then 00 make 5.00. Clear and exact share one
 * action: without typed digits the amount falls back to the whole sum due, which is the exact
 * amount.
 */
function Keypad({ bill, payment }: PaymentView) {
  const { t } = useTranslation()
  const { method, press, erase, clear } = payment
  // Cash brings the notes, and a card brings the debit or credit choice if the bill asks for it.
  // Otherwise this is false and the keypad widens from three columns to four.
  const besides = method === 'cash' ? <Notes {...payment} /> : bill.askCardType && <CardType {...payment} />
  return (
    <div className="col-start-1 grid min-h-60 grid-cols-4 gap-2.5 low:min-h-52 low:gap-2">
      <div
        className={mergeClassNames(
          'grid auto-rows-fr grid-cols-3 gap-2.5 low:gap-2',
          besides ? 'col-span-3' : 'col-span-4',
        )}
      >
        {['7', '8', '9', '4', '5', '6', '1', '2', '3', '0', '00'].map((digits) => (
          <NumpadKey key={digits} label={digits} className={KEY} onClick={() => press(digits)} />
        ))}
        <NumpadKey
          label={<Delete className="size-7" />}
          name={t('common.delete')}
          className={KEY}
          onClick={erase}
        />
        <NumpadKey label={t('pos.pay_clear')} className={WORD} onClick={clear} />
        <NumpadKey label={t('pos.pay_exact')} wide className={WORD} onClick={clear} />
      </div>
      {besides}
    </div>
  )
}

/**
 * A note adds to what earlier notes made, so pressing +20 twice gives 40. The values are whole
 * euros, unlike the keypad's digits, which count cents.
 */
const Notes = ({ addNote }: Payment) => (
  <div className="grid auto-rows-fr gap-2.5 low:gap-2">
    {[5, 10, 20, 50, 100].map((euros) => (
      <NumpadKey
        key={euros}
        label={`+${euros}`}
        variant="ok"
        className={mergeClassNames('text-2xl', KEY)}
        onClick={() => addNote(euros)}
      />
    ))}
  </div>
)

/**
 * The question stands here twice: the legend is for screen readers, and the visible paragraph is
 * hidden from them so that it is not read out again. It takes one of five rows and the two choices
 * take two rows apiece; the low layout drops the paragraph and needs four.
 */
function CardType({ cardType, chooseCardType }: Payment) {
  const { t } = useTranslation()
  return (
    <fieldset className="grid min-w-0 grid-rows-5 gap-2.5 low:grid-rows-4 low:gap-2">
      <legend className="sr-only">{t('pos.card_type_question')}</legend>
      <p
        aria-hidden
        className="self-end text-balance px-1 text-sm font-medium text-muted-foreground low:hidden"
      >
        {t('pos.card_type_question')}
      </p>
      {(['card_debit', 'card_credit'] as const).map((type) => (
        <Choice
          key={type}
          chosen={type === cardType}
          className="row-span-2 tall:text-xl"
          onClick={() => chooseCardType(type)}
        >
          {t(`pos.media.${type}`)}
        </Choice>
      ))}
    </fieldset>
  )
}
