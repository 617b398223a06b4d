import { useEffect } from 'react'
import { create } from 'zustand'
import { api } from '../shell/api'

const useVersionStore = create(() => ({ version: '' }))

/** The version of the till, such as "2.4.0"; empty until it is known. */
export function useAppVersion() {
  useEffect(() => {
    if (useVersionStore.getState().version) return
    api.invoke('app:version').then(
      (answer) => useVersionStore.setState({ version: String(answer ?? '') }),
      () => {},
    )
  }, [])
  return useVersionStore((state) => state.version)
}
