/*
 * Binds the register's dialogs to the stores. Small wrappers read a field of the screen store,
 * draw nothing while it is empty, and turn the dialog's callbacks into cart calls and changes to
 * that field. For variants, weighing, the line editor and the receipt the field also holds what
 * the dialog is about, so clearing it both closes the dialog and forgets its subject.
 */
import { useState } from 'react'
import { PaymentDialog } from '../../payment/payment-dialog'
import { addProductDirect, addWeightedProduct } from '../adding'
import { useBill } from '../bill'
import { useCartStore } from '../cart'
import { catalogueIndex } from '../catalogue'
import { thankCustomer } from '../customer-display'
import { finishSale } from '../leaving'
import { parseTagList } from '../line-rules'
import { posFieldSetter, usePosField, usePosScreenStore } from '../screen'
import { ClosingOverlay } from './closing-overlay'
import { ItemModifierDialog } from './item-modifier-dialog'
import { LanguagePicker } from './language-picker'
import { LaterDialogs } from './later-dialogs'
import { PrecontoDialog } from './preconto-dialog'
import { ReceiptActionsDialog } from './receipt-actions-dialog'
import { registerPayable } from './register-payable'
import { VariantPicker } from './variant-picker'
import { WeighingDialog } from './weighing-dialog'

/**
 * The dialogs over the register: payment, receipt, variants, weights, the line editor and the rest. The page draws
 * this once and opens a dialog by setting its field in `usePosScreenStore`. What edits the catalogue, sends to the
 * kitchen or prints labels stands beside the page, in `www/register/`.
 */
export function PosDialogs() {
  // Payment is mounted only while this is set, so each opening starts with fresh state.
  const showPayment = usePosScreenStore((screen) => screen.showPayment)
  const closingTicket = usePosScreenStore((screen) => screen.closingTicket)
  return (
    <>
      <Variants />
      <Weighing />
      <LineEditor />
      <Preconto />
      {showPayment && <Payment />}
      <Receipt />
      <Language />
      <LaterDialogs />
      {closingTicket && <ClosingOverlay />}
    </>
  )
}

function Variants() {
  const [picker, setPicker] = usePosField('variantPicker')
  const priceList = useCartStore((cart) => cart.priceList)
  if (!picker) return null
  return (
    <VariantPicker
      {...picker}
      priceList={priceList}
      onClose={() => setPicker(null)}
      onPick={(variant) => {
        // The product comes from the picker field and only the variant from the dialog. Closing
        // without a pick clears the field and adds nothing.
        addProductDirect(picker.product, variant)
        setPicker(null)
      }}
    />
  )
}

function Weighing() {
  const [product, setProduct] = usePosField('weighingProduct')
  const priceList = useCartStore((cart) => cart.priceList)
  if (!product) return null
  return (
    <WeighingDialog
      product={product}
      priceList={priceList}
      onClose={() => setProduct(null)}
      onConfirm={(weight) => {
        // The weight is joined here with the product that has been waiting in the field; closing
        // the dialog instead leaves the cart as it was.
        addWeightedProduct(product, weight)
        setProduct(null)
      }}
    />
  )
}

function LineEditor() {
  const [line, setLine] = usePosField('modifierItem')
  const additionsCatalog = usePosScreenStore((screen) => screen.additionsCatalog)
  const products = usePosScreenStore((screen) => screen.products)
  if (!line) return null
  // A line without a product_id, or whose product isn't in the index, has no quick notes of its
  // own; parseTagList then gets undefined.
  const product = line.product_id ? catalogueIndex(products).byId.get(line.product_id) : undefined
  // The key gives another line a new editor, so what was entered for the one before isn't carried
  // over.
  return (
    <ItemModifierDialog
      key={line.id}
      line={line}
      quickChips={parseTagList(product?.quick_notes)}
      additionsCatalog={additionsCatalog}
      onClose={() => setLine(null)}
    />
  )
}

const Payment = () => {
  // The function itself is passed, not its result: React calls it once per mount, and later
  // renders keep the same payable.
  const [payable] = useState(registerPayable)
  return <PaymentDialog payable={payable} />
}

/**
 * Shared by the receipt and the pre-bill, which write to the same field. Each clears it when it
 * ends, or its code would remain there.
 */
const showQr = (qr: string, url: string) => posFieldSetter('cdQr')({ qr, url })

function Receipt() {
  const [receipt] = usePosField('paidReceipt')
  const customer = usePosScreenStore((screen) => screen.orderMeta.customer)
  const courtesyEnabled = usePosScreenStore((screen) => screen.courtesyOn)
  if (!receipt) return null
  return (
    <ReceiptActionsDialog
      key={receipt.id}
      receipt={receipt}
      customer={customer}
      courtesyEnabled={courtesyEnabled}
      onQr={showQr}
      onDone={() => {
        thankCustomer()
        // One update clears both, so no subscriber sees the receipt gone while its code is still
        // set. The sale is finished after that.
        usePosScreenStore.setState({ cdQr: null, paidReceipt: null })
        finishSale()
      }}
    />
  )
}

function Preconto() {
  const [open, setOpen] = usePosField('showPreconto')
  const { billTotal } = useBill()
  const { orderId, items, tableName } = useCartStore()
  // The pre-bill belongs to a stored order; without an order id nothing is drawn, even while the
  // field is set.
  if (!open || !orderId) return null
  return (
    <PrecontoDialog
      orderId={orderId}
      items={items}
      total={billTotal}
      tableName={tableName}
      onQr={showQr}
      onClose={() => {
        setOpen(false)
        usePosScreenStore.setState({ cdQr: null })
      }}
    />
  )
}

function Language() {
  const [open, setOpen] = usePosField('langPickerOpen')
  // While closed this returns false, which React draws as nothing.
  return open && <LanguagePicker onClose={() => setOpen(false)} />
}
