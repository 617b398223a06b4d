import { CircleCheck, Delete } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { mergeClassNames } from '../ui/class-names'
import { NumpadKey } from '../ui/numpad'
import { Choice } from './choice'
import type { Payment } from './payment'
import type { PaymentView } from './payment-dialog'

/** The amount due, what the customer gives, and what goes back. */
export function PaymentPad({ children, ...view }: PaymentView & { children: ReactNode }) {
  const { t } = useTranslation()
  const { payment, amounts, bill } = view
  const { started, fullyCovered, due, rest, rounding } = amounts
  return (
    <section className="flex min-w-0 flex-1 flex-col gap-4">
      <header className="flex justify-between gap-4">
        <div>
          <p className="text-base font-medium text-muted-foreground">
            {t(started ? 'pos.pay_remaining' : 'pos.total_to_pay')}
            {started && (
              <s className="ml-3 text-sm font-normal">
                {t('pos.payment_total_ticket')} {formatMoney(bill.total)}
              </s>
            )}
          </p>
          <p className="text-7xl leading-none font-bold tracking-tight tabular-nums tall:text-8xl">
            {formatMoney(fullyCovered ? 0 : due)}
          </p>
        </div>
        <div className="flex flex-col items-end justify-between gap-2">
          {children}
          {rounding !== 0 && (
            <p className="mt-auto text-sm text-muted-foreground tabular-nums">
              {formatMoney(rest)} {t('pos.rounding_label')} {rounding > 0 && '+'}
              {formatMoney(rounding)}
            </p>
          )}
        </div>
      </header>
      {fullyCovered ? (
        <div className="flex flex-1 flex-col items-center justify-center gap-4 rounded-xl bg-success-soft p-6 text-center text-xl font-medium text-success-ink">
          <CircleCheck className="size-14" />
          {t('pos.pay_fully_covered')}
        </div>
      ) : (
        <>
          <Given {...payment} {...amounts} />
          <Keypad {...view} />
        </>
      )}
    </section>
  )
}

type GivenProps = Pick<PaymentView['payment'], 'method'> & PaymentView['amounts']

function Given({ method, typed, amount, change, partial, left, blocked }: GivenProps) {
  const { t } = useTranslation()
  return (
    <div className="grid h-24 shrink-0 grid-cols-2 gap-3 tall:h-32">
      <Box label={t(method === 'cash' ? 'pos.cash_received' : 'pos.pay_now.amount_now')}>
        <span
          className={mergeClassNames('text-4xl tall:text-5xl', typed === null && 'text-muted-foreground')}
        >
          {formatMoney(amount)}
        </span>
      </Box>
      {change > 0 ? (
        <Box label={t('pos.change')} className="bg-success-soft text-success-ink">
          <span className="text-5xl font-bold tall:text-7xl">{formatMoney(change)}</span>
        </Box>
      ) : (
        <p
          role="status"
          className={mergeClassNames(
            'flex items-center px-2 text-balance font-medium',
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

const Box = (props: { label: string; className?: string; children: ReactNode }) => (
  <p
    className={mergeClassNames(
      'flex min-w-0 flex-col justify-between rounded-xl bg-muted px-4 py-3 leading-none font-semibold tabular-nums',
      props.className,
    )}
  >
    <span className="text-sm leading-tight font-medium opacity-80">{props.label}</span>
    {props.children}
  </p>
)

const KEY = 'h-full short:h-full low:h-full tall:text-3xl'
const WORD = mergeClassNames(KEY, 'text-base tall:text-xl')

function Keypad({ bill, payment }: PaymentView) {
  const { t } = useTranslation()
  const { method, press, erase, clear } = payment
  const besides = method === 'cash' ? <Notes {...payment} /> : bill.askCardType && <CardType {...payment} />
  return (
    <div className="grid min-h-0 flex-1 grid-cols-4 gap-2.5 max-md:min-h-80">
      <div
        className={mergeClassNames(
          'grid auto-rows-fr grid-cols-3 gap-2.5',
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

const Notes = ({ addNote }: Payment) => (
  <div className="grid auto-rows-fr gap-2.5">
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

function CardType({ cardType, chooseCardType }: Payment) {
  const { t } = useTranslation()
  return (
    <fieldset className="grid min-w-0 grid-rows-5 gap-2.5">
      <legend className="sr-only">{t('pos.card_type_question')}</legend>
      <p aria-hidden className="self-end text-balance px-1 text-sm font-medium text-muted-foreground">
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
