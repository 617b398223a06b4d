/*
 * Lists, creates, changes and removes the categories of the till's catalogue and passes each
 * change on to the cloud. A change is first written locally together with a note of the edit or
 * the outgoing deletion; creating and updating then read the stored row back and push it. Removal
 * only marks the row inactive, which is why the list filters on `active`.
 */
import { randomUUID } from 'node:crypto'
import { pushCategoryDelete, pushCategoryUpsert } from '@zoltpos/cloud-sync/catalogue/catalog-outbox'
import { noteEdit } from '@zoltpos/cloud-sync/line/own-edits'
import { catalogueAtHand } from '@zoltpos/cloud-sync/pull/master'
import { buildUpdate } from '@zoltpos/local-db/update'
import type { Till } from '@zoltpos/till/till'

export interface Category {
  id: string
  name: string
  color: string
  icon: string | null
  sort_order: number
  printer_target: 'kitchen' | 'bar' | 'receipt' | 'none' | null
  active: number
  parent_id: string | null
}

export type NewCategory = Pick<Category, 'name'> &
  Partial<Pick<Category, 'color' | 'icon' | 'printer_target'>>
export type CategoryPatch = Partial<Omit<Category, 'id' | 'parent_id'>>

/**
 * The columns handed to buildUpdate; `id` and `parent_id` are absent here as they are in
 * CategoryPatch.
 */
const WRITABLE = ['name', 'color', 'icon', 'sort_order', 'printer_target', 'active']

export async function listCategories(till: Till): Promise<Category[]> {
  // Awaited first, so that the query runs only once the catalogue is there.
  await catalogueAtHand(till)
  return till.db.prepare<Category>('SELECT * FROM categories WHERE active = 1 ORDER BY sort_order').all()
}

export function createCategory(till: Till, category: NewCategory): { id: string } {
  const id = randomUUID()
  till.db.write((tx) => {
    noteEdit(tx, 'categories', id)
    // A missing colour or printer target gets its default here. The new place is one past the
    // highest of all categories, inactive ones included: after 7 comes 8, and an empty table
    // starts at 1.
    tx.prepare(
      `INSERT INTO categories (id, name, color, icon, printer_target, sort_order)
       VALUES (?, ?, COALESCE(?, '#F97316'), ?, COALESCE(?, 'kitchen'),
         (SELECT COALESCE(MAX(sort_order), 0) + 1 FROM categories))`,
    ).run(id, category.name, category.color, category.icon, category.printer_target)
  })
  pushCatFresh(till, id)
  return { id }
}

export function updateCategory(till: Till, id: string, patch: CategoryPatch): { ok: true } {
  const update = buildUpdate('categories', patch, WRITABLE, id)
  // Without an update nothing is written, yet the row is still pushed below.
  if (update)
    till.db.write((tx) => {
      noteEdit(tx, 'categories', id, patch)
      tx.prepare(update.sql).run(...update.params)
    })
  pushCatFresh(till, id)
  return { ok: true }
}

/** Its articles stay for sale, without a category. */
export function deleteCategory(till: Till, id: string): { ok: true } {
  till.db.write((tx) => {
    // RETURNING gives the products as they are after the update, already without category.
    // Inactive ones are detached too, but only the active ones go along with the deletion.
    const left = tx
      .prepare('UPDATE products SET category_id = NULL WHERE category_id = ? RETURNING *')
      .all(id)
    tx.prepare('UPDATE categories SET active = 0 WHERE id = ?').run(id)
    pushCategoryDelete(
      till,
      tx,
      id,
      left.filter(({ active }) => active === 1),
    )
  })
  // Comes after the write, once the deletion has been handed over.
  till.cloud.flush('catalog')
  return { ok: true }
}

function pushCatFresh(till: Till, id: string) {
  // Read back from the table, so the push carries the defaults and the place that SQL filled in.
  // The push isn't awaited: callers return before it ends.
  const category = till.db.prepare('SELECT * FROM categories WHERE id = ?').get(id)
  if (category) void pushCategoryUpsert(till, category)
}
