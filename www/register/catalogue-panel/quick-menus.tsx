import { UtensilsCrossed } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { addCombo } from '../cart/adding'
import { useRegisterFlags } from '../flags'
import { usePosField } from '../screen'

/** Fixed menus, whatever the category. */
export function QuickMenus() {
  const { t } = useTranslation()
  const { combosOn } = useRegisterFlags()
  const [combos] = usePosField('combos')
  if (!combosOn || !combos.length) return null
  return (
    <section className="mb-3">
      <h2 className="mb-1 text-xs font-medium text-muted-foreground">{t('pos.quick_menus')}</h2>
      <div className="no-scrollbar flex gap-2 overflow-x-auto">
        {combos.map((combo) => (
          <button
            key={combo.id}
            type="button"
            onClick={() => addCombo(combo)}
            className="flex min-h-14 max-w-72 shrink-0 items-center gap-3 rounded-xl border border-primary/25 bg-primary-soft px-4 py-2 text-left transition-transform active:scale-[.97]"
          >
            <UtensilsCrossed className="size-5 shrink-0 text-primary-ink" />
            <span className="min-w-0 flex-1">
              <span className="block truncate text-sm font-semibold">{articleName(combo)}</span>
              {combo.description && (
                <span className="block truncate text-xs text-muted-foreground">{combo.description}</span>
              )}
            </span>
            <span className="font-semibold tabular-nums">{formatMoney(combo.price)}</span>
          </button>
        ))}
      </div>
    </section>
  )
}
