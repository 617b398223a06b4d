import { done, once, type Paths, remove, upsert } from '../answers'
import type { Item } from '../shop'

export const peoplePaths: Paths = {
  'GET /api/pos/employees': ({ shop }) => ({
    json: { ok: true, employees: shop.employees, supervisor_actions: shop.supervisorActions },
  }),
  'GET /api/pos/customers': ({ shop, query }) => {
    const wanted = (query.search ?? '').toLowerCase()
    const customers = shop.customers.filter((each) => JSON.stringify(each).toLowerCase().includes(wanted))
    return { json: { ok: true, customers } }
  },
  'POST /api/pos/customers': ({ shop, body }) => {
    upsert(shop.customers, body)
    return { json: done }
  },
  'POST /api/customers/:id/erase': ({ shop, params: [id] }) => {
    remove(shop.customers, id)
    return { json: done }
  },
  // A till sends the customer's new balance first: counted here again, the points would move twice.
  'POST /api/pos/loyalty/adjust': ({ shop, body }) => once(shop, `loyalty:${body.op_id}`, () => done),
  'POST /api/pos/notifications/read': ({ shop, body }) => {
    const now = new Date().toISOString()
    for (const notice of shop.notices) {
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
    for (const entry of (body.entries as Item[]) ?? []) shop.received[`timeclock:${entry.id}`] = entry
    return { json: done }
  },
  'GET /api/zoltbook/timeclock/pull': () => ({ json: done }),
  'GET /api/zoltbook/shifts/pull': () => ({ json: done }),
}
