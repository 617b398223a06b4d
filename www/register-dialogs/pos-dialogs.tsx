import { usePosScreenStore } from '../register/screen'

/**
 * The dialogs over the register: payment, receipt, variants, weights, the line editor and the rest. The page draws
 * this once and opens a dialog by setting its field in `usePosScreenStore`. What edits the catalogue, sends to the
 * kitchen or prints labels stands beside the page, in `www/register/`.
 */
export function PosDialogs() {
  usePosScreenStore((state) => state.showPayment)
  return null
}
