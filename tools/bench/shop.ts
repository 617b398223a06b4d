/*
 * Fills a new encrypted database with a shop that has years of trade behind it. SQL generates the
 * rows from a running number instead of sending them one by one from here, all in a single write.
 * The catalogue goes in first, then the sales, which refer to articles and customers by ids built
 * from the same numbers. openShop opens the same folder again later, with the same settings.
 */
import { initDatabase } from '@zoltpos/local-db/database'
import type { Store, Tx } from '@zoltpos/local-db/store'
import { memoryLog } from '@zoltpos/runtime/log'
import { newDataDir, tillStorage } from '../../tests/till'

export const PRODUCTS = 20_000
export const CUSTOMERS = 20_000
const RECEIPTS = 300_000
const YEARS = 5

export const openShop = (dir: string): Store =>
  initDatabase({
    dir,
    backupsDir: `${dir}/backups`,
    storage: tillStorage,
    platform: process.platform,
    log: memoryLog(),
    locale: 'fr',
    encrypt: true,
  })

/** A shop with 20,000 articles, 20,000 customers and 300,000 receipts behind it. */
export function makeShop(): string {
  const dir = newDataDir()
  const db = openShop(dir)
  // Foreign keys are off for this write; the rows fit together because their ids are derived by
  // the same rules.
  db.write(
    (tx) => {
      // The till's own small cache would encrypt each page many times.
      tx.prepare('PRAGMA cache_size = -1000000').run()
      fillCatalogue(tx)
      fillYears(tx)
    },
    { foreignKeys: false },
  )
  db.close()
  return dir
}

/** Numbers from 0; scattered, as the keys of a real till are. */
const counted = (last: number) =>
  `WITH RECURSIVE counted(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM counted WHERE n < ${last - 1}),
     keys AS (SELECT n, printf('%08x-%d', (n * 2654435761) & 4294967295, n) AS key FROM counted)`

/**
 * Articles and customers have plain ids such as "p1" and "k1", which the bench's calls and its
 * back office use, too. A price follows from the number: article 950 gives 1 + 50 / 100.0, so
 * 1.50. The .0 matters, as SQLite would divide whole numbers to a whole number and drop the cents.
 */
function fillCatalogue(tx: Tx) {
  for (const sql of [
    `INSERT INTO categories (id, name, sort_order) ${counted(40)} SELECT 'c' || n, 'Rayon ' || n, n FROM keys`,
    `INSERT INTO products (id, category_id, name, price, vat_rate, barcode)
     ${counted(PRODUCTS)}
     SELECT 'p' || n, 'c' || (n % 40), 'Article ' || n, 1 + (n % 900) / 100.0, 10, 5400000000000 + n FROM keys`,
    `INSERT INTO inventory (id, product_id, qty) SELECT 'i' || id, id, 50 FROM products`,
    `INSERT INTO customers (id, name, phone, email, loyalty_card, loyalty_points)
     ${counted(CUSTOMERS)}
     SELECT 'k' || n, 'Customer ' || key, '+3247' || n, n || '@example.org', 2900000000000 + n, n % 500 FROM keys`,
  ])
    tx.prepare(sql).run()
}

function fillYears(tx: Tx) {
  // Five years are 157,680,000 seconds; over 300,000 receipts that is 525.6, rounded down to 525.
  // Receipt 0 is the oldest and the last one lies 525 seconds back.
  const secondsApart = Math.floor((YEARS * 365 * 86_400) / RECEIPTS)
  // Kept as a table, so that the statements below share one key and one time per sale. Number 1
  // gets the key "9e3779b1-1": the first half scatters the keys over the index, the number at the
  // end keeps them unique.
  tx.prepare(
    `CREATE TEMP TABLE sold AS ${counted(RECEIPTS)}
     SELECT n, key, datetime('now', '-' || ((${RECEIPTS} - n) * ${secondsApart}) || ' seconds') AS at FROM keys`,
  ).run()
  // The amounts agree with each other: two lines of 6 make 12, which at 10% is 10.91 and 1.09 VAT.
  // Every fifth sale has a customer, and receipts from before today count as closed. The counters
  // are read from the receipts, so they come after them, and `sold` goes last because the others
  // select from it.
  for (const sql of [
    `INSERT INTO orders (id, type, status, total, paid_amount, customer_id, created_at, updated_at, closed_at)
     SELECT 'o' || key, 'counter', 'closed', 12, 12, CASE WHEN n % 5 = 0 THEN 'k' || (n % ${CUSTOMERS}) END, at, at, at
     FROM sold`,
    `INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate, status, created_at)
     SELECT 'l' || key || line, 'o' || key, 'p' || ((n * 7 + line) % ${PRODUCTS}), 'Article', 1, 6, 10, 'served', at
     FROM sold, (SELECT 1 AS line UNION ALL SELECT 2)`,
    `INSERT INTO receipts (id, order_id, receipt_number, receipt_year, total, amount_cash, payment_method, vat_breakdown,
       cloud_status, cloud_url, closed_z_at, created_at)
     SELECT 'r' || key, 'o' || key, n + 1, strftime('%Y', at), 12, 12, 'cash', '{"10":{"base":10.91,"vat":1.09}}',
       'uploaded', 'https://r/' || key, CASE WHEN at < date('now') THEN at END, at
     FROM sold`,
    `INSERT INTO receipt_payments (id, receipt_id, media, amount, created_at)
     SELECT 'm' || key, 'r' || key, 'cash', 12, at FROM sold`,
    `INSERT INTO activity_log (id, action, entity, entity_id, details, created_at, cloud_pushed_at)
     SELECT 'a' || key, 'receipt.create', 'receipt', 'r' || key, '{"total":12}', at, at FROM sold`,
    `INSERT INTO fiscal_documents (id, receipt_id, country, doc_type, status, created_at)
     SELECT 'd' || key, 'r' || key, 'IT', 'commercial_doc', 'skipped', at FROM sold`,
    `INSERT INTO fdm_events (id, operation, event_label, pos_ticket_no, pos_id, terminal_id, pos_date_time, booking_date,
       booking_period_id, employee_id, fdm_id, fdm_date_time, event_counter, total_counter, input, result, created_at)
     SELECT 'e' || key, 'ORDER', 'N', n, 'P', 'T', at, date(at), date(at), '', 'F', at, n, n, '{}', '{}', at FROM sold`,
    `INSERT INTO fdm_events_cloud (event_id) SELECT 'e' || key FROM sold`,
    `INSERT INTO receipt_counters (year, counter)
     SELECT receipt_year, MAX(receipt_number) FROM receipts GROUP BY receipt_year`,
    'DROP TABLE sold',
  ]) {
    tx.prepare(sql).run()
  }
}
