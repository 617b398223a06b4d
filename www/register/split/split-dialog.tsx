/*
 * Shows the bill of a table and lets it be paid part by part, in equal shares or by dish. One
 * split store holds the mode, the people, the chosen quantities and the part being paid; each
 * render works out the amounts from it with currentShares. The controls never change amounts
 * themselves but call the store's methods, and the new state comes back down as props. While the
 * store holds a part, the payment dialog is shown beside this one.
 */
import { underTheirDish } from '@zoltpos/pos-core/add-ons'
import { r2 } from '@zoltpos/pos-core/money'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { formatMoney } from '../../format/money'
import { quantityText } from '../../format/quantity'
import { PaymentDialog } from '../../payment/payment-dialog'
import { BigAmount } from '../../ui/big-amount'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { Notice } from '../../ui/notice'
import { Segmented } from '../../ui/segmented'
import { Stepper } from '../../ui/stepper'
import { useBill } from '../cart/bill'
import { useCartStore } from '../cart/cart'
import { useLineName } from '../cart/line-name'
import { paymentName } from '../cart-panel/totals'
import { DialogTitle } from '../dialogs/dialog-title'
import type { DialogLife } from '../dialogs/dialogs'
import { PickQuantity } from '../dialogs/pick-quantity'
import { partPayable } from './part-payable'
import type { Part } from './shares'
import { createSplit, currentShares, type Split } from './split'

type Shares = ReturnType<typeof currentShares>
type Row = Shares['rows'][number]

/** The table pays its bill in parts: equal ones, or each guest what they had. */
export default function SplitDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // Passed as an initializer, so the store outlives every render and goes with the dialog.
  // Creating it in the body would drop the guests' choices at each render.
  const [store] = useState(createSplit)
  const split = useStore(store)
  // Read without a selector, so any change to the cart renders the dialog again and the shares
  // below are worked out afresh.
  const { tableName } = useCartStore()
  const { bill } = useBill()
  const shares = currentShares(split)
  const { mode, busy, part } = split
  const { left, next, asked } = shares
  // Half a cent of slack keeps float residue from blocking a part: 30.3 against 30.299999999999997
  // passes, while 30.00 against 29.99 is a whole cent too much and stops the button.
  const tooMuch = next.amount - left > 0.005
  // While the split is busy the dialog offers no way to close, and its controls are disabled. The
  // proceed button goes by next.amount, the whole part, but its label by asked, what the guest
  // still has to give. A part of 30.00 with 30.00 waiting on the order can therefore still be
  // settled, just with no amount on the button. Its key is the slice, so each new part gets a
  // fresh button.
  return (
    <>
      <Dialog
        width="xl"
        className="h-[min(60rem,100%)]"
        title={
          tableName ? (
            <DialogTitle kicker={t('pos.table_name', { name: tableName })} title={t('pos.split_bill')} />
          ) : (
            t('pos.split_bill')
          )
        }
        closeLabel={busy ? undefined : t('common.close')}
        onClose={busy ? undefined : onClose}
        footer={
          <>
            {mode === 'items' && (
              <Button
                variant="secondary"
                size="lg"
                className="h-14 max-w-60"
                disabled={busy}
                onClick={() => void split.closeBill()}
              >
                {t('pos.close_check')}
              </Button>
            )}
            <Button
              key={shares.slice}
              size="lg"
              className="h-14 text-lg"
              disabled={busy || next.amount <= 0 || left <= 0 || tooMuch}
              onClick={() => void split.proceed()}
            >
              {t('pos.split_proceed')}
              {asked > 0 && ` · ${formatMoney(asked)}`}
            </Button>
          </>
        }
      >
        <Segmented
          label={t('pos.split_bill')}
          value={mode}
          options={[
            { value: 'equal', label: t('pos.split_equal'), disabled: busy },
            { value: 'items', label: t('pos.split_by_items'), disabled: busy },
          ]}
          onChange={split.choose}
        />
        <div className="mt-5 flex gap-8 upright:flex-col-reverse upright:gap-5">
          <section className="min-w-0 flex-1">
            {mode === 'equal' ? (
              <BillLines rows={shares.dishes} />
            ) : (
              <ChooseLines split={split} rows={shares.rows} />
            )}
          </section>
          <aside className="flex w-80 shrink-0 flex-col gap-5 self-start upright:w-full md:sticky md:top-0">
            <Summary total={bill.total} paid={bill.paid} {...shares} />
            {mode === 'equal' ? (
              <EqualShare split={split} shares={shares} />
            ) : (
              <div className={mergeClassNames('rounded-xl bg-muted p-4', tooMuch && 'text-destructive-ink')}>
                <p className="text-sm font-medium">{t('pos.split_selected')}</p>
                <BigAmount amount={next.amount} className="mt-1 [--most:2.5rem]" />
              </div>
            )}
            {tooMuch && (
              <Notice tone="error">{t('pos.split_over_residual', { amount: formatMoney(left) })}</Notice>
            )}
          </aside>
        </div>
      </Dialog>
      {part && <PartPayment store={store} part={part} />}
    </>
  )
}

/**
 * The payable is made once per mount and keeps the part and dishes it began with, however often
 * the split store renders the dialog again. Another part is taken up only after this component has
 * been unmounted in between.
 */
function PartPayment({ store, part }: { store: ReturnType<typeof createSplit>; part: Part }) {
  const [payable] = useState(() => partPayable(store, part))
  return <PaymentDialog payable={payable} />
}

/**
 * What is left does not yet count the payments waiting on the order, so they are listed one by one
 * and taken off here: with 100.00 in total, 40.00 paid and a waiting card of 25.00, the last row
 * says 35.00.
 */
function Summary({
  total,
  paid,
  left,
  waiting,
  prepaid,
}: Pick<Shares, 'left' | 'waiting' | 'prepaid'> & { total: number; paid: number }) {
  const { t } = useTranslation()
  return (
    <dl className="flex flex-col gap-1.5 text-sm tabular-nums [&>div]:flex [&>div]:justify-between">
      <Sum name={t('pos.split_total_bill')} amount={formatMoney(total)} />
      <Sum name={t('pos.split_paid')} amount={formatMoney(paid)} />
      {waiting.map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: payments keep their order.
        <Sum key={at} name={paymentName(t, line)} amount={`−${formatMoney(line.amount)}`} />
      ))}
      <div className="items-baseline border-t pt-2 text-base font-semibold">
        <dt>{t('pos.split_remaining')}</dt>
        <dd className="text-xl">{formatMoney(r2(left - prepaid))}</dd>
      </div>
    </dl>
  )
}

/**
 * Has to return a div, as the list in Summary lays out its direct div children as rows.
 */
const Sum = ({ name, amount }: { name: string; amount: string }) => (
  <div>
    <dt className="text-muted-foreground">{name}</dt>
    <dd>{amount}</dd>
  </div>
)

/**
 * The share shown is already lowered by waiting gift cards. With a total of 100.00, a gift card of
 * 20.00 and four people, each gives 20.00; the first part is then 40.00, of which the gift card
 * pays half. The stepper's minimum is the slice now due, so after three paid parts the number of
 * people cannot go below four.
 */
function EqualShare({ split, shares }: { split: Split; shares: Shares }) {
  const { t } = useTranslation()
  const { share, slice, people } = shares
  return (
    <div className="flex flex-col gap-4 rounded-xl border p-4">
      <Stepper
        value={people}
        min={Math.max(2, slice)}
        unit={t('pos.guests_plural')}
        lessLabel={`− ${t('pos.guests_plural')}`}
        moreLabel={`+ ${t('pos.guests_plural')}`}
        disabled={split.busy}
        onChange={split.setPeople}
      />
      <div>
        <p className="text-sm font-medium">{t('pos.split_per_person')}</p>
        <BigAmount amount={share} className="mt-1 [--most:2.5rem]" />
        <p className="mt-2 text-sm text-muted-foreground">
          {t('pos.split_slice', { slice, total: people })} · {formatMoney(share)}
        </p>
      </div>
    </div>
  )
}

const Heading = ({ children }: { children: string }) => (
  <h3 className="pb-2 text-sm font-medium text-muted-foreground">{children}</h3>
)

const LIST = 'divide-y divide-border border-y'

/** Each dish with its add-ons. */
const ordered = <R extends Pick<Row, 'line'>>(rows: readonly R[]) =>
  underTheirDish(rows.map((row) => ({ ...row, id: row.line.id, parent_item_id: row.line.parent_item_id })))

/**
 * Lists all that was ordered, paid or not. The amounts are the bill's total spread over the lines,
 * so they may differ from quantity times price.
 */
function BillLines({ rows }: { rows: Shares['dishes'] }) {
  const { t } = useTranslation()
  const lineName = useLineName()
  return (
    <>
      <Heading>{t('pos.split_items_list')}</Heading>
      <ul className={LIST}>
        {ordered(rows).map(({ id, line, amount }) => (
          <li key={id} className="flex gap-3 py-2.5">
            <span className="min-w-8 shrink-0 font-semibold tabular-nums">{quantityText(line.qty)}×</span>
            <span className="min-w-0 flex-1 break-words">{lineName(line)}</span>
            <span className="tabular-nums">{formatMoney(amount)}</span>
          </li>
        ))}
      </ul>
    </>
  )
}

function ChooseLines({ split, rows }: { split: Split; rows: readonly Row[] }) {
  const { t } = useTranslation()
  // Sorted over all rows first, and only then are those with nothing left dropped.
  const open = ordered(rows).filter(({ left }) => left > 0)
  if (!open.length) return <Notice tone="success">{t('pos.split_all_paid')}</Notice>
  return (
    <>
      <Heading>{t('pos.split_select_items')}</Heading>
      <ul className={LIST}>
        {open.map((row) => (
          <ChooseLine key={row.id} split={split} row={row} />
        ))}
      </ul>
    </>
  )
}

/**
 * Both controls hand take() the new quantity itself, not a difference. With 1 of 3 chosen, the
 * button takes 3, and a second press takes 0. The unit price is rounded for display only: 8.991
 * reads as 8.99, while the part is reckoned from the unrounded ratio.
 */
function ChooseLine({ split, row }: { split: Split; row: Row }) {
  const { t } = useTranslation()
  const lineName = useLineName()
  const { line, unit, left, chosen } = row
  // More than what is left counts as all too, so that one press still clears it.
  const isAll = chosen >= left
  return (
    <PickQuantity
      name={lineName(line)}
      detail={`${formatMoney(r2(unit))} × ${quantityText(chosen)}/${quantityText(left)} ${t('pos.split.available')}`}
      value={chosen}
      left={left}
      disabled={split.busy}
      onChange={(qty) => split.take(line.id, qty)}
    >
      <Button
        variant={isAll ? 'default' : 'outline'}
        className="h-12 w-18"
        title={t(isAll ? 'pos.split.deselect_all' : 'pos.split.select_all')}
        disabled={split.busy}
        onClick={() => split.take(line.id, isAll ? 0 : left)}
      >
        {isAll ? '−' : t('pos.split.all_btn')}
      </Button>
    </PickQuantity>
  )
}
