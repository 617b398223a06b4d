import { hexWithAlpha } from '../format/colour'
import { CategoryIcon } from './category-icon'
import type { Category } from './category-tree'
import { resolveCategoryIcon } from './resolve-icon'

/** A category's icon on a breath of its colour; a dot when it has none. */
export const CategoryTile = ({ icon, color }: Pick<Category, 'icon' | 'color'>) => (
  <span
    className="flex size-9 shrink-0 items-center justify-center rounded-lg bg-muted text-lg"
    style={color ? { color, background: hexWithAlpha(color, 0x22 / 255) } : undefined}
  >
    {resolveCategoryIcon(icon) ? (
      <CategoryIcon icon={icon} />
    ) : (
      <span className="size-2.5 rounded-full bg-current" />
    )}
  </span>
)
