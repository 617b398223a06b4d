import { createInterface } from 'node:readline'
import { startBackOffice } from '../back-office/back-office'
import { CUSTOMERS, PRODUCTS } from './shop'

const CHANGED = 5_000

/** The back office of the bench's shop, in a process of its own. Each line that comes in changes 5,000 prices. */
const office = await startBackOffice()
const count = <T>(length: number, item: (n: number) => T) => Array.from({ length }, (_, n) => item(n))
office.change((shop) => {
  shop.categories = count(40, (n) => ({ id: `c${n}`, name: `Rayon ${n}`, sort_order: n, active: 1 }))
  shop.products = count(PRODUCTS, (n) => ({
    id: `p${n}`,
    category_id: `c${n % 40}`,
    name: `Article ${n}`,
    price: 1 + (n % 900) / 100,
    vat_rate: 10,
    barcode: String(5_400_000_000_000 + n),
    active: 1,
  }))
  shop.customers = count(CUSTOMERS, (n) => ({ id: `k${n}`, full_name: `Customer ${n}`, active: 1 }))
  shop.variants = []
  shop.stock = []
  shop.combos = []
})
createInterface({ input: process.stdin }).on('line', () => {
  office.change(({ products }) => {
    for (const product of products.slice(0, CHANGED)) product.price = Number(product.price) + 1
  })
  console.log('changed')
})
console.log(office.url)
