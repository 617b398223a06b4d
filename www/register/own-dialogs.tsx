/*
 * Most of these dialogs hang on a field of the register's screen state: a truthy value mounts the
 * dialog, and closing it puts the field back to null or false. The kitchen dialog takes no props
 * and stays mounted, as does the overlay, which gets its flag as `show`. The product editor, the
 * category editor and the trash share one reload of the catalogue, run after a save or a restore
 * but not after a plain close.
 */
import { UNCATEGORIZED } from './catalogue'
import { CategoryEditor } from './catalogue-editor/category-editor'
import { ProductEditor } from './catalogue-editor/product-editor'
import { ProductTrash } from './catalogue-editor/product-trash'
import { reloadCatalog } from './catalogue-loading'
import { CloudCheckOverlay } from './cloud-check-overlay'
import { KitchenSendDialog } from './kitchen-send-dialog'
import { PluLabelDialog } from './labels/plu-label-dialog'
import { report } from './message'
import { usePosField } from './screen'

/** The dialogs that belong to the catalogue and the kitchen; the sale's own are in `register-dialogs`. */
export function OwnDialogs() {
  const [labels, setLabels] = usePosField('pluPrintOpen')
  const [cloudBusy] = usePosField('cloudBusy')
  return (
    <>
      <KitchenSendDialog />
      <CatalogueDialogs />
      {labels && <PluLabelDialog onClose={() => setLabels(false)} />}
      <CloudCheckOverlay show={cloudBusy} />
    </>
  )
}

function CatalogueDialogs() {
  const [product, setProduct] = usePosField('editingProduct')
  const [category, setCategory] = usePosField('editingCategory')
  const [trash, setTrash] = usePosField('showProductTrash')
  const [categories] = usePosField('categories')
  // UNCATEGORIZED and an empty choice both reach the product editor as null.
  const [activeCategory] = usePosField('activeCategory')
  const reload = () => void report(reloadCatalog())
  // Closes before it reloads and doesn't wait, so a slow reload can't hold the editor open.
  const saved = (close: () => void) => () => {
    close()
    reload()
  }
  const [closeProduct, closeCategory] = [() => setProduct(null), () => setCategory(null)]
  return (
    <>
      {product && (
        <ProductEditor
          product={product}
          categories={categories}
          defaultCategoryId={activeCategory === UNCATEGORIZED ? null : activeCategory || null}
          onClose={closeProduct}
          onSaved={saved(closeProduct)}
        />
      )}
      {category && (
        <CategoryEditor category={category} onClose={closeCategory} onSaved={saved(closeCategory)} />
      )}
      {trash && <ProductTrash onClose={() => setTrash(false)} onRestored={reload} />}
    </>
  )
}
