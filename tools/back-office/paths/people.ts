/*
 * Keeps staff, customers and working times as the tills report them. Customer records and their
 * points are changed apart from each other: an upload can't set a balance, while an adjustment
 * goes through `movePoints`. Preferences and clock entries are simply filed in `shop.received` by
 * id.
 */
import { numberOf } from '@zoltpos/pos-core/money'
import { done, once, type Paths, upsert } from '../answers'
import { type Item, movePoints } from '../shop'

export const peoplePaths: Paths = {
  'GET /api/pos/employees': ({ shop }) => ({
    json: { ok: true, employees: shop.employees, supervisor_actions: shop.supervisorActions },
  }),
  'GET /api/pos/customers': ({ shop, query }) => {
    const wanted = (query.search ?? '').toLowerCase()
    // Searches the record as one text, so a name, a phone number or an id will do.
    const customers = shop.customers.filter((each) => JSON.stringify(each).toLowerCase().includes(wanted))
    return { json: { ok: true, customers } }
  },
  /** Who is erased stays so, whatever a till still sends; and points are counted here, from receipts and adjustments. */
  'POST /api/pos/customers': ({ shop, body }) => {
    const known = shop.customers.find(({ id }) => id === body.id)
    // Spread order matters: the stored balance replaces the one sent, so a till with an old copy
    // can't reset it. A new customer starts at 0.
    if (!known?.erased) upsert(shop.customers, { ...body, loyalty_points: known?.loyalty_points ?? 0 })
    return { json: done }
  },
  /** The tills that have a copy hear of it with their next pull. */
  'POST /api/customers/:id/erase': ({ shop, params: [id] }) => {
    const known = shop.customers.find((each) => each.id === id)
    if (known) {
      // Read before the loop below deletes them. The record is emptied in place, not removed,
      // because its id and `erased` are what stops a later upload.
      const { loyalty_points, language, country } = known
      for (const field of Object.keys(known)) if (field !== 'id') delete known[field]
      Object.assign(known, { full_name: '-', loyalty_points, language, country, active: 0, erased: true })
    }
    return { json: done }
  },
  'POST /api/pos/loyalty/adjust': ({ shop, body }) =>
    once(shop, `loyalty:${body.op_id}`, () => {
      // Runs under the operation's id, so an adjustment sent again doesn't move the points twice.
      movePoints(shop, body.customer_id, numberOf(body.delta))
      return done
    }),
  'POST /api/pos/notifications/read': ({ shop, body }) => {
    const now = new Date().toISOString()
    for (const notice of shop.notices) {
      // Keeps the time of the first reading.
      if ((body.ids as string[]).includes(notice.id)) notice.read_at ??= now
    }
    return { json: done }
  },
  'GET /api/pos/employee-prefs': ({ shop, query }) => ({
    json: { ok: true, prefs: shop.received[`prefs:${query.employee_id}`] ?? null },
  }),
  'POST /api/pos/employee-prefs': ({ shop, body }) => {
    shop.received[`prefs:${body.employee_id}`] = body.prefs
    return { json: done }
  },
  'POST /api/pos/timeclock': ({ shop, body }) => {
    // Overwrites on purpose of the id: an entry sent again in a fuller form replaces the earlier
    // one.
    for (const entry of (body.entries as Item[]) ?? []) shop.received[`timeclock:${entry.id}`] = entry
    return { json: done }
  },
  'GET /api/zoltbook/timeclock/pull': () => ({ json: done }),
  'GET /api/zoltbook/shifts/pull': () => ({ json: done }),
}
