/*
 * Lets the cashier choose the variant of an article and puts it into the cart. Where the variants
 * can be grouped by a first property, its values are shown first and the variants of the chosen
 * value after that; otherwise all variants are shown at once. Prices follow the cart's price list
 * and are refreshed after a cloud sync while the dialog is open.
 */
import { ArrowLeft } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { api } from '../../shell/api'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { addProductDirect } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { isOutOfStock, variantPrice } from '../cart/line-rules'
import { listedPrice } from '../catalogue/catalogue'
import type { Product, Variant } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'
import { axesOf, fewLeft } from './variants'

interface VariantPickerProps extends DialogLife {
  /**
   * Used for the name, the base price and the cart; the refreshed prices come from the variants.
   */
  product: Product
  variants: Variant[]
}

/** Which variant of an article is sold. */
export default function VariantPicker({ product, variants: asked, onClose }: VariantPickerProps) {
  const { t } = useTranslation()
  const variants = useVariants(product.id, asked)
  const priceList = useCartStore((cart) => cart.priceList)
  // Keeps the value's text, not its group: the groups are built anew on each render, and the text
  // finds the one with current prices.
  const [chosen, choose] = useState<string | null>(null)
  const base = listedPrice(product, priceList)
  const { first, second, values } = axesOf(variants, priceList)
  // Undefined before a choice, without groups, or if the value no longer exists. The dialog then
  // shows its first step.
  const value = values?.find((one) => one.value === chosen)
  // Names what is being chosen now: the second property once a value is set, before that the
  // first, and a general word where neither has a name.
  const kicker = (value ? second : first) || t('pos.variant_label')
  // With a property 'Size' and the value 'L' this reads 'Size : L'; without a name for the
  // property just 'L'. Before a choice it gives the base price.
  const detail = value
    ? [first, value.value].filter(Boolean).join(' : ')
    : `${t('pos.variant_base_price')} ${formatMoney(base)}`

  // The tiles stand for values until one is chosen, and a value without a starting price is shown
  // as sold out. After that they stand for variants, named by their second property if they have
  // one, and tapping one completes the sale of it.
  return (
    <Dialog
      width="md"
      title={<DialogTitle kicker={kicker} title={articleName(product)} detail={detail} />}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        value && (
          <Button variant="secondary" size="lg" onClick={() => choose(null)}>
            <ArrowLeft className="size-4" />
            {t('pos.variant_back')}
          </Button>
        )
      }
    >
      <div className="grid grid-cols-2 gap-3">
        {values && !value
          ? values.map(({ value, from }) => (
              <Tile
                key={value}
                name={value}
                price={from}
                soldOut={from === null}
                onClick={() => choose(value)}
              />
            ))
          : (value?.variants ?? variants).map((variant) => (
              <Tile
                key={variant.id}
                name={(value && variant.axis2_value) || variant.name}
                price={variantPrice(variant, priceList)}
                soldOut={isOutOfStock(variant)}
                left={fewLeft(variant)}
                onClick={() => {
                  // Sells the exact variant shown on the tile, then closes, so one tap adds one
                  // article.
                  addProductDirect(product, variant)
                  onClose()
                }}
              />
            ))}
      </div>
    </Dialog>
  )
}

/** They keep their places, at today's prices: those may change while somebody chooses. */
function useVariants(productId: string, asked: Variant[]) {
  // The list handed in is just the start; from here on only a sync changes it.
  const [variants, show] = useState(asked)
  // What the subscription returns becomes the effect's cleanup, run when the dialog closes or the
  // product changes.
  useEffect(
    () =>
      api.onCloudSyncApplied(async () => {
        // A failed request gives an empty list, which leaves all variants below as they were.
        const now = await api.listVariants(productId).catch(() => [])
        // Goes through the list on view, not the new one, so no tile moves under a finger. A
        // variant that is gone keeps its last state, and a new one doesn't appear until the dialog
        // is opened again.
        show((shown) => shown.map((variant) => now.find(({ id }) => id === variant.id) ?? variant))
      }),
    [productId],
  )
  return variants
}

interface TileProps {
  name: string
  /**
   * Null leaves the price out, as for a value that has none to start from.
   */
  price: number | null
  soldOut: boolean
  /**
   * Null or left out means no badge.
   */
  left?: number | null
  onClick: () => void
}

/**
 * One tile for both steps. A sold-out one stays visible but can't be tapped, and still shows its
 * price if it has one.
 */
function Tile({ name, price, soldOut, left, onClick }: TileProps) {
  const { t } = useTranslation()
  return (
    <Button
      size="lg"
      variant="outline"
      disabled={soldOut}
      onClick={onClick}
      className="h-auto min-h-20 flex-col items-start justify-between gap-1.5 whitespace-normal p-4 text-left text-base"
    >
      <span className="w-full break-words font-semibold">{name}</span>
      <span className="flex w-full items-center justify-between gap-2 text-sm tabular-nums text-muted-foreground">
        {price !== null && <span>{formatMoney(price)}</span>}
        {soldOut && <span>{t('pos.sold_out')}</span>}
        {left && <Badge>{t('pos.variant_stock_left', { n: left })}</Badge>}
      </span>
    </Button>
  )
}
