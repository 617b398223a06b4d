import { api } from '../shell/api'
import { staff } from './sale'

let opening: Promise<string> | null = null

/** The open order that the counter began, or a new one. Asked twice at once, it is still one order. */
export function openCounterOrder(): Promise<string> {
  opening ??= findOrCreate().finally(() => {
    opening = null
  })
  return opening
}

async function findOrCreate() {
  const active = await api.getOrders({ active: true }).catch(() => [])
  // A kiosk's guest waits at the counter too, and another one's pizza must not land on his bill.
  const order = active.find(
    ({ type, table_id, origin_device, customer_name }) =>
      type === 'counter' && !table_id && !origin_device && !customer_name,
  )
  return order ? order.id : createCounterOrder()
}

export async function createCounterOrder(): Promise<string> {
  const order = await api.createOrder({
    type: 'counter',
    staff_id: staff()?.id ?? null,
    price_list: 1,
    guests: 1,
  })
  return order.id
}
