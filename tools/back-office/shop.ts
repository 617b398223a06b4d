/*
 * Describes the state that the path handlers share, and builds a demo pizzeria to fill it.
 * Handlers change the one Shop object in place, while openShopFile lays stored parts over the shop
 * it is given and writes them back. The names of Shop's fields are therefore also the names under
 * which parts are stored, and apart from papers their values have to survive JSON. Ids tie the
 * lists together: products point to categories, variants and prices to products, tables to rooms.
 */
import { randomBytes } from 'node:crypto'
import type { Deposited } from '@zoltpos/local-db/key/escrow-service'
import { hashSync } from 'bcrypt'
import { ADDITIONS, ARTICLES, CATEGORIES, translations } from './menu'
import type { PeerBoard } from './paths/local-network'
import type { GiftCard } from './paths/tenders'

/** Who can sign in at the demo shop's till, with what they type. */
export const DEMO_STAFF = [
  { code: '101', pin: '1010', name: 'Giulia Ferri', role: 'manager', color: '#DC2626' },
  { code: '102', pin: '2020', name: 'Marco Testa', role: 'cashier', color: '#2563EB' },
  { code: '103', pin: '3030', name: 'Sara Lodi', role: 'waiter', color: '#059669' },
  { code: '104', pin: '4040', name: 'Tom de Wit', role: 'waiter', color: '#7C3AED' },
  { code: '105', pin: '5050', name: 'Luca Bassi', role: 'kitchen', color: '#D97706' },
] as const

/**
 * Only id is certain; the other fields are unknown to the compiler, so code that computes with
 * them converts first, as priceList does with Number.
 */
export type Item = Record<string, unknown> & { id: string }

/** Everything that the back office keeps, as it sends it. */
export interface Shop {
  company: { id: string; business_name: string; business_type: string }
  settings: Record<string, unknown>
  modules: string[]
  employees: Item[]
  supervisorActions: string[]
  categories: Item[]
  products: Item[]
  variants: Item[]
  stock: { product_id: string; qty: number; low_threshold: number }[]
  additions: Item[]
  promotions: Item[]
  /**
   * These apply where productPrices has no entry for the product and service. A rule for the
   * category beats one with scope all, and among equals the last in the list wins.
   */
  pricingRules: Item[]
  productPrices: Item[]
  combos: Item[]
  customers: Item[]
  /** Receipts that a till is asked to print. */
  printJobs: Item[]
  /** The tills' printer, where the back office chooses it. */
  printerConfig: object | null
  /** What somebody waits for a till to do. */
  asked: { fiscalTests: Item[]; clocks: Item[]; printerScans: Item[] }
  /** Illustrations for the tills, signed. */
  designs: Item[]
  /** What the tills share, each with the second in which somebody changed it. */
  sharedSettings: Record<string, { v: string; ts: number }>
  /** What each till last said of its own devices, by its token. */
  tillSettings: Record<string, Record<string, string>>
  /** Device settings that every till must have, and the groups that none may change. */
  enforcedSettings: { enforced: Record<string, string>; locked_groups: string[] }
  /**
   * A POST to the floor path replaces this as a whole, rooms and tables together, with a new
   * updated_at.
   */
  floor: { rooms: Item[]; tables: Item[]; updated_at: string }
  deliveryStores: Item[]
  /** Articles that the delivery platforms don't offer today. */
  offMenu: Record<string, string>
  /** Reservations by day. */
  bookings: Record<string, Item[]>
  notices: Item[]
  /**
   * In the order in which they were pushed; pushTicket relies on that when it drops the oldest
   * that are over.
   */
  tickets: Item[]
  /** Orders from outside, by queue: "selforder", "online", "kiosk", "delivery", "phone". */
  orders: Record<string, Item[]>
  peers: PeerBoard
  /**
   * openShopFile notes a receipt for saving when it is assigned to its id, so a change made inside
   * one is written only after assigning it again.
   */
  receipts: Record<string, Item & { token: string; voided?: unknown }>
  /** The receipts as PDF in base64, by their id. */
  papers: Record<string, string>
  /** What else the tills sent, by path and key. */
  received: Record<string, unknown>
  giftCards: GiftCard[]
  /** For bottles that were brought back; each is paid out once. */
  depositVouchers: { code: string; amount: number }[]
  /** Per cent off, by code. */
  coupons: Record<string, number>
  /** Of the tills' databases. */
  keys: Deposited[]
  /** The lowest version of a till that is still accepted; empty for any. */
  criticalVersion: string
}

const MODULES =
  'tables zoltbook self_order kiosk online_pickup delivery_integrations staff_shifts kitchen takeaway pricelists customer_db loyalty variants combos promotions_advanced gift_cards barcode_scanner phone_order suite_service zolttydle'.split(
    ' ',
  )
/**
 * Categories whose articles get 22 instead of null as vat_rate_takeaway, can't be paid with meal
 * vouchers, and carry a barcode, which no other demo article does.
 */
const BAR = new Set(['bibite', 'birre', 'vini', 'aperitivi'])

/**
 * Two calls give shops that differ in peers.key and in the PIN hashes, which are random, so a shop
 * has to be kept, not built again, for these to stay the same.
 */
export function demoShop(): Shop {
  // One flat list, in menu order. index starts again at 0 in each category and gives sort_order,
  // whereas the barcode uses the position in the whole list, so that two categories never share a
  // number. Inserting an article therefore changes the barcodes of the drinks after it.
  const articles = Object.entries(ARTICLES).flatMap(([category, list]) =>
    list.map((article, index) => ({ category, index, ...article })),
  )
  // A product's cost is 30 per cent of its price, rounded to cents: 7 gives 210 / 100 = 2.1.
  // Variant ids count from 1 within their product, in the order of its sizes.
  return {
    company: { id: 'demo-mezzaluna', business_name: 'Pizzeria Bar Mezzaluna', business_type: 'pizzeria' },
    // Whoever signs in may choose how the till looks.
    settings: { 'pos_appearance.unlocked': '1' },
    modules: MODULES.map((name) => `module.${name}`),
    employees: DEMO_STAFF.map(({ code, pin, ...person }) => ({
      id: `staff-${code}`,
      ...person,
      cashier_code: code,
      pin_hash: hashSync(pin, 4),
      is_supervisor: person.role === 'manager' ? 1 : 0,
      active: 1,
    })),
    supervisorActions: ['ticket_cancel', 'close_x', 'close_z', 'refund', 'refund_voucher', 'vidange'],
    categories: CATEGORIES.map(({ names, icon, ...category }, index) => ({
      ...category,
      name: names[0],
      icon: `svg:${icon}`,
      sort_order: index + 1,
      parent_id: null,
      active: 1,
    })),
    products: articles.map(({ id, category, index, price, names, ingredients, allergens, notes }) => ({
      id,
      category_id: category,
      name: names[0],
      name_translations: translations(names),
      price,
      cost: Math.round(price * 30) / 100,
      vat_rate: 10,
      vat_rate_takeaway: BAR.has(category) ? 22 : null,
      ingredients: ingredients ?? null,
      allergens: allergens || null,
      is_food: ingredients ? 1 : 0,
      quick_notes: notes ? JSON.stringify(notes) : null,
      meal_voucher_eligible: BAR.has(category) ? 0 : 1,
      barcode: BAR.has(category)
        ? ean13('800', articles.findIndex((article) => article.id === id) + 1)
        : null,
      sort_order: index + 1,
      active: 1,
    })),
    variants: articles.flatMap(({ id, sizes }) =>
      Object.entries(sizes ?? {}).map(([label, price], index) => ({
        id: `${id}-${index + 1}`,
        product_id: id,
        label,
        price,
        variant_type: 'size',
        sort_order: index + 1,
      })),
    ),
    stock: [
      { product_id: 'tiramisu', qty: 14, low_threshold: 4 },
      { product_id: 'cannolo', qty: 3, low_threshold: 5 },
    ],
    additions: ADDITIONS.map(([id, name, price], index) => ({ id, name, price, sort_order: index + 1 })),
    promotions: [
      {
        id: 'promo-cannoli',
        name: 'Cannoli 3 + 1',
        name_translations: translations(['Cannoli 3 + 1']),
        type: 'x_plus_x_free',
        buy_qty: 3,
        free_qty: 1,
        applies_to: 'product',
        applies_id: 'cannolo',
      },
      {
        id: 'promo-tessera',
        name: 'Soci: dolci -10 %',
        name_translations: translations([
          'Soci: dolci -10 %',
          'Members: desserts -10 %',
          'Membres : desserts -10 %',
          'Leden: desserts -10 %',
        ]),
        type: 'percent',
        value: 10,
        requires_loyalty: 1,
        applies_to: 'category',
        applies_id: 'dolci',
      },
    ],
    pricingRules: [
      {
        id: 'rule-away',
        service_type: 'takeaway',
        scope: 'category',
        category_id: 'pizze',
        mode: 'fixed',
        value: 0.5,
      },
      { id: 'rule-home', service_type: 'delivery', scope: 'all', mode: 'percent', value: -10 },
    ],
    productPrices: [
      { id: 'away-spritz', product_id: 'spritz', service_type: 'takeaway', mode: 'absolute', value: 5 },
    ],
    combos: [
      {
        id: 'combo-pranzo',
        name: 'Menu pranzo',
        price: 11,
        vat_rate: 10,
        description: 'Pizza, bibita e caffè',
        name_translations: { it: 'Menu pranzo', en: 'Lunch menu', fr: 'Menu midi', nl: 'Lunchmenu' },
        category_id: 'pizze',
        items: [
          {
            product_id: 'pizza-margherita',
            product_name: 'Margherita',
            qty: 1,
            section: 'Pizza',
            menu_price: 7,
          },
          { product_id: 'cola', product_name: 'Cola', qty: 1, section: 'Bibita', menu_price: 2.8 },
          { product_id: 'espresso', product_name: 'Espresso', qty: 1, section: 'Caffè', menu_price: 1.2 },
        ],
      },
    ],
    customers: [
      customer(1, 'Anna Moretti', 'it', { phone: '+39 333 0100 101', loyalty_points: 120 }),
      customer(2, 'James Whitfield', 'en', { email: 'james@example.org', loyalty_points: 35 }),
      customer(3, 'Claire Dumont', 'fr', { phone: '+32 470 01 01 03', city: 'Bruxelles', country: 'BE' }),
      customer(4, 'Studio Legale Bianchi', 'it', {
        vat_number: 'IT01234567897',
        sdi_code: 'ABC1234',
        address: 'Via Roma',
        street_number: '12',
        cap: '40121',
        city: 'Bologna',
        province: 'BO',
      }),
    ],
    floor: { ...floorPlan(), updated_at: '2024-01-01 00:00:00' },
    notices: [],
    printJobs: [],
    printerConfig: null,
    asked: { fiscalTests: [], clocks: [], printerScans: [] },
    designs: [],
    sharedSettings: {},
    tillSettings: {},
    enforcedSettings: { enforced: {}, locked_groups: [] },
    tickets: [],
    orders: { selforder: [], online: [], kiosk: [], delivery: [], phone: [] },
    peers: { key: randomBytes(32).toString('hex'), events: [], states: {} },
    receipts: {},
    deliveryStores: [
      { id: 'store-1', platform: 'deliveroo', name: 'Mezzaluna', state: 'online', prep_minutes: 20 },
      { id: 'store-2', platform: 'ubereats', name: 'Mezzaluna', state: 'online', prep_minutes: null },
    ],
    offMenu: {},
    papers: {},
    bookings: {},
    received: {},
    giftCards: [{ code: 'REGALO50', kind: 'gift', balance: 50, held: {}, debits: {} }],
    depositVouchers: [{ code: 'VD100001', amount: 1.5 }],
    coupons: { '2810001': 10 },
    keys: [],
    criticalVersion: '',
  }
}

/** Twelve digits and the one that checks them. */
function ean13(prefix: string, number: number): string {
  // Padding fills up to twelve digits: prefix 800 and number 1 give 800000000001. A number of more
  // than nine digits after such a prefix would make the code too long.
  const digits = `${prefix}${String(number).padStart(12 - prefix.length, '0')}`
  const sum = [...digits].reduce((total, digit, index) => total + Number(digit) * (index % 2 ? 3 : 1), 0)
  // Weights alternate 1 and 3 from the left, so 800000000001 sums to 8 + 3 = 11 and needs 9 to
  // reach the next ten: 8000000000019. The outer remainder turns 10 into 0 when the sum is already
  // a multiple of ten.
  return `${digits}${(10 - (sum % 10)) % 10}`
}

/**
 * The fields in more come last, so they can replace a default: loyalty_points 120 wins over 0.
 * Customer 1 gets the card 2900001.
 */
function customer(number: number, full_name: string, language: string, more: object): Item {
  return {
    id: `customer-${number}`,
    full_name,
    language,
    // Longer ones that begin with 29 are gift cards.
    loyalty_card: `29${String(number).padStart(5, '0')}`,
    loyalty_points: 0,
    active: 1,
    ...more,
  }
}

function floorPlan() {
  const rooms = [
    { id: 'sala', name: 'Sala', ordinal: 0, width_cm: 1000, height_cm: 700 },
    { id: 'terrazza', name: 'Terrazza', ordinal: 1, width_cm: 800, height_cm: 500 },
  ]
  // One row of tables from left to right, with a seat count for each. In the row that starts at 6
  // the third has id table-8 and x 60 + 2 × 180 = 420. The step of 180 leaves 30 beside a table
  // 150 wide, as those for more than four are.
  const row = (room_id: string, first: number, y: number, seats: number[], shape: string) =>
    seats.map((count, index) => ({
      id: `table-${first + index}`,
      room_id,
      name: String(first + index),
      seats: count,
      shape,
      x: 60 + index * 180,
      y,
      width: count > 4 ? 150 : 90,
      height: 90,
      rotation: 0,
    }))
  // Table ids are made from the numbers, so rows must not overlap: the sala runs from 1 to 13, the
  // terrazza from 21 to 27. Five tables end at 60 + 4 × 180 + 90 = 870, under the sala's width of
  // 1000.
  return {
    rooms,
    tables: [
      ...row('sala', 1, 60, [2, 2, 4, 4, 2], 'round'),
      ...row('sala', 6, 260, [4, 4, 6, 4, 4], 'rect'),
      ...row('sala', 11, 480, [6, 8, 6], 'rect'),
      ...row('terrazza', 21, 80, [2, 2, 4, 4], 'round'),
      ...row('terrazza', 25, 300, [4, 6, 4], 'rect'),
    ],
  }
}

/**
 * Negative points take some off: 120 and -100 leave 20. An id that matches no customer changes
 * nothing, and the caller isn't told.
 */
export function movePoints({ customers }: Shop, customerId: unknown, points: number) {
  const customer = customers.find(({ id }) => id === customerId)
  // A customer without a count starts from 0.
  if (customer) customer.loyalty_points = Number(customer.loyalty_points ?? 0) + points
}
