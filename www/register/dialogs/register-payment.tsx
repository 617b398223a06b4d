import { useState } from 'react'
import { PaymentDialog } from '../../payment/payment-dialog'
import type { DialogLife } from './dialogs'
import { registerPayable } from './register-payable'

interface RegisterPaymentProps extends DialogLife {
  /** Another system took the money already: this names it. */
  presetMediaLabel?: string
}

export default function RegisterPayment({ presetMediaLabel }: RegisterPaymentProps) {
  const [payable] = useState(() => registerPayable(presetMediaLabel))
  return <PaymentDialog payable={payable} />
}
