/*
 * Lists the categories in a dialog as one flat run of rows, where indentation alone shows the
 * nesting. categoryTree puts each parent before its children and supplies the depth. A press on a
 * row hands its id to onPick and doesn't call onClose.
 */
import { ChevronRight } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Dialog } from '../ui/dialog'
import { ListRow } from '../ui/list-row'
import { CategoryTile } from './category-tile'
import { type Category, categoryTree } from './category-tree'

interface CategoryTreeDialogProps {
  categories: readonly Category[]
  /**
   * Left out, null or an id that isn't listed: no row is marked.
   */
  activeId?: string | null
  onPick: (id: string) => void
  onClose: () => void
}

/**
 * Rows start 12 px from the left and move 24 px per level, so depth 2 starts at 60 px.
 */
export function CategoryTreeDialog({ categories, activeId, onPick, onClose }: CategoryTreeDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog
      title={t('pos.cat_bar.list_title')}
      onClose={onClose}
      closeLabel={t('common.close')}
      className="max-h-[85vh]"
    >
      <div className="-mx-2">
        {categoryTree(categories).map(({ category, depth }) => (
          <ListRow
            key={category.id}
            leading={<CategoryTile {...category} />}
            title={category.name}
            selected={category.id === activeId}
            trailing={category.id === activeId && <ChevronRight className="size-5" />}
            className="min-h-12"
            style={{ paddingLeft: 12 + 24 * depth }}
            onClick={() => onPick(category.id)}
          />
        ))}
      </div>
    </Dialog>
  )
}
