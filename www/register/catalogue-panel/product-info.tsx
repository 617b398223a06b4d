/*
 * Shows the details of one article in a dialog and, for as long as the dialog is mounted, sends
 * the same article to the customer display. The display is driven by an effect, so opening,
 * changing and closing the card need no further calls from the owner. On the dialog, ingredients
 * and allergens appear just for food, and a line saying that nothing is known replaces the details
 * when there are none.
 */
import { TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { NUTRISCORE_COLORS } from '../../format/colour'
import { formatUnitPrice } from '../../format/money'
import { updateCustomerDisplay } from '../../shell/customer-display'
import { imageSource } from '../../state/appearance'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import type { Product } from '../screen'

interface ProductInfoProps {
  product: Product
  /** As the tile shows it. */
  price?: number
  /**
   * The owner has to unmount the card in response: there is no open flag, and the customer display
   * is cleared by the unmount.
   */
  onClose: () => void
}

/** What a guest asks about an article. The customer's screen shows the same card. */
export function ProductInfo({ product, price = product.price, onClose }: ProductInfoProps) {
  const { t } = useTranslation()
  // Worked out at each render and listed among the effect's dependencies, so a name that changes
  // while the card is open reaches the customer display as well.
  const name = articleName(product)
  useEffect(() => {
    // Missing or empty texts are sent as null, and is_food as a real boolean, so the receiver has
    // one form of "nothing" to deal with.
    const { id, image_url, description, ingredients, allergens, nutriscore, is_food } = product
    updateCustomerDisplay({
      product_info: {
        id,
        name,
        image_url: image_url || null,
        description: description || null,
        ingredients: ingredients || null,
        allergens: allergens || null,
        nutriscore: nutriscore || null,
        is_food: Boolean(is_food),
        price,
      },
    })
    // React runs this on unmount and also before the effect runs again. A changed price therefore
    // sends null first and the new card right after it; the order keeps the clearing from wiping
    // out the newer card.
    return () => updateCustomerDisplay({ product_info: null })
  }, [product, name, price])

  const { description, ingredients, allergens, nutriscore } = product
  // A grade counts if the colour table has it as a key of its own. Object.hasOwn() leaves out
  // inherited names such as "toString", which the `in` operator would accept. Anything else
  // becomes null and draws no scale.
  const grade = nutriscore && Object.hasOwn(NUTRISCORE_COLORS, nutriscore) ? nutriscore : null
  // Decides the head of the dialog: with a picture there is no icon, and without one the first
  // character of the name takes its place, so "éclair" shows "É".
  const picture = imageSource(product.image_url)
  return (
    <Dialog
      title={name}
      onClose={onClose}
      closeLabel={t('common.close')}
      icon={
        !picture && (
          <span className="flex size-12 shrink-0 items-center justify-center rounded-xl bg-primary-soft text-xl font-bold text-primary-ink">
            {[...name][0]?.toUpperCase()}
          </span>
        )
      }
    >
      <div className="flex flex-col gap-4">
        {picture && <img src={picture} alt="" className="max-h-56 w-full rounded-xl object-cover" />}
        <p className="text-2xl font-semibold tabular-nums">{formatUnitPrice(price)}</p>
        {grade && <NutriScore grade={grade} />}
        {description && <Section title={t('product_info.description')}>{description}</Section>}
        {Boolean(product.is_food) && ingredients && (
          <Section title={t('product_info.ingredients')}>{ingredients}</Section>
        )}
        {Boolean(product.is_food) && allergens && (
          <Section
            title={t('product_info.allergens')}
            icon={<TriangleAlert className="size-4" />}
            className="rounded-xl bg-warning-soft px-4 py-3 text-warning-ink"
          >
            {allergens}
          </Section>
        )}
        {!description && !ingredients && !allergens && !grade && (
          <p className="text-muted-foreground">{t('product_info.no_info')}</p>
        )}
      </div>
    </Dialog>
  )
}

interface SectionProps {
  title: string
  icon?: ReactNode
  className?: string
  children: ReactNode
}

const Section = ({ title, icon, className, children }: SectionProps) => (
  <section className={className}>
    <h3 className="flex items-center gap-1.5 text-sm font-semibold">
      {icon}
      {title}
    </h3>
    <p className="mt-0.5 text-sm leading-relaxed">{children}</p>
  </section>
)

/**
 * Draws the whole scale in the order of the colour table and enlarges the letter that equals the
 * grade, while the others fade. The caller has checked that the grade is in the table, so one
 * letter does stand out.
 */
const NutriScore = ({ grade }: { grade: string }) => (
  <div className="flex items-center gap-3">
    <span className="text-sm font-semibold">Nutri-Score</span>
    <span className="flex gap-1">
      {Object.entries(NUTRISCORE_COLORS).map(([letter, color]) => (
        <span
          key={letter}
          style={{ background: color }}
          className={mergeClassNames(
            'flex size-8 items-center justify-center rounded-md font-bold text-white',
            letter === grade ? 'scale-115' : 'opacity-35',
          )}
        >
          {letter}
        </span>
      ))}
    </span>
  </div>
)
