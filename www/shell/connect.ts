import { createBridge } from './bridge'
import { customerDisplayWindow } from './customer-display-window'
import { withLastDisplay } from './last-display'
import { pageKey } from './page-key'
import { createShellApi, type ShellApi } from './shell-api'
import { startTablet, type TabletShell } from './tablet'

declare global {
  /** The page's way to the main process; absent in a plain browser. */
  var shellApi: ShellApi | undefined
  /** What the tablet's shell gives its pages. */
  var ZoltNative: TabletShell | undefined
}

const REOPEN_MS = 1000

function connect() {
  const native = globalThis.ZoltNative
  const token = native?.token ?? pageKey()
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
