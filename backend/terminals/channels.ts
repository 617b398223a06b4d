/*
 * Connects the card terminal channels to the till. A debit for an order goes through `chargeOnce`
 * on either kind of terminal, and what a card may have paid stays on record as an open charge, to
 * be looked up or declined by order id.
 */
import { trainingRefusal } from '@zoltpos/fiscal-engine/devices'
import { chargeOnce } from '@zoltpos/pos-services/orders/peers/paid-there'
import { payOnTerminal, terminalConfig } from '@zoltpos/terminals/caisse-ap'
import {
  chargeFor,
  chargeUnseen,
  declineCharges,
  isCharging,
  openCharge,
} from '@zoltpos/terminals/card-charges'
import { vivaTerminal } from '@zoltpos/terminals/viva'
import type { Till } from '@zoltpos/till/till'

export const terminalChannels = (till: Till) => {
  // One instance for all the `viva:` channels, so that paying, resuming and aborting work on the
  // same terminal object.
  const viva = vivaTerminal(till)
  return {
    'payterm:pay': (cents: number, kind?: 'debit' | 'refund', orderId?: string | null) =>
      payByCaisseAp(till, cents, kind ?? 'debit', orderId),
    /** What a card paid, or may have paid, for an order that doesn't hold it yet. */
    'payterm:open': (orderId: string) => {
      const charge = openCharge(till.db, orderId)
      return charge && { ...charge, running: isCharging(till, orderId) }
    },
    /** Nothing was charged, as far as the cashier can see. */
    'payterm:declined'(orderId: string) {
      // While a charge is still running its outcome is open, so declining it then does nothing.
      if (!isCharging(till, orderId)) till.db.write((tx) => declineCharges(tx, orderId))
    },
    'viva:pay': (cents: number, orderId: string | null) =>
      chargeOnce(till, orderId, cents, () => viva.pay(cents, orderId)),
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
  // A refund, or a payment without an order, has no order to keep a charge under. It goes straight
  // to the terminal unless training mode refuses it.
  if (!orderId || kind !== 'debit') return trainingRefusal(till.db) ?? pay()
  return chargeOnce(till, orderId, cents, () =>
    chargeFor(till, orderId, cents, (errand) => chargeUnseen(till, errand, pay)),
  )
}
