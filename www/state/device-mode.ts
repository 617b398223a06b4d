import { create } from 'zustand'
import { api } from '../shell/api'
import { untilAnswered } from '../shell/until-answered'

type Mode = 'pos' | 'kds'

interface DeviceMode {
  /** A till or a kitchen display. */
  mode: Mode
  loaded: boolean
  load(): Promise<void>
  choose(mode: Mode): Promise<boolean>
}

export const useDeviceModeStore = create<DeviceMode>((set) => ({
  mode: 'pos',
  loaded: false,
  async load() {
    const answer = await untilAnswered(() => api.invoke('device:mode:get'))
    set({ mode: answer?.mode === 'kds' ? 'kds' : 'pos', loaded: true })
  },
  async choose(mode) {
    const answer = await api.invoke('device:mode:set', { mode }).catch(() => null)
    if (!answer?.ok) return false
    set({ mode })
    return true
  },
}))

const RELOAD_MS = 1500

/** Starts the till anew. On a tablet its page outlives it, and has to begin anew as well. */
export function relaunchApp(channel: 'app:relaunch' | 'db-recovery:retry' = 'app:relaunch') {
  void api.invoke(channel).catch(() => {})
  setTimeout(() => location.reload(), RELOAD_MS)
}
