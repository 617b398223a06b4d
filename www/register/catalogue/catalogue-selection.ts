/*
 * Keeps the set of articles ticked for deletion in the screen store and deletes them together once
 * the cashier confirms. `bulkBusy` is set from the confirmation until the work, or the error
 * message, is over.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiConfirm, uiError } from '../../state/dialogs'
import { usePosScreenStore } from '../screen'
import { reloadCatalog } from './catalogue-loading'

const screen = usePosScreenStore

export function toggleProductSelected(id: string) {
  // A copy, so that the store gets a new set; `delete` answers false for an id that was not in it.
  const selectedProductIds = new Set(screen.getState().selectedProductIds)
  if (!selectedProductIds.delete(id)) selectedProductIds.add(id)
  screen.setState({ selectedProductIds })
}

export const exitSelectMode = () => screen.setState({ selectMode: false, selectedProductIds: new Set() })

export async function deleteSelectedProducts(): Promise<void> {
  const ids = [...screen.getState().selectedProductIds]
  const { t } = translator
  if (!ids.length || !(await uiConfirm(t('pos.catalog_edit.bulk_delete_confirm', { count: ids.length }))))
    return
  screen.setState({ bulkBusy: true })
  try {
    await api.deleteProducts(ids)
    // Reached only after the deletion succeeded; a refusal keeps the selection.
    exitSelectMode()
    await reloadCatalog()
  } catch (error) {
    await uiError(t('pos.catalog_edit.err_delete_failed', { msg: messageOf(error) }))
  } finally {
    screen.setState({ bulkBusy: false })
  }
}
