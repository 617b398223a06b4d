import {
  addAvoirLine,
  addCombo,
  addDepartment,
  addLine,
  addProduct,
  addProductDirect,
  addWeightedProduct,
  takePendingQty,
  warnLowStock,
} from './adding'
import { currentBill, promoFor } from './bill'
import { lineNow } from './cart'
import { reloadCatalog, syncCloudMaster } from './catalogue-loading'
import { thankCustomer } from './customer-display'
import {
  askResend,
  doResend,
  firedCoursesInOrder,
  fireSuite,
  sendComanda,
  sendCourse,
  toggleSuite,
} from './kitchen'
import { finishSale, leavePos, resetSaleState, startFreshSale } from './leaving'
import { openPayment, openSplit, reloadCart } from './order'
import { findByBarcode, tryMarkdownBarcode, tryScaleBarcode } from './price-labels'
import { changeQty } from './quantities'
import { plLabel, switchPriceList } from './repricing'
import { isAvoirLine, sale } from './sale'
import { persistAllNewItems, saveSoon } from './saving'
import { enter, prepareVisit } from './visit'

/**
 * Everything that can be done to the sale on screen. Its state is in `useCartStore` (the lines) and
 * `usePosScreenStore` (open dialogs, order meta, settings); no action takes from a screen what it can read there.
 *
 * A change of the cart shows at once and is written to the order behind it: whoever changes a line in `useCartStore`
 * calls `saveSoon`, and whoever needs the order to have everything waits for `persistAllNewItems`.
 */
export const register = {
  prepareVisit,
  enter,
  /** The sale's memory besides cart and screen: voucher lines, return lines, the coupon. */
  sale,

  addProduct,
  addProductDirect,
  addWeightedProduct,
  addAvoirLine,
  addCombo,
  addDepartment,
  addLine,
  takePendingQty,
  warnLowStock,
  findByBarcode,
  tryScaleBarcode,
  tryMarkdownBarcode,

  lineNow,
  changeQty,
  isAvoirLine,
  saveSoon,
  persistAllNewItems,
  reloadCart,

  bill: currentBill,
  promoFor,
  openPayment,
  openSplit,

  sendComanda,
  sendCourse,
  fireSuite,
  toggleSuite,
  firedCoursesInOrder,
  askResend,
  doResend,

  thankCustomer,
  finishSale,
  leavePos,
  resetSaleState,
  startFreshSale,

  reloadCatalog,
  syncCloudMaster,
  switchPriceList,
  plLabel,
}

export type Register = typeof register
