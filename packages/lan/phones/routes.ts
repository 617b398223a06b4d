/*
 * Maps each request of a waiter's phone, by method and path, to the code that answers it. Every
 * entry goes through `known`, so the phone is looked up before its handler runs and an unknown one
 * gets 401. Menu, tables and orders are handed on to the neighbouring modules, while customers and
 * cart drafts are dealt with here. A draft or a new customer is also announced as a `phone:event`
 * on the till's events.
 */
import type { Store } from '@zoltpos/local-db/store'
import { numberOr, recordsOf, textOf, trimmedOrNull } from '@zoltpos/pos-core/fields'
import { createCustomer } from '@zoltpos/pos-services/customers/customers'
import type { Till } from '@zoltpos/till/till'
import {
  JSON_TEXT,
  ORDER_BODY_LIMIT,
  type Route,
  type Routes,
  refuse,
  type WebAnswer,
  type WebAsk,
} from '../web/routes'
import { isPhone, type KnownPhone, phoneAuth } from './devices'
import { phoneMenu, productImage } from './menu'
import { takePhoneOrder } from './order'
import { phoneTables, toggleTable } from './tables'

/** Everything that a paired waiter's phone may do; each request carries its token. */
export function phoneRoutes(till: Till): Routes {
  const { db } = till
  const known = (
    answer: (ask: WebAsk, phone: KnownPhone) => WebAnswer | Promise<WebAnswer>,
    limit?: number,
  ): Route => ({
    limit,
    // `admits` answers just yes or no. `answer` looks the phone up again, because a handler may
    // need the phone itself, such as its `deviceId`.
    admits: (ask) => isPhone(db, ask),
    answer: (ask) => withPhone(db, ask, answer),
  })
  return {
    'GET /phone/menu': known(async () => ({ type: JSON_TEXT, body: await phoneMenu(till) })),
    'GET /phone/products/:id/image': known(({ params: [id = ''] }) => productImage(db, id)),
    'GET /phone/tables': known(() => ({ json: { ok: true, tables: phoneTables(till) } })),
    'POST /phone/tables/:id/toggle': known(({ params: [id = ''], body }) =>
      toggleTable(till, id, body.guests),
    ),
    'GET /phone/customers': known(() => ({ json: { ok: true, customers: customersOf(till) } })),
    'POST /phone/customers': known(({ body }) => newCustomer(till, body)),
    'POST /phone/cart/draft': known(({ body }, { deviceId }) => {
      const items = recordsOf(body.items) ?? []
      // A draft is announced but not stored. A quantity or price that isn't a number counts as 0:
      // two at 3.50 and a line without a price give 7.
      const total = items.reduce((sum, item) => sum + numberOr(item.qty, 0) * numberOr(item.unit_price, 0), 0)
      const table_id = body.table_id ?? null
      till.events.emit('phone:event', {
        type: 'cart.draft',
        device_id: deviceId,
        table_id,
        items: items.length,
        total,
      })
      return { json: { ok: true } }
    }),
    'POST /phone/orders': known(({ body }, phone) => takePhoneOrder(till, body, phone), ORDER_BODY_LIMIT),
  }
}

function withPhone(
  db: Store,
  ask: WebAsk,
  answer: (ask: WebAsk, phone: KnownPhone) => WebAnswer | Promise<WebAnswer>,
) {
  const phone = phoneAuth(db, ask)
  return phone ? answer(ask, phone) : refuse(401)
}

const customersOf = ({ db }: Till) =>
  db.prepare('SELECT id, name, phone, email FROM customers WHERE active = 1 ORDER BY name LIMIT 500').all()

function newCustomer(till: Till, body: WebAsk['body']): WebAnswer {
  const name = textOf(body.name).trim()
  // Trimmed first, so a name of blanks is refused like a missing one.
  if (!name) return refuse(400, 'name_required')
  const contact = { phone: trimmedOrNull(body.phone), email: trimmedOrNull(body.email) }
  try {
    const { id } = createCustomer(till, { name: name.slice(0, 120), ...contact })
    till.events.emit('phone:event', { type: 'customer.created', id, name })
    return { json: { ok: true, customer: { id, name, ...contact } } }
  } catch (error) {
    // The details stay in the till's log; the phone learns no more than `db_error`.
    till.log.error('[phone] customer:', error)
    return refuse(500, 'db_error')
  }
}
