/*
 * Draws one article as a tile whose press does one of three things: it selects, opens the editor,
 * or sells. The mode follows from the props alone: a `selected` that is not null means selection,
 * and an onEdit handler means editing. Selling goes through tapProduct(), with its outcome handed
 * to report(). In that normal mode a second button opens ProductInfo with the price the tile
 * shows. The height depends on `pictures` and not on the article itself, which the windowed grid
 * relies on to work out its rows.
 */
import { Check, GripVertical, Info } from 'lucide-react'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { formatUnitPrice } from '../../format/money'
import { stockLevel } from '../../format/stock'
import { CategoryIcon } from '../../icons/category-icon'
import { imageSource } from '../../state/appearance'
import { mergeClassNames } from '../../ui/class-names'
import { useLongPress } from '../../ui/long-press'
import { tapProduct } from '../cart/adding'
import { listedPrice } from '../catalogue/catalogue'
import { report } from '../message'
import type { Product } from '../screen'
import { ProductInfo } from './product-info'

interface ProductTileProps {
  product: Product
  priceList: number
  /**
   * Undefined when the stock map has no entry for the article, which is not the same as a stock of
   * 0.
   */
  stock: number | undefined
  stockMin: number | undefined
  /** Some article of the view has a picture, so all tiles keep room for one. */
  pictures: boolean
  onLongPress?: (product: Product) => void
  /** A tap opens the editor. */
  onEdit?: (product: Product) => void
  /** A tap selects; null outside the selection. */
  selected?: boolean | null
  onSelect?: (id: string) => void
}

/**
 * memo() compares props one by one by identity, so handlers passed in must be stable functions.
 * That is why they take the product or its id as an argument instead of being made for each tile.
 */
export const ProductTile = memo(function ProductTile(props: ProductTileProps) {
  // The default matters: an omitted `selected` would be undefined, which is not null, and would
  // put the tile into selection mode.
  const { product, priceList, stock, pictures, onEdit, selected = null } = props
  const { t } = useTranslation()
  // Kept in the tile, so a tile that scrolls out of the drawn range takes its open card with it,
  // and the cleanup in ProductInfo clears the customer display.
  const [informed, setInformed] = useState(false)
  const editing = Boolean(onEdit)
  const selecting = selected !== null
  // Stays undefined when no handler was given. While editing or selecting it is switched off, as a
  // press already has another meaning there.
  const press = useLongPress(props.onLongPress && (() => props.onLongPress?.(product)), {
    disabled: editing || selecting,
  })
  const level = stockLevel(stock, props.stockMin)
  // A sold-out article cannot be sold, but its button is disabled in normal mode alone: it can
  // still be edited or selected.
  const soldOut = level === 'sold_out'
  const price = listedPrice(product, priceList)
  const name = articleName(product)

  // The info button lies over the lower right corner. When it is there, the price row keeps some
  // room free on that side.
  const informs = !editing && !selecting && hasDetails(product)

  // The order sets the priority: selection wins over editing, and editing over selling. Just the
  // last step asks consumeClick(), because the long press is disabled in the other two modes. A
  // click that belongs to a long press must not also put the article into the cart.
  const tap = () => {
    if (selecting) return props.onSelect?.(product.id)
    if (onEdit) return onEdit(product)
    if (!press.consumeClick() && !soldOut) void report(tapProduct(product))
  }

  // The outer element is a div because the info button sits beside the main one; HTML allows no
  // button inside another. Its data-tile attribute is what useGridWindow() looks for to measure
  // the height of a row.
  return (
    <div
      data-tile
      className={mergeClassNames(
        'panel group @container relative flex h-26 flex-col overflow-hidden rounded-xl shadow-sm transition-[transform,box-shadow] duration-100',
        'has-[>button:active]:scale-[.97] has-[>button:active]:shadow-none',
        pictures && 'h-[calc(6rem+var(--pos-tile-img-h))]',
        soldOut && !editing && 'opacity-50',
        editing && 'ring-2 ring-primary/50',
        selected && 'ring-2 ring-destructive',
      )}
    >
      <button
        type="button"
        disabled={soldOut && !editing && !selecting}
        aria-pressed={selecting ? Boolean(selected) : undefined}
        {...press.handlers}
        onClick={tap}
        className="flex min-h-0 flex-1 flex-col text-left outline-offset-[-2px]"
      >
        {pictures && <Picture product={product} />}
        <span className="flex min-h-0 w-full flex-1 flex-col px-3 pt-2.5 pb-2.5">
          <span
            className={mergeClassNames(
              'line-clamp-2 wrap-break-word text-[0.9375rem] font-medium leading-snug',
              (editing || selecting) && 'mr-5',
            )}
          >
            {name}
          </span>
          {product.supply_shortage && (
            <span className="truncate text-xs text-warning-ink">
              {t('pos.supply_shortage', { names: product.supply_shortage })}
            </span>
          )}
          <span className="mt-auto text-xs font-semibold leading-4">
            {soldOut && <span className="text-destructive-ink">{t('pos.sold_out')}</span>}
            {level === 'low' && (
              <span className="text-warning-ink">{t('pos.low_stock', { count: stock })}</span>
            )}
          </span>
          {/* Beside a long price there is no room for the emblem: it wraps, out of sight. */}
          <span
            className={mergeClassNames(
              'flex h-6 flex-wrap justify-between gap-x-2 overflow-hidden',
              informs && 'pr-7',
            )}
          >
            <span className="text-base font-semibold tabular-nums @max-[8.5rem]:text-sm @max-[8.5rem]:leading-6">
              {formatUnitPrice(price)}
            </span>
            {!pictures && <Emblem product={product} />}
          </span>
        </span>
      </button>
      {editing && !selecting && (
        <GripVertical className="pointer-events-none absolute top-2.5 right-1.5 size-5 text-muted-foreground" />
      )}
      {selecting && (
        <span
          className={mergeClassNames(
            'pointer-events-none absolute top-2 right-2 flex size-6 items-center justify-center rounded-md border-2 border-input bg-card-solid',
            selected && 'border-destructive bg-destructive text-white',
          )}
        >
          {selected && <Check className="size-4" />}
        </span>
      )}
      {informs && (
        <button
          type="button"
          aria-label={t('pos.product_info_aria')}
          title={t('pos.product_info_aria')}
          onClick={() => setInformed(true)}
          className="absolute right-0 bottom-0 flex size-11 items-end justify-end p-3 text-muted-foreground"
        >
          <Info className="size-4.5" />
        </button>
      )}
      {informed && <ProductInfo product={product} price={price} onClose={() => setInformed(false)} />}
    </div>
  )
})

/**
 * A picture alone is enough for a card, since the dialog shows it larger than the tile does. Price
 * and name do not count, as the tile has them already.
 */
const hasDetails = ({ description, ingredients, allergens, nutriscore, image_url }: Product) =>
  Boolean(description || ingredients || allergens || nutriscore || image_url)

/** The category's icon, where there is no picture to tell articles apart by. */
const Emblem = ({ product: { category_icon, category_color } }: { product: Product }) => (
  <span
    style={{ color: category_color ?? undefined }}
    className="opacity-60 @max-[8.5rem]:hidden dark:opacity-85"
  >
    <CategoryIcon icon={category_icon} className="size-6 text-2xl" />
  </span>
)

/**
 * Takes up the same height with or without a picture of its own: an article that has none shows
 * its category's icon in that room, so the names stay in line across a row.
 */
function Picture({ product }: { product: Product }) {
  // The image has an empty alt text because the name follows in the same button. It is not
  // draggable, so that the browser's own image dragging does not get in the way of sorting tiles.
  const source = imageSource(product.image_url)
  return (
    <span className="flex h-(--pos-tile-img-h) w-full shrink-0 items-center justify-center overflow-hidden bg-muted text-muted-foreground">
      {source ? (
        <img
          src={source}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          className="size-full object-cover"
        />
      ) : (
        <CategoryIcon icon={product.category_icon} className="size-8 text-3xl" />
      )}
    </span>
  )
}
