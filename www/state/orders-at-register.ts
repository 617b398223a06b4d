import type { OrderAtRegister } from '@zoltpos/pos-services/orders/at-register'
import { create } from 'zustand'
import { api } from '../shell/api'

interface AtRegister {
  /** Open orders that no other page lists. */
  orders: OrderAtRegister[]
  /** How many of them the register doesn't open by itself. */
  count: number
}

export const useOrdersAtRegister = create<AtRegister>(() => ({ orders: [], count: 0 }))

/** A failure keeps what is shown. */
export async function loadOrdersAtRegister() {
  const answer = await api.invoke('db:orders:at-register').catch(() => null)
  if (answer) useOrdersAtRegister.setState({ orders: answer.orders, count: answer.count })
}
