import { createBridge } from './bridge'
import { customerDisplayWindow } from './customer-display-window'
import { withLastDisplay } from './last-display'
import { createShellApi, type ShellApi } from './shell-api'
import { startTablet, type TabletShell } from './tablet'

declare global {
  /** The page's way to the main process; absent in a plain browser. */
  var shellApi: ShellApi | undefined
  /** What the tablet's shell gives its pages. */
  var ZoltNative: TabletShell | undefined
  /** The desktop's window puts the page's key here before anything runs. */
  var zoltKey: string | undefined
}

const KEY = 'zoltpos-key'
const REOPEN_MS = 1000

/**
 * Where the till has no window of its own, whoever opens its page in a browser gives the key behind the "#". It must
 * not stay in the address, where anybody who looks at the screen reads it; a reload finds it in the tab's own storage.
 */
export function takeKey(location: Location, history: History, storage: Storage) {
  const fragment = new URLSearchParams(location.hash.slice(1))
  const key = fragment.get('key')
  if (!key) return storage.getItem(KEY)
  storage.setItem(KEY, key)
  const route = fragment.get('route')
  history.replaceState(null, '', `${location.pathname}${location.search}${route ? `#${route}` : ''}`)
  return key
}

function givenKey() {
  const key = globalThis.zoltKey
  delete globalThis.zoltKey
  return key
}

function connect() {
  const native = globalThis.ZoltNative
  const token = native?.token ?? givenKey() ?? takeKey(location, history, sessionStorage)
  if (!token) return
  const base = native ? `http://127.0.0.1:${native.port}` : location.origin
  const plain = createBridge({ base, token })
  const bridge = customerDisplayWindow ? withLastDisplay(plain) : plain
  const tablet = native && startTablet(native, bridge)
  listen(`${base}/events?token=${encodeURIComponent(token)}`, tablet?.receive ?? bridge.receive)
  globalThis.shellApi = createShellApi(tablet ?? bridge)
}

function listen(address: string, receive: (channel: string, args: unknown[]) => void) {
  const stream = new EventSource(address)
  stream.onmessage = ({ data }) => {
    const { channel, args } = JSON.parse(data)
    receive(channel, args)
  }
  stream.onerror = () => {
    // The browser comes back by itself after a drop, but not after an answer that was no stream.
    if (stream.readyState === EventSource.CLOSED) setTimeout(() => listen(address, receive), REOPEN_MS)
  }
}

// A test's own shell stays.
if (typeof window !== 'undefined' && !globalThis.shellApi) connect()
