/*
 * Keeps the table of dialogs and draws those that the screen store lists as open. Each entry of
 * `screen.dialogs` has a name, which picks the component from `DIALOGS`, the data that becomes its
 * props, and an id. The components are loaded when first needed, and `prepareDialogs` can fetch
 * them ahead so that the first opening needn't wait. The two overlays for a closing ticket and a
 * busy cloud are drawn after the dialogs and depend on flags of the same store, not on the list.
 */
import { type ComponentType, Suspense } from 'react'
import { lazyPage } from '../../ui/lazy-page'
import { CloudCheckOverlay } from '../closing/cloud-check-overlay'
import { usePosScreenStore } from '../screen'
import { ClosingOverlay } from './closing-overlay'
import { closeDialog } from './open'

/** What every dialog gets, beside the data that it is opened with. */
export interface DialogLife {
  /**
   * Closes the very dialog that it was given to, even if another has been opened over it since.
   */
  onClose: () => void
}

/**
 * Every dialog over the register. A new one is a line here and a component, the default export of its module, whose
 * props say what it is opened with: `openDialog('weighing', { product })`.
 */
export const DIALOGS = {
  // The sale
  variants: lazyPage(() => import('./variant-picker')),
  weighing: lazyPage(() => import('./weighing-dialog')),
  line: lazyPage(() => import('./item-modifier-dialog')),
  keypad: lazyPage(() => import('./keypad-sheet')),
  freeAmount: lazyPage(() => import('./free-amount')),
  customer: lazyPage(() => import('./customer-dialog')),
  discount: lazyPage(() => import('./order-discount')),
  notes: lazyPage(() => import('./order-notes')),
  coupon: lazyPage(() => import('./coupon-entry')),
  points: lazyPage(() => import('./loyalty-points')),
  giftCardSale: lazyPage(() => import('./gift-card-sale')),
  holds: lazyPage(() => import('./held-tickets')),

  // Tables and kitchen
  guests: lazyPage(() => import('./guests-dialog')),
  transfer: lazyPage(() => import('./table-transfer')),
  kitchen: lazyPage(() => import('./kitchen-send-dialog')),
  resend: lazyPage(() => import('./kitchen-resend')),

  // Payment
  preconto: lazyPage(() => import('./preconto-dialog')),
  payment: lazyPage(() => import('./register-payment')),
  split: lazyPage(() => import('../split/split-dialog')),
  giftCardPayment: lazyPage(() => import('./gift-card-payment')),
  receipt: lazyPage(() => import('./receipt-actions-dialog')),
  pastTickets: lazyPage(() => import('../receipts/past-tickets-dialog')),
  refund: lazyPage(() => import('../receipts/refund-dialog')),
  reprint: lazyPage(() => import('../receipts/reprint-dialog')),

  // Catalogue and till
  categories: lazyPage(() => import('./category-list')),
  product: lazyPage(() => import('../catalogue-editor/product-editor')),
  category: lazyPage(() => import('../catalogue-editor/category-editor')),
  trash: lazyPage(() => import('../catalogue-editor/product-trash')),
  labels: lazyPage(() => import('../labels/plu-label-dialog')),
  special: lazyPage(() => import('../special/special-functions')),
  outsideOrder: lazyPage(() => import('../special/outside-order-dialog')),
  customerSearch: lazyPage(() => import('../special/customer-search-dialog')),
  cash: lazyPage(() => import('../cash/cash-dialog')),
  establishmentReport: lazyPage(() => import('../cash/establishment-dialog')),
  missingTerminals: lazyPage(() => import('../cash/missing-terminals-dialog')),
  phonePairing: lazyPage(() => import('../special/phone-pairing-dialog')),
  language: lazyPage(() => import('./language-picker')),
  settings: lazyPage(() => import('../../settings/pos-settings')),
}

/** Fetches them one after the other, before anybody asks for one. */
export async function prepareDialogs() {
  // Each load is awaited before the next starts, so they don't compete with each other or with the
  // sale for the connection. A failed one is passed over and the rest are still fetched. Entries
  // without a `load` are skipped.
  for (const dialog of Object.values(DIALOGS))
    if ('load' in dialog) await (dialog.load as () => Promise<unknown>)().catch(() => {})
}

/** Draws what is open; the newest lies on top. */
export function RegisterDialogs() {
  const dialogs = usePosScreenStore((screen) => screen.dialogs)
  const closingTicket = usePosScreenStore((screen) => screen.closingTicket)
  const cloudBusy = usePosScreenStore((screen) => screen.cloudBusy)
  return (
    <>
      {dialogs.map((dialog) => {
        // The list holds names and data of many dialogs, so the compiler can't match a component
        // with its own props here. The cast leaves only `onClose` checked; that the data fits is a
        // matter for the place that opens the dialog.
        const Open = DIALOGS[dialog.name as keyof typeof DIALOGS] as ComponentType<DialogLife>
        // The id as key lets a dialog keep its state when one beneath it closes, and lets the same
        // dialog be open twice. Each has its own Suspense, so while one is loading the others stay
        // visible. `onClose` comes after the data and can't be replaced by it.
        return (
          <Suspense key={dialog.id} fallback={null}>
            <Open {...dialog.data} onClose={() => closeDialog(dialog)} />
          </Suspense>
        )
      })}
      {closingTicket && <ClosingOverlay />}
      <CloudCheckOverlay show={cloudBusy} />
    </>
  )
}
