/*
 * Shows the category tree with the active category marked. A pick switches the catalogue to that
 * category and then closes the dialog; closing it any other way leaves the choice alone.
 */
import { CategoryTreeDialog } from '../../icons/category-tree-dialog'
import { chooseCategory } from '../catalogue/catalogue-order'
import { usePosField } from '../screen'
import type { DialogLife } from './dialogs'

export default function CategoryList({ onClose }: DialogLife) {
  const [categories] = usePosField('categories')
  const [active] = usePosField('activeCategory')
  return (
    <CategoryTreeDialog
      categories={categories}
      activeId={active}
      onClose={onClose}
      onPick={(id) => {
        chooseCategory(id)
        onClose()
      }}
    />
  )
}
