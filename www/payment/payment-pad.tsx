import { CircleCheck, Delete } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { mergeClassNames } from '../ui/class-names'
import { NumpadKey } from '../ui/numpad'
import type { PaymentView } from './payment-dialog'

/** The amount due, what the customer gives, and what goes back. */
export function PaymentPad({ payment, amounts, bill, children }: PaymentView & { children: ReactNode }) {
  const { t } = useTranslation()
  const { started, fullyCovered, due, rest, rounding } = amounts
  return (
    <section className="flex min-w-0 flex-1 flex-col gap-4">
      <header className="flex items-end justify-between gap-4">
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
        <div className="flex flex-col items-end gap-2">
          {children}
          {rounding !== 0 && (
            <p className="text-sm text-muted-foreground tabular-nums">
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
          <Keypad {...payment} />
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
      'flex min-w-0 flex-col justify-center rounded-xl bg-muted px-4 leading-none font-semibold tabular-nums',
      props.className,
    )}
  >
    <span className="mb-1.5 text-sm leading-tight font-medium opacity-80">{props.label}</span>
    {props.children}
  </p>
)

const ROWS = [
  ['7', '8', '9', 5],
  ['4', '5', '6', 10],
  ['1', '2', '3', 20],
  ['0', '00', 'erase', 50],
] as const

const KEY = 'h-full short:h-full low:h-full tall:text-3xl'

/** The notes stand beside the digits, so that the usual ones are one tap away whatever was chosen. */
function Keypad({ press, erase, clear, addNote }: PaymentView['payment']) {
  const { t } = useTranslation()
  const note = (euros: number) => (
    <NumpadKey
      key={euros}
      label={`+${euros}`}
      variant="ok"
      className={mergeClassNames('text-2xl', KEY)}
      onClick={() => addNote(euros)}
    />
  )
  return (
    <div className="grid min-h-0 flex-1 auto-rows-fr grid-cols-4 gap-2.5 max-md:min-h-80">
      {ROWS.flat().map((key) => {
        if (typeof key === 'number') return note(key)
        if (key !== 'erase')
          return <NumpadKey key={key} label={key} className={KEY} onClick={() => press(key)} />
        return (
          <NumpadKey
            key={key}
            label={<Delete className="size-7" />}
            name={t('common.delete')}
            className={KEY}
            onClick={erase}
          />
        )
      })}
      <NumpadKey
        label={t('pos.pay_clear')}
        className={mergeClassNames(KEY, 'text-base tall:text-xl')}
        onClick={clear}
      />
      <NumpadKey
        label={t('pos.pay_exact')}
        wide
        className={mergeClassNames(KEY, 'text-base tall:text-xl')}
        onClick={clear}
      />
      {note(100)}
    </div>
  )
}
