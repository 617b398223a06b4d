/*
 * Runs a back office with a generated shop and talks to its parent over stdin and stdout: first it
 * prints its address, then it answers each incoming line with "changed". The ids follow the same
 * pattern as those in the bench's database, so a pull meets articles and customers that the till
 * has already.
 */
import { createInterface } from 'node:readline'
import { startBackOffice } from '../back-office/back-office'
import { demoShop } from '../back-office/shop'
import { CUSTOMERS, PRODUCTS } from './shop'

const CHANGED = 5_000

const count = <T>(length: number, item: (n: number) => T) => Array.from({ length }, (_, n) => item(n))

/** The back office of the bench's shop, in a process of its own. Each line that comes in changes 5,000 prices and every customer. */
const office = await startBackOffice({
  shop: {
    ...demoShop(),
    categories: count(40, (n) => ({ id: `c${n}`, name: `Rayon ${n}`, sort_order: n, active: 1 })),
    products: count(PRODUCTS, (n) => ({
      id: `p${n}`,
      category_id: `c${n % 40}`,
      name: `Article ${n}`,
      price: 1 + (n % 900) / 100,
      vat_rate: 10,
      barcode: String(5_400_000_000_000 + n),
      active: 1,
    })),
    customers: count(CUSTOMERS, (n) => ({
      id: `k${n}`,
      full_name: `Customer ${n}`,
      loyalty_card: String(2_900_000_000_000 + n),
      active: 1,
    })),
    variants: [],
    stock: [],
    combos: [],
  },
})
createInterface({ input: process.stdin }).on('line', () => {
  // Adds to what is there, so each round differs from the one before: an article of 1.00 becomes
  // 2.00, then 3.00, and a customer without points gets 1, then 2.
  office.change(({ products, customers }) => {
    for (const product of products.slice(0, CHANGED)) product.price = Number(product.price) + 1
    for (const customer of customers) customer.loyalty_points = Number(customer.loyalty_points ?? 0) + 1
  })
  // Comes after the change, so a parent that waits for it pulls the new values.
  console.log('changed')
})
console.log(office.url)
