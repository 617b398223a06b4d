import type { ShopFault } from '@zoltpos/pos-core/events'
import { useEffect } from 'react'
import { create } from 'zustand'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { useShopFault } from '../state/shop-fault'

/** "busy": the cloud asked the till to wait a little. */
export type CloudState = 'online' | 'busy' | 'offline' | ShopFault

export const CLOUD_NAMES: Record<CloudState, TextKey> = {
  online: 'nav.online',
  busy: 'nav.cloud_busy',
  offline: 'nav.offline',
  not_connected: 'nav.not_connected',
  other_shop: 'nav.not_connected',
}

/** Online until told otherwise. Kept between two logins: the till shows no other state for a moment. */
const useCloud = create(() => ({ online: true, busyUntil: 0 }))
const setOnline = (online: boolean) => useCloud.setState({ online })
const setBusyUntil = (busyUntil: number) => useCloud.setState({ busyUntil })

/** Whether the back office can be reached, and knows this till. */
export function useCloudState(): CloudState {
  const { online, busyUntil } = useCloud()
  const fault = useShopFault()

  useEffect(() => {
    let heardOnline = false
    let heardBusy = false
    api.cloudOnlineStatus().then((now) => heardOnline || setOnline(now !== false), ignore)
    api.cloudBusyStatus().then((until) => heardBusy || setBusyUntil(Number(until) || 0), ignore)
    const ends = [
      api.onCloudOnlineChange((now) => {
        heardOnline = true
        setOnline(Boolean(now))
      }),
      api.onCloudBusyChange((until) => {
        heardBusy = true
        setBusyUntil(Number(until) || 0)
      }),
    ]
    return () => {
      heardOnline = heardBusy = true
      for (const end of ends) end()
    }
  }, [])

  useEffect(() => {
    if (!busyUntil) return
    const timer = setTimeout(() => setBusyUntil(0), Math.max(0, busyUntil - Date.now() + 50))
    return () => clearTimeout(timer)
  }, [busyUntil])

  if (fault === 'other_shop') return fault
  if (!online) return 'offline'
  return fault ?? (busyUntil > 0 ? 'busy' : 'online')
}

const ignore = () => {}
