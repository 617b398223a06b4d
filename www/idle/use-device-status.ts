/*
 * Keeps a component supplied with the device's status while it is mounted. The first reading is
 * taken during the first render, from the native bridge. After that, one of two watchers, picked
 * by whether the bridge can answer, pushes new readings into the state. Both run on the same
 * repeated step and hand back the function that ends them.
 */
import { useEffect, useState } from 'react'
import { api } from '../shell/api'
import { type DeviceStatus, desktopDeviceStatus, parseDeviceStatus } from './device-status'

const REFRESH_MS = 15_000

/** The browser's reading; not every engine has it. */
interface BatteryReading extends EventTarget {
  level: number
  charging: boolean
}

const readNativeStatus = () => {
  try {
    return parseDeviceStatus(globalThis.ZoltNative?.deviceStatus?.())
  } catch {
    return null
  }
}

/** Network and battery as they are now; null where nobody can tell. */
export function useDeviceStatus(): DeviceStatus | null {
  const [status, setStatus] = useState(readNativeStatus)
  useEffect(() => {
    const watch = globalThis.ZoltNative?.deviceStatus ? watchTablet : watchDesktop
    return watch(setStatus)
  }, [])
  return status
}

type Heard = (status: DeviceStatus | null) => void

const watchTablet = (heard: Heard) => repeat(() => heard(readNativeStatus()))

function watchDesktop(heard: Heard) {
  // Null until the browser's promise resolves, and for good where there is no such reading; a
  // refresh passes on whatever is here.
  let battery: BatteryReading | null = null
  let ended = false
  const refresh = async () => {
    try {
      const answer = await api.invoke('device:status')
      if (!ended) heard(desktopDeviceStatus(answer, battery))
    } catch {
      // The last reading stays.
    }
  }
  const batteryChanges = ['levelchange', 'chargingchange']
  const { getBattery } = navigator as { getBattery?: () => Promise<BatteryReading> }
  getBattery?.call(navigator).then(
    (reading) => {
      // The promise may resolve after the cleanup has run. A listener added then would never be
      // taken off again.
      if (ended) return
      battery = reading
      for (const change of batteryChanges) reading.addEventListener(change, refresh)
      void refresh()
    },
    () => {},
  )
  const stop = repeat(() => void refresh())
  return () => {
    ended = true
    stop()
    for (const change of batteryChanges) battery?.removeEventListener(change, refresh)
  }
}

/** At once, every 15 s, and when the page is seen again. */
function repeat(step: () => void) {
  const seen = () => {
    // Hiding the page fires the same event, and needs no reading.
    if (!document.hidden) step()
  }
  step()
  const timer = setInterval(step, REFRESH_MS)
  document.addEventListener('visibilitychange', seen)
  return () => {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', seen)
  }
}
