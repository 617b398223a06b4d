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
  const open = await api.invoke('db:orders:at-register').catch(() => null)
  return open?.counter ?? createCounterOrder()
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
