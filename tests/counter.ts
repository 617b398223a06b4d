/*
 * Gives a test file one running till and a function that opens its counter in a known state.
 * Calling startCounter registers the hooks that start and end the till, so it belongs at the top
 * level of a test file. The returned function is for use inside a test: it clears what earlier
 * tests left, sets modules and price, makes an order and only then opens the screen on it.
 */
import { afterAll, beforeAll, onTestFinished } from 'vitest'
import { CASHIER, openTillScreen, type View } from './screen'
import { startTill, type TillProcess } from './till'

const MODULES = [
  'kitchen',
  'tables',
  'takeaway',
  'suite_service',
  'barcode_scanner',
  'retail_ui',
  'online_pickup',
]

/** A till with one article, for all tests of a file. */
export function startCounter() {
  let till: TillProcess
  const soup = { product_id: '', product_name: 'Soup', unit_price: 5 }

  beforeAll(async () => {
    till = await startTill()
    await till.call('db:settings:set', 'onboarding_completed', '1')
    await till.call('db:settings:set', 'pos.idle_enabled', '0')
    const { id: category_id } = await till.call('db:categories:create', { name: 'Bar' })
    const article = { name: 'Soup', price: soup.unit_price, category_id, barcode: '5410041001204' }
    soup.product_id = (await till.call('db:products:create', article)).id
  })
  afterAll(() => till.kill())

  /** Its counter under a cashier's finger, with an order that already has two of the article. */
  return async function openCounter(at: string | Pick<View, 'route' | 'staff'>, ...modules: string[]) {
    for (const { id } of await till.call('db:orders:list', { active: true }))
      await till.call('db:orders:delete', id)
    // Each listed module is written as on or off, so one that an earlier test asked for does not
    // stay on. The kitchen is on in any case.
    const flags = MODULES.map((name) => ({
      key: `module.${name}`,
      enabled: ['kitchen', ...modules].includes(name),
    }))
    await till.call('flags:set-bulk', flags)
    // A test may have changed the price, and the till outlives it.
    await till.call('db:products:update', soup.product_id, { price: soup.unit_price })
    const { id: order_id } = await till.call('db:orders:create', { type: 'counter' })
    await till.call('db:order-items:add', { ...soup, order_id, qty: 2 })

    const { page, faults, close } = await openTillScreen(till, {
      ...CASHIER,
      ...(typeof at === 'string' ? { route: at } : at),
    })
    onTestFinished(close)
    // Read from the till and not from the page: what is stored, as "2 Soup" and the status.
    const lines = async () => {
      const { items } = await till.call('db:orders:get', order_id)
      return items.map(({ qty, product_name, status }) => `${qty} ${product_name} ${status}`)
    }
    return {
      till,
      page,
      faults,
      lines,
      tap: (name: string) => page.getByRole('button', { name }).first().tap(),
    }
  }
}
