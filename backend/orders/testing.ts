/*
 * Gives the order tests a stocked shop on a test database, printers that keep what they print, and
 * a check for orders that are on the wrong side of the screens. `openShop` fills the store, builds
 * a till around it and puts the order channels on top, so tests act through the channels and look
 * at the result with plain SQL. Callers can replace parts of the till through `doors`.
 * `outOfSight` works on any till, also one that was built elsewhere.
 */
import { isModuleOn } from '@zoltpos/local-db/modules'
import { openTestStore } from '@zoltpos/local-db/testing'
import type { PeerEvent, PeerState } from '@zoltpos/pos-core/events'
import { hasEnded } from '@zoltpos/pos-core/order-status'
import { ordersAtRegister } from '@zoltpos/pos-services/orders/at-register'
import type { NewLine } from '@zoltpos/pos-services/orders/bill/answers'
import type { Order } from '@zoltpos/pos-services/orders/bill/order'
import { listTables } from '@zoltpos/pos-services/tables/tables'
import { noPeers } from '@zoltpos/till/peers'
import { closedPrinter } from '@zoltpos/till/printer'
import { testTill } from '@zoltpos/till/testing'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'
import { orderChannels } from './channels'

/**
 * The text is cut at its semicolons, so no value in it may contain one. Tests rely on the figures
 * here, such as 50 pizzas in stock, 12 against 6 percent VAT when taken away, and Cem's 20 points.
 */
const SHOP = `
  INSERT INTO staff (id, name, pin_hash, role, cashier_code) VALUES ('ada', 'Ada', 'x', 'waiter', '012');
  INSERT INTO rooms (id, name) VALUES ('room', 'Room');
  INSERT INTO tables (id, room_id, name) VALUES ('t4', 'room', '4'), ('t5', 'room', '5');
  INSERT INTO categories (id, name, printer_target) VALUES ('food', 'Food', 'kitchen'), ('drinks', 'Drinks', 'bar');
  INSERT INTO products (id, category_id, name, price, vat_rate, vat_rate_takeaway, print_target) VALUES
    ('pizza', 'food', 'Pizza', 10, 12, 6, 'inherit'),
    ('beer', 'drinks', 'Beer', 4, 21, NULL, 'inherit'),
    ('bag', 'food', 'Bag', 1, 21, NULL, 'receipt'),
    ('shirt', 'food', 'Shirt', 20, 21, NULL, 'none');
  INSERT INTO inventory (id, product_id, qty) VALUES ('stk_pizza', 'pizza', 50);
  INSERT INTO product_variants (id, product_id, name, stock_qty) VALUES ('shirt-l', 'shirt', 'L', 10);
  INSERT INTO combos (id, name, price) VALUES ('lunch', 'Lunch', 12);
  INSERT INTO combo_items (id, combo_id, product_id, product_name, qty) VALUES
    ('lunch-1', 'lunch', 'pizza', 'Pizza', 1), ('lunch-2', 'lunch', 'beer', 'Beer', 1);
  INSERT INTO customers (id, name, loyalty_points) VALUES ('cem', 'Cem', 20);`

/** A small shop behind its order channels, with doors that remember what passed them. */
export function openShop(doors: Partial<Till> = {}) {
  const db = openTestStore()
  db.write((tx) => {
    // The text ends with a semicolon, which leaves an empty last piece that must not be prepared
    // as a statement.
    for (const statement of SHOP.split(';')) if (statement.trim()) tx.prepare(statement).run()
  })
  const told: { event?: PeerEvent; state?: PeerState }[] = []
  const peers = {
    ...noPeers,
    // Only the first event and the first state of a broadcast are kept; further ones in the same
    // call leave no trace in `told`.
    broadcast: async ([event]: PeerEvent[], [state]: PeerState[]) => {
      told.push({ event, state })
      return { ok: true }
    },
  }
  // `doors` comes last and so wins. A caller who passes his own `peers` replaces the recorder, and
  // `told` stays empty.
  const till = testTill(db, { peers, ...doors })
  const row = <R = Record<string, unknown>>(sql: string, ...values: string[]) =>
    db.prepare<R>(sql).get(...values)
  const orders = orderChannels(till)
  return {
    till,
    orders,
    /** Adds a line that nobody refuses. */
    async add(line: NewLine) {
      const added = await orders['db:order-items:add'](line)
      if (added.ok === false) throw new Error(`line refused: ${added.reason}`)
      return added
    },
    /** What the other tills heard. */
    told,
    row,
    run: (sql: string, ...values: (string | number | null)[]) =>
      db.write((tx) => void tx.prepare(sql).run(...values)),
    version: (orderId: string) =>
      row<{ version: number }>('SELECT version FROM orders WHERE id = ?', orderId)?.version,
  }
}

/** Goods that a cashier finds on no screen, and bills that a screen still shows although they have ended. */
export function outOfSight(till: Till): string[] {
  // Without the tables module there is no floor plan to look at, so an order has to be at the
  // register to count as shown.
  const floor = isModuleOn(till.db, 'tables') ? listTables(till).map(({ order }) => order?.id) : []
  const shown = new Set([...floor, ...ordersAtRegister(till).orders.map(({ id }) => id)])
  // An order is at fault when shown and ended agree: open but not shown, or ended but still shown.
  // Orders without lines are left out, as there are no goods to lose.
  return till.db
    .prepare<Pick<Order, 'id' | 'status'>>(
      'SELECT id, status FROM orders o WHERE EXISTS (SELECT 1 FROM order_items WHERE order_id = o.id)',
    )
    .all()
    .filter(({ id, status }) => shown.has(id) === hasEnded(status))
    .map(({ id, status }) => `${status}, and ${shown.has(id) ? 'still' : 'not'} on a screen: ${id}`)
}

/** Printers at the given stations; `papers` holds what came out. */
export function openPrinters(...stations: string[]) {
  const papers: { target: string; text: string[] }[] = []
  const printer = {
    ...closedPrinter,
    serves: (target: string) => stations.includes(target),
    printAt: async (target: string, lines: TicketLine[]) => {
      // Only lines of the kind `text` are kept, so a test that reads `papers` sees nothing of the
      // others.
      papers.push({ target, text: lines.flatMap((line) => (line.kind === 'text' ? [line.text] : [])) })
      return { ok: true } as const
    },
  }
  return { printer, papers }
}
