import type { HostStatus, RdpSession, RdpState } from '@zoltpos/pos-core/remote-assistance'
import { create } from 'zustand'
import { dateLocale } from '../format/locale'
import { api } from '../shell/api'

interface Rdp {
  state: RdpState | null
  /** Whether the tablet lets the technician act, and not only see; null while nobody knows. */
  nativeAccessibility: boolean | null
  setState(state: RdpState): void
  refresh(): Promise<void>
}

export const useRdpStore = create<Rdp>((set, get) => ({
  state: null,
  nativeAccessibility: null,
  setState: (state) => set({ state }),
  async refresh() {
    const before = get().state
    const state: RdpState | null = await api.invoke('rdp:status').catch(() => null)
    // An event that came meanwhile is newer.
    if (state && get().state === before) set({ state })
  },
}))

/** The tablet's own screen sharing. */
export interface NativeRdpHost {
  rdpStart(connect: string): void
  rdpStop(): void
  rdpStatus(): string
  rdpOpenAccessibilitySettings?(): void
}

export function getNativeRdpHost(): NativeRdpHost | null {
  const native = globalThis.ZoltNative as Partial<NativeRdpHost> | undefined
  return native?.rdpStart && native.rdpStop && native.rdpStatus ? (native as NativeRdpHost) : null
}

const NATIVE_STATUS: Record<string, HostStatus> = {
  idle: 'idle',
  asking_permission: 'asking_permission',
  connecting: 'starting',
  connected: 'connected',
  error: 'error',
}

export function readNativeRdpStatus(raw: unknown) {
  let told: Record<string, unknown> = {}
  try {
    told = JSON.parse(String(raw)) ?? {}
  } catch {
    // Unreadable is an error too.
  }
  const state = String(told.state)
  return {
    status: Object.hasOwn(NATIVE_STATUS, state) ? NATIVE_STATUS[state]! : 'error',
    reason: typeof told.reason === 'string' ? told.reason : null,
    accessibility: told.accessibility_enabled === true,
  }
}

export function currentNativeRdpStatus() {
  try {
    const host = getNativeRdpHost()
    return host && readNativeRdpStatus(host.rdpStatus())
  } catch {
    return null
  }
}

const WATCH_MS = 1500
/** Whoever holds the tablet refused the sharing, or ended it there. */
const RDP_NATIVE_END_REASONS = ['consent_denied', 'stopped_on_device']

/** Tells the main process how the tablet's screen sharing goes. Answers the function that stops it. */
function watchNativeRdpHost(host: NativeRdpHost) {
  let reported = ''
  const tick = () => {
    const { status, reason, accessibility } = currentStatusOf(host)
    if (accessibility !== useRdpStore.getState().nativeAccessibility)
      useRdpStore.setState({ nativeAccessibility: accessibility })
    const news = `${status}|${reason ?? ''}`
    if (news !== reported) {
      reported = news
      api.invoke('rdp:native-status', { status, detail: reason }).catch(() => {
        // Told again with the next look.
        if (reported === news) reported = ''
      })
    }
    if (!RDP_NATIVE_END_REASONS.includes(reason ?? '') || (status !== 'idle' && status !== 'error')) return
    clearInterval(timer)
    void api.invoke('rdp:end-session', {}).catch(() => {})
  }
  const timer = setInterval(tick, WATCH_MS)
  tick()
  return () => clearInterval(timer)
}

function currentStatusOf(host: NativeRdpHost) {
  try {
    return readNativeRdpStatus(host.rdpStatus())
  } catch {
    return readNativeRdpStatus(null)
  }
}

/** Keeps the store in step with the main process, and the tablet's host at its command. Answers its end. */
export function connectRdpEvents() {
  let stopWatching = () => {}

  const start = ({ room, password, signaling_url, ice = [] }: RdpSession) => {
    const host = getNativeRdpHost()
    stopWatching()
    if (!host) {
      const detail = 'no_native_host'
      return void api.invoke('rdp:native-status', { status: 'unavailable', detail }).catch(() => {})
    }
    attempt(() => host.rdpStart(JSON.stringify({ room, password, signaling_url, ice })))
    stopWatching = watchNativeRdpHost(host)
  }
  const stop = () => {
    stopWatching()
    attempt(() => getNativeRdpHost()?.rdpStop())
    useRdpStore.setState({ nativeAccessibility: null })
  }

  const ends = [
    api.onRdpState(useRdpStore.getState().setState),
    api.onRdpNativeHost((command) => {
      if (command.action === 'start') start(command.connect)
      else stop()
    }),
  ]
  void useRdpStore.getState().refresh()
  return () => {
    for (const end of ends) end()
    stopWatching()
  }
}

/** The tablet's shell may fail; its status tells. */
function attempt(step: () => void) {
  try {
    step()
  } catch {}
}

/** The time of day at which a session ends; nothing for what is no time. */
export function formatRdpUntil(stamp: string | null | undefined): string {
  const until = new Date(stamp?.includes('T') ? stamp : (stamp ?? '').replace(' ', 'T'))
  return Number.isNaN(until.getTime())
    ? ''
    : until.toLocaleTimeString(dateLocale(), { hour: '2-digit', minute: '2-digit' })
}
