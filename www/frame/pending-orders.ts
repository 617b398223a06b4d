import type { DeliveryOrder, OnlineOrder } from '@zoltpos/cloud-sync/orders/incoming'
import { create } from 'zustand'
import { settleDeliveries } from '../intake/delivery-intake'
import { settleOnlineOrders } from '../intake/online-intake'
import { playAlertBeep } from '../shell/alert-beep'
import { api } from '../shell/api'
import { oneAtATime } from '../shell/turns'
import { useConfigStore } from '../state/config'
import { loadOrdersAtRegister, useOrdersAtRegister } from '../state/orders-at-register'
import { usePhoneEventsStore } from '../state/phone-events'

const POLL_MS = 12_000

interface Source {
  path: string
  flag: string
  channel: 'selforder:pending' | 'online:pending' | 'kiosk:pending' | 'delivery:orders'
  /** New orders are announced with a beep. */
  beeps?: boolean
  /** Work on a fresh list that goes on while its page is closed; the count comes after it. */
  settle?: (orders: unknown[]) => Promise<unknown>
}

const SOURCES: Source[] = [
  { path: '/self-orders', flag: 'module.self_order', channel: 'selforder:pending' },
  {
    path: '/online-pickup',
    flag: 'module.online_pickup',
    channel: 'online:pending',
    settle: (orders) => settleOnlineOrders(orders as OnlineOrder[]),
  },
  { path: '/kiosk-orders', flag: 'module.kiosk', channel: 'kiosk:pending', beeps: true },
  {
    path: '/delivery',
    flag: 'module.delivery_integrations',
    channel: 'delivery:orders',
    beeps: true,
    settle: (orders) => settleDeliveries(orders as DeliveryOrder[]),
  },
]

/** How many remote orders wait on each page. */
export const usePendingOrders = create<Record<string, number>>(() => ({}))

/**
 * Counts the waiting orders of the modules that are on, until the answered function is called. Guests don't stop ordering
 * when the till signs its cashier out: it goes on for as long as the till does.
 */
export function watchPendingOrders(beep = playAlertBeep) {
  const running = new Map<Source, () => void>()
  const follow = (isOn: (source: Source) => boolean) => {
    for (const source of SOURCES) {
      const end = running.get(source)
      if (isOn(source) === Boolean(end)) continue
      end?.()
      if (end) running.delete(source)
      else running.set(source, watch(source, beep))
    }
  }
  const followShop = () => {
    const { flags, onboardingCompleted } = useConfigStore.getState()
    // A till that is being set up would take a delivery and have no kitchen for it.
    follow(({ flag }) => onboardingCompleted && flags.has(flag))
  }
  followShop()
  const leaveRegister = watchRegister()
  const unsubscribe = useConfigStore.subscribe(followShop)
  return () => {
    unsubscribe()
    leaveRegister()
    follow(() => false)
  }
}

/** What no other page lists waits at the register, whatever the modules. */
function watchRegister() {
  const ends = [
    useOrdersAtRegister.subscribe(({ count }) => usePendingOrders.setState({ '/pos': count })),
    usePhoneEventsStore.subscribe(() => void loadOrdersAtRegister()),
  ]
  void loadOrdersAtRegister()
  const timer = setInterval(loadOrdersAtRegister, POLL_MS)
  return () => {
    for (const end of ends) end()
    clearInterval(timer)
  }
}

function watch({ path, channel, beeps, settle }: Source, beep: () => void) {
  let before = 0
  let ended = false
  const poll = oneAtATime(async () => {
    try {
      const answer = (await api.invoke(channel)) as {
        ok?: boolean
        count?: number
        orders?: unknown[]
      } | null
      if (!answer?.ok || ended) return
      await settle?.(answer.orders ?? [])
      if (ended) return
      const count = answer.count ?? 0
      if (beeps && count > before) beep()
      before = count
      usePendingOrders.setState({ [path]: count })
    } catch {
      // The counter stays as it was.
    }
  })
  void poll()
  const timer = setInterval(poll, POLL_MS)
  return () => {
    ended = true
    clearInterval(timer)
    usePendingOrders.setState({ [path]: 0 })
  }
}
