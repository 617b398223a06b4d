import { useEffect } from 'react'
import { create } from 'zustand'
import { api } from '../shell/api'

export interface CloudState {
  online: boolean
  /** The cloud asked the till to wait a little. */
  busy: boolean
}

/** Online until told otherwise. Kept between two logins: the till shows no other state for a moment. */
const useCloud = create(() => ({ online: true, busyUntil: 0 }))
const setOnline = (online: boolean) => useCloud.setState({ online })
const setBusyUntil = (busyUntil: number) => useCloud.setState({ busyUntil })

/** Whether the back office can be reached. */
export function useCloudState(): CloudState {
  const { online, busyUntil } = useCloud()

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

  return { online, busy: online && busyUntil > 0 }
}

const ignore = () => {}
