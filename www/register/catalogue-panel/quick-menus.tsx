/*
 * Splits the combos on screen in two: those of the open category or anything below it fill a grid
 * that wraps, the rest a strip that scrolls. `otherMenus` needs the answer of `menusOf` to tell
 * what is left. Both blocks draw the same tile, and a tap hands its combo to `addCombo`.
 */
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { CategoryScrollBar } from '../../icons/category-scroll-bar'
import { mergeClassNames } from '../../ui/class-names'
import { addCombo } from '../cart/adding'
import { menusOf, otherMenus } from '../catalogue/catalogue'
import { useRegisterFlags } from '../flags'
import { type Combo, usePosField } from '../screen'

/**
 * Up to three tiles stay in one row; a fourth brings a second row, filled column by column, so
 * five tiles take three columns.
 */
const ONE_LINE = 3

/** Fixed menus: those of the category, all in sight, and others in a strip. */
export function QuickMenus() {
  const { t } = useTranslation()
  const { combosOn } = useRegisterFlags()
  const [combos] = usePosField('combos')
  const [categories] = usePosField('categories')
  const [activeCategory] = usePosField('activeCategory')
  // Comes after the hooks, which React must meet in the same order on each render.
  if (!combosOn || !combos.length) return null
  const own = menusOf(combos, categories, activeCategory)
  // Without menus of its own a category gets every combo here; otherwise those of other known
  // categories are left out.
  const others = otherMenus(combos, categories, own)
  return (
    <section className="mb-3">
      <h2 className="mb-1 text-xs font-medium text-muted-foreground">{t('pos.quick_menus')}</h2>
      {own.length > 0 && (
        <div className="not-last:mb-2 grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2">
          {own.map(tileOf)}
        </div>
      )}
      {others.length > 0 && (
        <CategoryScrollBar oneLine>
          <div
            className={mergeClassNames(
              'grid auto-cols-[13rem] grid-flow-col gap-2',
              others.length > ONE_LINE && 'grid-rows-2',
            )}
          >
            {others.map(tileOf)}
          </div>
        </CategoryScrollBar>
      )}
    </section>
  )
}

const tileOf = (combo: Combo) => (
  <button
    key={combo.id}
    type="button"
    onClick={() => addCombo(combo)}
    className="flex min-h-14 items-center gap-2 rounded-xl border border-primary/25 bg-primary-soft px-3 py-2 text-left transition-transform active:scale-[.97]"
  >
    <span className="min-w-0 flex-1">
      <span className="line-clamp-2 wrap-break-word text-sm font-semibold">{articleName(combo)}</span>
      {combo.description && (
        <span className="block truncate text-xs text-muted-foreground">{combo.description}</span>
      )}
    </span>
    <span className="font-semibold tabular-nums">{formatMoney(combo.price)}</span>
  </button>
)
