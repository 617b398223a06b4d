/*
 * Turns typed keys or a scale reading into a weight, then adds the article to the cart or weighs
 * an existing line again. Both sources write the same `typed` string; weight, total and the state
 * of the confirm button are derived from it at each render, so there is no second copy to keep in
 * step. Text without a separator counts as grams, text with one as the unit of the price.
 */
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { r2 } from '@zoltpos/pos-core/money'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { weighedIn, weightUnitOf } from '@zoltpos/pos-core/weight'
import { Delete, Scale } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { formatMoney, formatUnitPrice } from '../../format/money'
import { endsCode, isOnButton } from '../../shell/keys'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { NumpadKey } from '../../ui/numpad'
import { addWeightedProduct } from '../cart/adding'
import { type CartLine, useCartStore } from '../cart/cart'
import { weighAgain } from '../cart/quantities'
import { catalogueIndex } from '../catalogue/catalogue'
import { report } from '../message'
import { type Product, usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'
import { readScale, typeWeight, weightOf } from './weighing'

/**
 * Empty text stays empty, so Backspace needs no check. Erasing a separator changes the meaning:
 * '1.' is one whole unit, while the '1' that remains is one gram.
 */
const erase = (typed: string) => typed.slice(0, -1)

interface WeighingDialogProps extends DialogLife {
  product: Product
  /** Weighed again; without it, the article is added. */
  line?: CartLine
}

/** How much of an article is sold, typed or read from the scale. */
export default function WeighingDialog({ product: asked, line, onClose }: WeighingDialogProps) {
  const { t } = useTranslation()
  const [products] = usePosField('products')
  // Its price may change while it lies on the scale.
  const product = catalogueIndex(products).byId.get(asked.id) ?? asked
  const priceList = useCartStore((cart) => cart.priceList)
  const [typed, setTyped] = useState('')
  const [pendingQty] = usePosField('pendingQty')
  const [reading, setReading] = useState(false)
  // A line that is weighed again keeps its own price, whatever the catalogue says now. Its sign is
  // dropped, as the weight is entered without one.
  const price = line ? Math.abs(line.unit_price) : grossPriceFor(product, priceList)
  const unit = (line && weighedIn(line)) ?? weightUnitOf(product)
  const weight = weightOf(typed, unit)
  // A pending quantity multiplies only a new article: 3 pieces of 0.25 at 10.00 come to 0.75 × 10
  // = 7.50. A line weighed again counts once.
  const pieces = line ? 1 : (pendingQty ?? 1)
  const total = r2(toThousandths(weight * pieces) * price)
  // The closure keeps `typed` as it was when the button was pressed, which is what the updater
  // compares with. The scale answers in whole grams, so 250 is stored as '250', without a
  // separator. A failed reading arrives as null, not as a rejection, so the button is enabled
  // again and the text stays.
  const read = async () => {
    setReading(true)
    const found = await readScale()
    setReading(false)
    // Whoever typed meanwhile didn't wait for the scale.
    if (found !== null) setTyped((now) => (now === typed ? String(found) : now))
  }
  // Needs a weight above zero, which both the button and the Enter key check first. The dialog
  // closes without waiting for the new weight to be stored.
  const confirm = () => {
    if (line) void report(weighAgain(line, weight))
    else addWeightedProduct(product, weight)
    onClose()
  }
  const key = (label: string) => (
    <NumpadKey key={label} label={label} onClick={() => setTyped((now) => typeWeight(now, label))} />
  )

  return (
    <Dialog
      title={
        <DialogTitle
          kicker={t('pos.weigh_title')}
          title={articleName(product)}
          detail={t('pos.price_per_unit', { price: formatUnitPrice(price), unit })}
        />
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      onKey={(event) => {
        const { key, repeat } = event
        // A comma is accepted too, since typeWeight turns whatever isn't a digit into a point.
        // Enter on a button leaves before the confirmation below, and a held Enter doesn't
        // confirm.
        if (/^[\d.,]$/.test(key)) setTyped((now) => typeWeight(now, key))
        else if (key === 'Backspace') setTyped(erase)
        else if (key !== 'Enter' || isOnButton(event)) return
        // What a barcode reader typed is no weight.
        else if (endsCode(event)) setTyped('')
        else if (weight && !repeat) confirm()
        return true
      }}
      footer={
        <>
          <Button size="lg" variant="secondary" className="h-14 text-base" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" variant="success" className="h-14 text-base" disabled={!weight} onClick={confirm}>
            {t(line ? 'common.save' : 'common.add')}
            {total > 0 && ` · ${formatMoney(total)}`}
          </Button>
        </>
      }
    >
      <div className="mb-3 flex items-end justify-between gap-4 rounded-xl bg-muted px-4 py-3 tabular-nums">
        <p className="text-4xl font-bold">
          {pieces > 1 && `${pieces} × `}
          {weight.toFixed(3)} <span className="text-xl font-medium">{unit}</span>
        </p>
        <p className="text-right text-xl font-semibold">
          <span className="block text-xs font-medium text-muted-foreground">{t('common.total')}</span>
          {formatMoney(total)}
        </p>
      </div>
      <div className="grid grid-cols-3 gap-2.5">
        {['7', '8', '9', '4', '5', '6', '1', '2', '3', '.', '0'].map(key)}
        <NumpadKey
          label={<Delete className="size-6" />}
          name={t('common.delete')}
          disabled={!typed}
          onClick={() => setTyped(erase)}
        />
      </div>
      <div className="mt-3 flex gap-2.5">
        <Button
          size="lg"
          variant="secondary"
          className="h-12 w-16"
          disabled={!typed}
          onClick={() => setTyped('')}
        >
          C
        </Button>
        <Button
          size="lg"
          variant="outline"
          className="h-12 flex-1"
          disabled={reading}
          onClick={() => void read()}
        >
          <Scale className="size-4" />
          {t('pos.weigh_read_scale')}
        </Button>
      </div>
      <p className="mt-1.5 text-center text-xs text-muted-foreground">{t('pos.weigh_manual_hint')}</p>
    </Dialog>
  )
}
