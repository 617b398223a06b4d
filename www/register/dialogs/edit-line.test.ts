/*
 * Runs `editLine` against a register with a till database and compares both the cart and the
 * stored rows. Each test starts with three pizzas on table t4, already written. An edit is opened
 * on a cart line, may get add-ons, and ends with `save` or `cancel`. The cart changes at once but
 * is written in the background, so `settled` has to come before the rows are read. Many tests let
 * the kitchen get the order in between, with or without the cart knowing, because a dish must be
 * neither made twice nor forgotten. The last two tests check the notes and discounts by
 * themselves.
 */
import '../../shell/testing'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { shell } from '../../shell/testing'
import { useSupervisorStore } from '../../state/supervisor'
import { useVoidReasonStore } from '../../state/void-reasons'
import { addCombo, addProduct, addProductDirect } from '../cart/adding'
import { type CartLine, useCartStore } from '../cart/cart'
import { changeQty } from '../cart/quantities'
import { persistAllNewItems } from '../cart/saving'
import { rowId } from '../cart/stored-line'
import { reloadCart } from '../order'
import { type Combo, usePosScreenStore, type Variant } from '../screen'
import { openRegister } from '../testing'
import { editLine, type LineChange } from './edit-line'
import { discountOf, hasNote, toggleNote } from './line-notes'

type Shop = Awaited<ReturnType<typeof openRegister>>

let shop: Shop
let order: string
/**
 * Read anew each time: a line taken before a change still shows the old quantity and notes.
 */
const lines = () => useCartStore.getState().items
/**
 * Tries again until the writing succeeds, and gives nothing back.
 */
const settled = () => vi.waitFor(async () => void (await persistAllNewItems()))
/**
 * One text for each row, in the order of writing, with empty parts left out. A discount shows as
 * its value with a minus, whatever its type. The last part is the note of the parent: in "1, +
 * Olives, course 2, pending, Vegan" the olives have no note themselves but belong to the dish
 * noted Vegan.
 */
const stored = () =>
  shop.till.db
    .prepare<CartLine & { parent: string | null }>(
      `SELECT i.*, p.notes AS parent FROM order_items i LEFT JOIN order_items p ON p.id = i.parent_item_id
       WHERE i.order_id = ? ORDER BY i.rowid`,
    )
    .all(order)
    .map(({ qty, product_name, notes, course, status, discount_value, parent }) =>
      [qty, product_name, notes, `course ${course}`, status, discount_value && `-${discount_value}`, parent]
        .filter(Boolean)
        .join(', '),
    )

/**
 * A change that changes nothing on a fresh line, to which each test adds what it is about.
 */
const change = (change: Partial<LineChange> = {}): LineChange => ({
  notes: '',
  course: 1,
  discount: { type: null, value: null },
  applyTo: 'all',
  ...change,
})

beforeEach(async () => {
  shop = await openRegister()
  order = shop.openTable('t4')
  await addProduct(shop.product('pizza'))
  await changeQty(lines()[0]!, 3)
  await settled()
})

describe('a changed line', () => {
  test('one of three gets its note, course and discount on a line of its own, with the add-ons', async () => {
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 1)
    await settled()
    expect(
      await edit.save(
        change({ notes: 'Vegan', course: 2, applyTo: 'one', discount: discountOf('amount', '2,5') }),
      ),
    ).toBe(true)
    // The olives were written before the split, so their row comes before that of the dish they
    // now belong to. The note at its end shows that they moved along: the two pizzas left behind
    // have none.
    await vi.waitFor(async () => {
      await settled()
      expect(stored()).toEqual([
        '2, Pizza, course 1, pending',
        '1, + Olives, course 2, pending, Vegan',
        '1, Pizza, Vegan, course 2, pending, -2.5',
      ])
    })
  })

  test('an add-on that is still being taken off does not go along with one of three', async () => {
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 3)
    await settled()
    // Nothing waits for the removal to be written, so the split starts while it is still under
    // way. The olives may then neither stay nor turn up under the new line.
    useCartStore.getState().takeOff(lines()[1]!.id)
    await editLine(lines()[0]!).save(change({ notes: 'Vegan', applyTo: 'one' }))
    await settled()
    expect(stored()).toEqual(['2, Pizza, course 1, pending', '1, Pizza, Vegan, course 1, pending'])
  })

  test('a dish with add-ons stays a line of its own, whichever was rung up first', async () => {
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 1)
    await edit.save(change({ applyTo: 'one' }))
    await vi.waitFor(async () => {
      await settled()
      // Asked of the cart: the add-on must name the split pizza as its parent, not the two that
      // stayed.
      const [olives, dish] = lines().slice(1)
      expect([olives!.parent_item_id, dish!.qty]).toEqual([rowId(dish!), 1])
    })
    // Now both pizza lines have add-ons, so the next plain pizza can join neither and becomes a
    // fifth line.
    editLine(lines()[0]!).add('Egg', 1, 2)
    await addProduct(shop.product('pizza'))
    expect(shop.cart()).toEqual(['2 Pizza 10', '1 + Olives 1', '1 Pizza 10', '2 + Egg 1', '1 Pizza 10'])
  })

  test('one more of a dish has the same add-ons; one less takes its own along', async () => {
    // With this off, taking something away asks for no reason, so `changeQty` can simply be
    // awaited.
    shell.settings['cancellation.config'] = '{"enabled":false}'
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 3)
    await edit.save(change())
    // The olives follow the dish from 3 to 5. One unit then gets its own line with its own olives,
    // which leaves 4 and 4, and going down to 3 takes one pizza and one portion of olives. Both
    // are recorded, at 10 and 1.
    await changeQty(lines()[0]!, 5)
    expect(shop.cart()).toEqual(['5 Pizza 10', '5 + Olives 1'])
    await editLine(lines()[0]!).save(change({ applyTo: 'one', notes: 'Vegan' }))
    await changeQty(lines()[0]!, 3)
    await settled()
    expect(stored()).toEqual([
      '3, Pizza, course 1, pending',
      '3, + Olives, course 1, pending',
      '1, Pizza, Vegan, course 1, pending',
      '1, + Olives, course 1, pending, Vegan',
    ])
    expect(shell.called('cancellation:record').map(([record]) => record)).toMatchObject([
      { product_name: 'Pizza', amount: 10 },
      { product_name: '+ Olives', amount: 1 },
    ])
  })

  test('a dish takes its add-ons to another course', async () => {
    // A single portion of olives for three pizzas: it changes course with them but stays one.
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 1)
    await edit.save(change({ notes: 'Vegan', course: 2 }))
    await settled()
    expect(stored()).toEqual(['3, Pizza, Vegan, course 2, pending', '1, + Olives, course 2, pending, Vegan'])
  })

  test('a dish that the kitchen has stays there when it gets a line of its own', async () => {
    shop.orders['db:orders:fire-all'](order, 'ada')
    // Lets the cart learn that the pizzas are sent.
    await reloadCart('')
    await editLine(lines()[0]!).save(change({ notes: 'Vegan', applyTo: 'one' }))
    await vi.waitFor(() =>
      expect(stored()).toEqual(['2, Pizza, course 1, sent', '1, Pizza, Vegan, course 1, sent']),
    )
  })

  test('one more of a dish that the kitchen has is still to be sent, with the same add-ons', async () => {
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 3)
    await edit.save(change({ notes: 'Vegan', course: 2 }))
    await settled()
    await shop.orders['db:orders:fire-all'](order, 'ada')
    await reloadCart('')
    // The three that the kitchen has are left alone; the fourth becomes a pending line with the
    // note, course and olives of the others. Firing again then sends exactly two rows, that pizza
    // and its olives.
    await changeQty(lines()[0]!, 4)
    await settled()
    const sent = ['3, Pizza, Vegan, course 2, sent', '3, + Olives, course 2, sent, Vegan']
    const more = ['1, Pizza, Vegan, course 2, pending', '1, + Olives, course 2, pending, Vegan']
    expect(stored()).toEqual([...sent, ...more])
    expect(await shop.orders['db:orders:fire-all'](order, 'ada')).toEqual({ ok: true, fired: 2 })
  })

  test.each([
    ['at once', false],
    ['when the order was read again', true],
  ])('one that is taken off again is first the one that nobody makes yet: %s', async (_, isRead) => {
    await shop.orders['db:orders:fire-all'](order, 'ada')
    await reloadCart('')
    await changeQty(lines()[0]!, 4)
    if (isRead) await reloadCart('')
    // Not awaited, because it waits for a reason that is only given below. The sent line goes from
    // 3 to 2, which is one less, and the one to go is the fourth that is still pending. So the
    // reason is asked for something the kitchen doesn't have, and three sent pizzas remain.
    const taken = changeQty(lines()[0]!, 2)
    await vi.waitFor(() => expect(useVoidReasonStore.getState().pending?.sentToKitchen).toBe(false))
    useVoidReasonStore.getState().submit('Client')
    await taken
    await settled()
    expect(stored()).toEqual(['3, Pizza, course 1, sent'])
  })

  // The empty note of the second change makes one of the noted pizzas a plain one, like the pizza
  // just added. That nothing is left to fire afterwards shows that it still counts as sent.
  test('one of several that is changed while the kitchen gets them is made once', async () => {
    await editLine(lines()[0]!).save(change({ notes: 'Vegan' }))
    await addProduct(shop.product('pizza'))
    await settled()
    await shop.orders['db:orders:fire-all'](order, 'ada')
    // The cart has heard nothing of that.
    await editLine(lines()[0]!).save(change({ applyTo: 'one' }))
    await settled()
    expect(await shop.orders['db:orders:fire-all'](order, 'ada')).toEqual({ ok: true, fired: 0 })
  })

  test('one more, and a note on one of them, while the kitchen gets the others', async () => {
    await shop.orders['db:orders:fire-all'](order, 'ada')
    // The cart has heard nothing of that.
    void changeQty(lines()[0]!, 4)
    await editLine(lines()[0]!).save(change({ notes: 'Vegan', applyTo: 'one' }))
    await settled()
    expect(stored().sort()).toEqual([
      '1, Pizza, Vegan, course 1, sent',
      '1, Pizza, course 1, pending',
      '2, Pizza, course 1, sent',
    ])
  })

  test('quick taps on what the kitchen has are one more line, whatever it is', async () => {
    const variants = (await shell.answers['db:variants:list']!('shirt' as never)) as Variant[]
    addProductDirect(shop.product('shirt'), variants[0])
    addCombo({ id: 'lunch', name: 'Lunch', price: 12, vat_rate: 12 } as Combo)
    const [pizza] = lines()
    useCartStore.getState().setItemDiscount(pizza!.id, 'percent', 10)
    editLine(pizza!).add('Olives', 1, 3)
    await settled()
    await shop.orders['db:orders:fire-all'](order, 'ada')
    await reloadCart('')
    // Only the dishes: add-ons have to follow their parent without being tapped.
    const sent = lines().filter(({ parent_item_id }) => !parent_item_id)
    // Nine calls at once, three for each dish, all reckoned from the same old quantity. Each pizza
    // tap asks for 4, and still three more must come, together on one new line.
    for (const line of [...sent, ...sent, ...sent]) void changeQty(line, line.qty + 1)
    await settled()
    // The first four rows are what was sent: pizza, shirt, lunch and olives.
    expect(stored().slice(4)).toEqual([
      '3, Pizza, course 1, pending, -10',
      '3, + Olives, course 1, pending',
      '3, Shirt · L, course 1, pending',
      '3, Lunch, course 1, pending',
    ])
    // From 10 in stock, one shirt was sold at first and three more with the taps.
    expect(shop.row("SELECT stock_qty FROM product_variants WHERE id = 'shirt-l'")).toEqual({ stock_qty: 6 })
  })

  test.each(['here', 'elsewhere'])(
    'what is added while the kitchen gets a dish is still to be sent, with the table open %s',
    async (open) => {
      await shop.orders['db:orders:fire-all'](order, 'ada')
      // The cart has heard nothing of that.
      await changeQty(lines()[0]!, 4)
      await changeQty(lines()[0]!, 5)
      // Another table comes on screen before the writing has settled. `stored` still reads the
      // first order, where the two extra pizzas must arrive.
      if (open === 'elsewhere') shop.openTable('t5')
      await settled()
      expect(stored()).toEqual(['3, Pizza, course 1, sent', '2, Pizza, course 1, pending'])
    },
  )

  test('all of them change in place; nothing changed is nothing written', async () => {
    const edit = editLine(lines()[0]!)
    // Asking for one unit without changing anything must not split the line.
    await edit.save(change({ applyTo: 'one' }))
    expect(lines()).toHaveLength(1)
    await edit.save(change({ notes: 'Rare', course: 3 }))
    await settled()
    expect(stored()).toEqual(['3, Pizza, Rare, course 3, pending'])
  })

  test('add-ons of a dialog that is left without saving are gone, from the order too', async () => {
    const edit = editLine(lines()[0]!)
    edit.add('Olives', 1, 3)
    // The olives are written by now, the egg is not waited for, and the cart is then read again.
    // `cancel` has to find both all the same and leave only the pizzas.
    await settled()
    edit.add('Egg', 1, 3)
    await reloadCart('')
    expect(shop.cart()).toEqual(['3 Pizza 10', '3 + Olives 1', '3 + Egg 1'])
    await edit.cancel()
    await settled()
    expect([shop.cart(), stored()]).toEqual([['3 Pizza 10'], ['3, Pizza, course 1, pending']])
  })

  test.each([true, false])('one of three shirts moves no stock, written already: %s', async (isWritten) => {
    const variants = await shell.answers['db:variants:list']!('shirt' as never)
    // In the second run the answer to the write is held back until after the split, so the line is
    // divided before it is known to be stored.
    const answer = isWritten ? () => {} : shop.slow('db:order-items:add')
    usePosScreenStore.setState({ pendingQty: 3 })
    addProductDirect(shop.product('shirt'), (variants as Variant[])[0])
    if (isWritten) await settled()
    await editLine(lines()[1]!).save(change({ notes: 'Gift', applyTo: 'one' }))
    answer()
    await vi.waitFor(async () => {
      await settled()
      // 10 less 3: the split takes no fourth shirt. The sum over both lines is still 3, so the
      // share was divided and not copied.
      expect(shop.row('SELECT stock_qty FROM product_variants')).toEqual({ stock_qty: 7 })
      expect(shop.row('SELECT SUM(variant_stock_taken) AS taken FROM order_items')).toEqual({ taken: 3 })
    })
  })

  test('a unit takes its share of a sticker along, and nothing of an amount off the line', async () => {
    const [pizza] = lines()
    // An amount belongs to the line. Saving with the same 3 is no new discount, so the two that
    // stay keep all of it and the one that leaves gets none. A new amount, as in the first test,
    // does go to the one.
    useCartStore.getState().setItemDiscount(pizza!.id, 'amount', 3)
    await editLine(lines()[0]!).save(
      change({ notes: 'Vegan', applyTo: 'one', discount: discountOf('amount', '3') }),
    )
    await settled()
    expect(stored()).toEqual(['2, Pizza, course 1, pending, -3', '1, Pizza, Vegan, course 1, pending'])
    // On the two that are left, a sticker of 3 is shared by unit instead: 1.5 goes along and 1.5
    // stays.
    useCartStore.getState().setItemDiscount(lines()[0]!.id, 'sticker', 3)
    await editLine(lines()[0]!).save(
      change({ notes: 'Rare', applyTo: 'one', discount: discountOf('amount', '3') }),
    )
    await settled()
    expect(stored()).toEqual([
      '1, Pizza, course 1, pending, -1.5',
      '1, Pizza, Vegan, course 1, pending',
      '1, Pizza, Rare, course 1, pending, -1.5',
    ])
  })

  test('a protected discount that no supervisor allows changes nothing', async () => {
    // Opened again with another role, since the register of `beforeEach` has the default one.
    shop = await openRegister({ role: 'waiter' })
    order = shop.openTable('t4')
    await addProduct(shop.product('pizza'))
    shell.settings['supervisor.actions'] = '["discount"]'
    // Not awaited yet: it waits for the supervisor. When that is cancelled `save` answers false,
    // and the note, which needs no permission, isn't kept either.
    const saving = editLine(lines()[0]!).save(
      change({ notes: 'Vegan', discount: discountOf('percent', '10') }),
    )
    await vi.waitFor(() => expect(useSupervisorStore.getState().pending?.action).toBe('discount'))
    useSupervisorStore.getState().cancel()
    expect([await saving, lines()[0]?.notes ?? null]).toEqual([false, null])
  })
})

test('quick notes are pieces of the notes', () => {
  // Pieces are joined by a dot and compared whole, so "Vegan please" is not the quick note
  // "Vegan". Toggling one leaves the typed text beside it alone.
  expect(toggleNote('no salt', 'Vegan')).toBe('no salt • Vegan')
  expect(toggleNote('no salt • Vegan', 'Vegan')).toBe('no salt')
  expect([hasNote('no salt • Vegan', 'Vegan'), hasNote('Vegan please', 'Vegan')]).toEqual([true, false])
})

test.each([
  ['percent', '150', 'percent', 100],
  ['percent', '0', null, null],
  ['amount', '2,5', 'amount', 2.5],
  ['amount', 'x', null, null],
  [null, '5', null, null],
] as const)('a discount of %s "%s"', (type, text, kept, value) => {
  // A percentage is held to 100 and a comma counts as the decimal sign. Zero, an unreadable number
  // or no type all give no discount, with both parts null.
  expect(discountOf(type, text)).toEqual({ type: kept, value })
})
