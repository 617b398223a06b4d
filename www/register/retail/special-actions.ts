/*
 * Lists the special functions as data, each with its label, icon and handler, so that whoever
 * draws the tiles needs to know nothing about syncing, labels or logging out.
 */
import { Barcode, CloudDownload, LogOut, type LucideIcon } from 'lucide-react'
import type { TextKey } from '../../shell/i18n/keys'
import { useAuthStore } from '../../state/auth'
import { syncCloudMaster } from '../catalogue-loading'
import { openDialog } from '../dialogs/open'

/** One tile among the special functions of a shop's till. */
export interface SpecialAction {
  id: string
  label: TextKey
  icon: LucideIcon
  onClick: () => void
  disabled?: boolean
  danger?: boolean
}

export const SPECIAL_ACTIONS: SpecialAction[] = [
  { id: 'sync', label: 'pos.cloud_btn', icon: CloudDownload, onClick: () => void syncCloudMaster() },
  {
    id: 'print-plu',
    label: 'pos.special.print_plu_label',
    icon: Barcode,
    onClick: () => openDialog('labels'),
  },
  {
    id: 'logout',
    label: 'retail.logout',
    icon: LogOut,
    danger: true,
    // The store is read at the tap, not when the list is built, and without a hook, since this
    // runs outside a component.
    onClick: () => useAuthStore.getState().logout(),
  },
]
