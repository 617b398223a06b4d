/*
 * Makes the payable once, at the first render, so that later renders keep the order and preset
 * that the payment began with.
 */
import { useState } from 'react'
import { PaymentDialog } from '../../payment/payment-dialog'
import type { DialogLife } from './dialogs'
import { type PaymentPreset, registerPayable } from './register-payable'

export default function RegisterPayment({ presetMediaLabel, presetMost }: DialogLife & PaymentPreset) {
  const [payable] = useState(() => registerPayable({ presetMediaLabel, presetMost }))
  return <PaymentDialog payable={payable} />
}
