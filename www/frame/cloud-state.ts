import { useEffect, useState } from 'react'
import { api } from '../shell/api'

export interface CloudState {
  online: boolean
  /** The cloud asked the till to wait a little. */
  busy: boolean
}

/** Whether the back office can be reached; online until told otherwise. */
export function useCloudState(): CloudState {
  const [online, setOnline] = useState(true)
  const [busyUntil, setBusyUntil] = useState(0)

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
