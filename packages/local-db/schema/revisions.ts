import { LINE_FIELDS } from '@zoltpos/pos-core/line-fields'
import type { Tx } from '../store'
import { addMissingColumns } from './version'

/** What tills that share an order tell each other of it beside its lines. Older tills compare the same, in this order. */
export const ORDER_TERMS = [
  'prepaid_total',
  'loyalty_redeemed',
  'discount_type',
  'discount_value',
  'table_id',
  'guests',
  'customer_id',
  'suite_mode',
  'notes',
] as const
const SHARED_OF_ORDER = ORDER_TERMS.join(', ')
/** The same of a line. */
const SHARED_OF_LINE = ['order_id', 'status', ...LINE_FIELDS].join(', ')

/**
 * Two tills serve one table, and no two clocks agree: a counter tells which of two copies of a line is the newer one. It
 * goes up by itself, whoever writes. An order's own counter is ahead of all of its lines; what a till takes over from
 * another one keeps the number that it has there.
 */
export function ensureRevisions(tx: Tx) {
  addMissingColumns(tx, 'orders', [
    'revision INTEGER NOT NULL DEFAULT 0',
    'terms_revision INTEGER NOT NULL DEFAULT 0',
  ])
  addMissingColumns(tx, 'order_items', ['revision INTEGER NOT NULL DEFAULT 0'])
  const of = (row: string, columns: string) => `(${columns.replace(/\w+/g, `${row}.$&`)})`
  const changed = (columns: string) => `${of('NEW', columns)} IS NOT ${of('OLD', columns)}`
  const raise = (past: string) => `
    UPDATE orders SET revision = MAX(revision, ${past}) + 1 WHERE id = NEW.order_id;
    UPDATE order_items SET revision = (SELECT revision FROM orders WHERE id = NEW.order_id) WHERE id = NEW.id;`
  const triggers = {
    order_line_added: `AFTER INSERT ON order_items WHEN NEW.revision = 0 BEGIN ${raise('0')} END`,
    order_line_changed: `AFTER UPDATE OF ${SHARED_OF_LINE} ON order_items
     WHEN NEW.revision = OLD.revision AND ${changed(SHARED_OF_LINE)} BEGIN ${raise('OLD.revision')} END`,
    order_line_removed: `AFTER DELETE ON order_items BEGIN
       UPDATE orders SET revision = revision + 1 WHERE id = OLD.order_id;
     END`,
    order_terms_changed: `AFTER UPDATE OF ${SHARED_OF_ORDER} ON orders
     WHEN NEW.terms_revision = OLD.terms_revision AND ${changed(SHARED_OF_ORDER)} BEGIN
       UPDATE orders SET revision = revision + 1, terms_revision = revision + 1 WHERE id = NEW.id;
     END`,
  }
  for (const [name, rule] of Object.entries(triggers)) ensureTrigger(tx, name, rule)
}

/** Another release may have made it otherwise; one that is as it should be costs a start nothing. */
export function ensureTrigger(tx: Tx, name: string, rule: string) {
  const sql = `CREATE TRIGGER ${name} ${rule}`
  const known = tx.prepare("SELECT sql FROM sqlite_master WHERE type = 'trigger' AND name = ?").get(name)
  if (known?.sql === sql) return
  tx.prepare(`DROP TRIGGER IF EXISTS ${name}`).run()
  tx.prepare(sql).run()
}
