/*
 * Pays orders through the payment store with the register's payable behind it, on a till whose
 * database the tests query for receipts. A card is played in steps: validating starts the charge,
 * accepting it reports the money, and in between a test changes the order, the table or the
 * shell's answers. What counts at the end is that the money taken matches the receipts written and
 * that no charge is left over.
 */
import '../../shell/testing'
import { beforeEach, expect, test, vi } from 'vitest'
import { receiptChannels } from '../../../backend/receipts/channels'
import { getCardAuth, rememberCardAuth } from '../../payment/card-auths'
import { createPayment } from '../../payment/payment'
import { shell } from '../../shell/testing'
import { addProduct } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { openPayment } from '../order'
import { usePosScreenStore } from '../screen'
import { openDialogs, openRegister } from '../testing'
import { closeDialog, dialogData } from './open'
import { registerPayable } from './register-payable'

const screen = usePosScreenStore
let shop: Awaited<ReturnType<typeof openRegister>>
let order: string

/**
 * Goes the way of the real dialog: what openPayment() put into the dialog's data becomes the
 * preset of the payable. A test may call it again to open the payment anew.
 */
async function pay() {
  await openPayment()
  const payable = registerPayable(dialogData('payment') ?? {})
  const { getState } = createPayment(payable)
  const end = getState().open()
  // To be awaited after validating, as the closing goes on after validate() has returned.
  const settled = () => vi.waitFor(() => expect(getState().busy).toBe(false))
  return { payable, now: getState, end, settled }
}

beforeEach(async () => {
  shop = await openRegister({ modules: ['tables'] })
  // Adds the till's own receipt channels to the answers, so a receipt is really written and can be
  // read back with SQL.
  Object.assign(shell.answers, receiptChannels(shop.till))
  order = shop.openTable('t4')
  // Each test starts with one pizza at 10 on table t4.
  await addProduct(shop.product('pizza'))
})

test('a platform pays what it sold, whenever the payment is opened; what the till adds is for the guest', async () => {
  const { id } = shop.orders['db:orders:create']({
    type: 'delivery',
    customer_name: 'Deliveroo #42',
    platform: 'Deliveroo',
    platform_pays: 10,
  })
  useCartStore.getState().setOrder(id)
  await addProduct(shop.product('pizza'))
  await addProduct(shop.product('pizza'))
  // Opens the payment, notes what is offered and leaves again, to show that the offer is made
  // afresh each time.
  const offered = async () => {
    const { now, end } = await pay()
    const { extra } = now()
    end()
    closeDialog('payment')
    return extra
  }
  const byPlatform = [{ media: 'other', amount: 10, label: 'Deliveroo' }]
  expect(await offered()).toEqual(byPlatform)
  expect(await offered()).toEqual(byPlatform)

  const { now, settled, end } = await pay()
  // The platform's 10 leaves 10 for the guest, which the note covers exactly.
  now().addNote(10)
  now().validate()
  await settled()
  end()
  // Only the cash stays on the reopened order as paid. The platform's part isn't kept there, so it
  // has to be offered again, as the last line checks.
  expect(await shop.orders['db:orders:reopen'](id)).toMatchObject({ paid: [{ media: 'cash', amount: 10 }] })
  useCartStore.getState().setOrder(id)
  expect(await offered()).toEqual(byPlatform)
})

test('a part that a card paid is on the order, also for whoever opens it after a restart', async () => {
  const { now, settled, end } = await pay()
  // Digits are typed in cents: 400 is 4.00 of the 10.
  for (const digit of '400') now().press(digit)
  now().validate()
  now().cardAccepted()
  await settled()
  end()

  // The page was loaded anew.
  closeDialog('payment')
  // Drops the lines held in memory, as a reload would. Opening the payment must bring the 4 back
  // from the order.
  screen.setState({ prepaidLines: [] })
  const again = await pay()
  expect(again.payable.bill()).toMatchObject({ total: 10, prepaid: [{ media: 'card_debit', amount: 4 }] })
  // A note of 10 against the open 6 gives 4 change, written as a line of its own.
  again.now().addNote(10)
  again.now().validate()
  await again.settled()
  again.end()
  expect(
    shop.till.db.prepare('SELECT media, amount, is_change FROM receipt_payments ORDER BY rowid').all(),
  ).toEqual([
    { media: 'card_debit', amount: 4, is_change: 0 },
    { media: 'cash', amount: 6, is_change: 0 },
    { media: 'cash', amount: 4, is_change: 1 },
  ])
  // What the cashier still has to hand over.
  expect(screen.getState().cdCash).toEqual({ given: 10, change: 4 })
  expect(dialogData('receipt')?.receipt.total).toBe(10)
})

test('a card that was charged for another bill pays what it paid, and is not charged again', async () => {
  const first = await pay()
  // With no amount typed, the card is asked for the whole bill, here 10.
  first.now().validate()
  // The charge now waits for the cashier's word, which is the moment when another till can
  // interfere.
  await vi.waitFor(() => expect(first.now().card?.step).toBe('manual'))
  // Another till adds a beer while the customer types the PIN.
  useCartStore.getState().setItemPrice(useCartStore.getState().items[0]!.id, 14)
  first.now().cardAccepted()
  await first.settled()
  // The charge is no longer kept as pending, because its 10 are on the order as a prepaid line.
  expect(getCardAuth(order)).toBeNull()
  expect(first.payable.bill()).toMatchObject({ total: 14, prepaid: [{ amount: 10 }] })
  // 14 less the card's 10 leaves 4 for cash.
  first.now().choose('cash')
  first.now().validate()
  await first.settled()
  first.end()
  expect(shop.till.db.prepare('SELECT media, amount FROM receipt_payments ORDER BY rowid').all()).toEqual([
    { media: 'card', amount: 10 },
    { media: 'cash', amount: 4 },
  ])
})

test('a card whose bill another till has closed meanwhile pays nobody else’s', async () => {
  const { now, settled, end } = await pay()
  now().validate()
  await vi.waitFor(() => expect(now().card?.step).toBe('manual'))
  // The register now shows another table with a bill of the same amount, so the sum alone couldn't
  // tell the two apart.
  useCartStore.getState().setOrder(shop.openTable('t5'))
  await addProduct(shop.product('pizza'))
  now().cardAccepted()
  await settled()
  end()
  // The card belongs to t4, so no receipt may close the pizza on t5.
  expect(shop.row('SELECT COUNT(*) AS n FROM receipts')).toEqual({ n: 0 })
})

test('a receipt whose answer got lost ends the sale, and the card is not charged again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { now, settled, end } = await pay()
  // Both answers are kept: one is put back later, the other does the real writing inside the
  // replacement.
  const count = shell.answers['db:receipts:count-for-order']!
  const create = shell.answers['db:receipts:create']! as (sale: object) => Promise<unknown>
  // Writes the receipt and then fails, and lets the count fail from there on. The register hears
  // an error for a sale that is in the database and can't look it up at once.
  shell.answers['db:receipts:create'] = async (sale: object) => {
    await create(sale)
    shell.answers['db:receipts:count-for-order'] = () => Promise.reject(new Error('gone'))
    throw new Error('gone')
  }
  now().validate()
  await vi.waitFor(() => expect(now().card?.step).toBe('manual'))
  now().cardAccepted()
  await settled()
  end()
  shell.answers['db:receipts:count-for-order'] = count
  expect([getCardAuth(order), openDialogs(), useCartStore.getState().orderId]).toEqual([null, [], null])
  // One receipt of 10 proves that the sale was neither lost nor written twice.
  expect(shop.row('SELECT COUNT(*) AS n, SUM(total) AS total FROM receipts')).toEqual({ n: 1, total: 10 })
  vi.restoreAllMocks()
})

test('a card whose payment the order never heard of, because the page was loaded anew, pays for it', async () => {
  // Remembered in cents, so 1000 covers the pizza at 10. The order itself has no line for it yet.
  rememberCardAuth(order, 1000)
  const { payable, now, settled } = await pay()
  await vi.waitFor(() => expect(payable.bill().prepaid).toMatchObject([{ amount: 10, automatic: true }]))
  // Nothing is left to pay, so validating just closes the order and uses up the remembered charge.
  now().validate()
  await settled()
  expect([getCardAuth(order), shop.row('SELECT status FROM orders')]).toEqual([null, { status: 'closed' }])
})

test('the bill follows the order while it is being paid, and is the same object until then', async () => {
  const { payable } = await pay()
  const before = payable.bill()
  // Compares identity, not content: an unchanged order must not look like a new bill.
  expect(payable.bill()).toBe(before)
  const heard = vi.fn()
  const end = payable.watch(heard)
  // One change of price has to reach the listener exactly once, although the payable listens to
  // two stores.
  useCartStore.getState().setItemPrice(useCartStore.getState().items[0]!.id, 12)
  expect([payable.bill().total, heard.mock.calls.length]).toEqual([12, 1])
  end()
})

test('while the ticket closes, the payment is neither left nor split', async () => {
  const { payable } = await pay()
  // Stands for a ticket that is being written; both ways out must do nothing until it is over.
  screen.setState({ closingTicket: true })
  payable.onClose()
  payable.onSplit?.()
  expect(openDialogs()).toEqual(['payment'])
  screen.setState({ closingTicket: false })
  payable.onClose()
  // Leaving the payment closes the dialog but keeps the order in the register.
  expect([openDialogs(), useCartStore.getState().orderId]).toEqual([[], order])
})
