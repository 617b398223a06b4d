import { payOnTerminal, terminalConfig } from '@zoltpos/terminals/caisse-ap'
import {
  chargeFor,
  closeOpenCharge,
  isCharging,
  openCharge,
  settleCharges,
} from '@zoltpos/terminals/open-charge'
import { vivaTerminal } from '@zoltpos/terminals/viva'
import type { Till } from '@zoltpos/till/till'

export const terminalChannels = (till: Till) => {
  const viva = vivaTerminal(till)
  return {
    'payterm:pay': (cents: number, kind?: 'debit' | 'refund', orderId?: string | null) =>
      payByCaisseAp(till, cents, kind ?? 'debit', orderId),
    /** What a card paid, or may have paid, for an order that doesn't hold it yet. */
    'payterm:open': (orderId: string) => {
      const charge = openCharge(till.db, orderId)
      return charge && { ...charge, running: isCharging(till, orderId) }
    },
    /** `paid`: the order holds the payment. Otherwise nothing was charged, as far as the cashier can see. */
    'payterm:settled'(orderId: string, paid: boolean) {
      if (!paid && isCharging(till, orderId)) return
      till.db.write((tx) => (paid ? settleCharges : closeOpenCharge)(tx, orderId))
    },
    'viva:pay': (cents: number, orderId: string | null) => viva.pay(cents, orderId),
    'viva:resume': (orderId: string) => viva.resume(orderId),
    'viva:abort': () => viva.abort(),
    'viva:config:get': () => viva.config(),
    'viva:config:set': (config: { host: string; port: string }) => viva.configure(config),
  }
}

function payByCaisseAp(till: Till, cents: number, kind: 'debit' | 'refund', orderId?: string | null) {
  const { settings, clock } = till
  if (!settings.flag('payterm.enabled')) {
    return { ok: false, message: 'Module terminal de paiement désactivé' }
  }
  const pay = () => payOnTerminal(terminalConfig(settings), cents, kind, clock)
  return orderId && kind === 'debit' ? chargeFor(till, orderId, cents, pay) : pay()
}
