/*
 * Shows one article with its price, and with the food details where they apply. The parts without
 * data are left out one by one, so the card shrinks to name and price for a plain article. The
 * Nutri-Score row draws itself or nothing, depending on whether the score is a known letter.
 */
import type { ProductInfo } from '@zoltpos/pos-core/customer-display'
import { TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { imageSource } from '../state/appearance'

/**
 * The keys serve twice: they decide which scores are valid, and their order is the order of the
 * tiles on screen.
 */
const NUTRI_SCORE = { A: '#038141', B: '#85bb2f', C: '#fecb02', D: '#ee8100', E: '#e63e11' }

/** An article that the customer asked about. */
export function ProductInfoCard({ product }: { product: ProductInfo }) {
  const { t } = useTranslation()
  // Ingredients and allergens appear only when is_food is set, even if the texts are there. A
  // missing price is shown as 0.
  const { name, image_url, description, ingredients, allergens, is_food, price } = product
  return (
    <article className="panel m-auto flex max-h-full max-w-5xl animate-rise gap-10 overflow-hidden rounded-3xl border p-10 shadow-lg portrait:flex-col">
      {image_url && (
        <img
          src={imageSource(image_url)}
          alt=""
          className="w-96 shrink-0 rounded-2xl object-cover portrait:max-h-80 portrait:w-full"
        />
      )}
      <div className="min-w-0 text-xl">
        <h1 className="text-4xl font-semibold leading-tight">{name}</h1>
        <p className="mt-2 text-4xl font-semibold text-primary-ink tabular-nums">{formatMoney(price ?? 0)}</p>
        {description && <p className="mt-4 text-muted-foreground">{description}</p>}
        {is_food && ingredients && (
          <p className="mt-4">
            <b className="font-semibold">{t('product_info.ingredients')}</b> {ingredients}
          </p>
        )}
        {is_food && allergens && (
          <p className="mt-4 flex gap-2 rounded-xl bg-warning-soft px-4 py-3 text-warning-ink">
            <TriangleAlert className="mt-0.5 size-6 shrink-0" />
            <span>
              <b className="font-semibold">{t('product_info.allergens')}</b> {allergens}
            </span>
          </p>
        )}
        <NutriScore score={product.nutriscore} />
      </div>
    </article>
  )
}

function NutriScore({ score }: { score?: string | null }) {
  // Lower-case letters count too: 'b' becomes 'B'. A null, empty or unlisted score such as 'F'
  // draws nothing.
  const own = score?.toUpperCase()
  if (!own || !(own in NUTRI_SCORE)) return null
  // All five letters are drawn, and the article's own stands out: for 'B' that tile is fully
  // opaque and scaled to 1.18, while the other four fade to 0.3.
  return (
    <div className="mt-5">
      <b className="text-base font-semibold">Nutri-Score</b>
      <div className="mt-2 flex gap-1.5">
        {Object.entries(NUTRI_SCORE).map(([letter, colour]) => (
          <span
            key={letter}
            style={{
              background: colour,
              opacity: letter === own ? 1 : 0.3,
              scale: letter === own ? '1.18' : '1',
            }}
            className="flex size-12 items-center justify-center rounded-lg text-2xl font-bold text-white"
          >
            {letter}
          </span>
        ))}
      </div>
    </div>
  )
}
