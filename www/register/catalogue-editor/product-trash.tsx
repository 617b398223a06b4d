/*
 * Shows the deleted articles and brings them back, singly or by selection. The list is fetched
 * when the dialog mounts and afterwards trimmed locally: restore sends the ids, takes those rows
 * out of the list, clears the selection and starts a catalogue reload. Both the button of a row
 * and the one in the footer go through restore, and busy locks them while it runs.
 */
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { type Answer, api } from '../../shell/api'
import { uiError } from '../../state/dialogs'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import type { DialogLife } from '../dialogs/dialogs'
import { report } from '../message'

/**
 * Besides id, name and category the rows hold the price fields, which are passed on together to
 * grossPriceFor for the price of one.
 */
type Deleted = Answer<'db:products:list-deleted'>

export default function ProductTrash({ onClose }: DialogLife) {
  const { t } = useTranslation()
  // null means still loading, an empty list means nothing to restore; the text in place of the
  // list depends on that difference.
  const [products, setProducts] = useState<Deleted | null>(null)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [busy, setBusy] = useState(false)
  useEffect(() => {
    // A failed fetch sets an empty list, so the loading text doesn't stay.
    api.listDeletedProducts().then(setProducts, () => setProducts([]))
  }, [])

  const toggle = (id: string) =>
    setSelected((before) => {
      // React sees a change by the new reference, so the set is copied. delete returns whether the
      // id was there: from a and b, toggling a leaves b, and toggling it again adds it back.
      const next = new Set(before)
      if (!next.delete(id)) next.add(id)
      return next
    })
  const restore = async (ids: string[]) => {
    if (!ids.length) return
    setBusy(true)
    try {
      await api.restoreProducts(ids)
      // Runs after the server call has succeeded; when that fails, list and selection stay for
      // another try. The updater hands over the current list, so the rows are removed from that
      // one.
      setProducts((list) => (list ?? []).filter(({ id }) => !ids.includes(id)))
      setSelected(new Set())
      // Not awaited: busy ends without waiting for the reload, and a failure of it doesn't count
      // as a failed restore.
      void report(reloadCatalog())
    } catch (error) {
      void uiError(t('pos.catalog_edit.err_restore_failed', { msg: messageOf(error) }))
    } finally {
      setBusy(false)
    }
  }

  return (
    <Dialog
      width="md"
      title={t('pos.catalog_edit.trash_title')}
      onClose={onClose}
      footer={
        <>
          <span className="self-center text-sm text-muted-foreground">
            {t('pos.catalog_edit.bulk_selected', { count: selected.size })}
          </span>
          <Button variant="outline" size="lg" disabled={busy} onClick={onClose}>
            {t('common.close')}
          </Button>
          <Button size="lg" disabled={busy || !selected.size} onClick={() => void restore([...selected])}>
            {t('pos.catalog_edit.restore_selected', { count: selected.size })}
          </Button>
        </>
      }
    >
      <p className="mb-3 text-sm text-muted-foreground">{t('pos.catalog_edit.trash_hint')}</p>
      {!products?.length && (
        <p className="py-8 text-center text-muted-foreground">
          {t(products ? 'pos.catalog_edit.trash_empty' : 'common.loading')}
        </p>
      )}
      <ul className="flex flex-col">
        {products?.map(({ id, name, category_name, ...prices }) => (
          <li key={id} className="flex items-center gap-2 border-b last:border-0">
            <button
              type="button"
              aria-pressed={selected.has(id)}
              onClick={() => toggle(id)}
              className="flex min-h-14 min-w-0 flex-1 items-center gap-3 text-left"
            >
              <span
                className={mergeClassNames(
                  'flex size-6 shrink-0 items-center justify-center rounded-md border-2 border-input',
                  selected.has(id) && 'border-primary bg-primary text-primary-foreground',
                )}
              >
                {selected.has(id) && <Check className="size-4" />}
              </span>
              <span className="min-w-0">
                <span className="block truncate font-medium">{name}</span>
                <span className="block truncate text-sm text-muted-foreground">
                  {category_name ?? t('pos.catalog_edit.label_no_category')} ·{' '}
                  {formatMoney(grossPriceFor(prices, 1))}
                </span>
              </span>
            </button>
            <Button variant="ghost" disabled={busy} onClick={() => void restore([id])}>
              {t('pos.catalog_edit.restore')}
            </Button>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
