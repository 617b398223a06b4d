/*
 * Shares one shop fault among its users through a store, filled by a status query on mount and by
 * change events afterwards.
 */
import type { ShopFault } from '@zoltpos/pos-core/events'
import { useEffect } from 'react'
import { create } from 'zustand'
import { api } from '../shell/api'

const useFault = create<{ fault: ShopFault | null }>(() => ({ fault: null }))

/** Why the shop doesn't hear of this till, whatever the line does. */
export function useShopFault(): ShopFault | null {
  useEffect(() => {
    // Once an event has come, or the component is gone, a late answer to the query is dropped.
    let heard = false
    const put = (fault: ShopFault | null) => useFault.setState({ fault })
    api.cloudShopStatus().then(
      (fault) => heard || put(fault),
      () => {},
    )
    const end = api.onCloudShopChange((fault) => {
      heard = true
      put(fault)
    })
    return () => {
      heard = true
      end()
    }
  }, [])
  return useFault(({ fault }) => fault)
}
