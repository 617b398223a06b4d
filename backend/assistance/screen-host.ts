/*
 * Shares the screen of a desktop through one page at a time. `start` opens that page; the page
 * then asks for what it needs through `init`, sends mouse and keys through `inject`, and reports
 * through `status`, which goes on to the `tell` that `start` was given. All of it hangs on the one
 * `sharing` record: once that is replaced or cleared, the earlier page is refused, even in a call
 * that is still waiting.
 */
import { fieldsOf, textOrNull } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { RdpSession } from '@zoltpos/pos-core/remote-assistance'
import type { ScreenHost, Tell } from '@zoltpos/remote-assistance/assistance'
import { isHostStatus } from '@zoltpos/remote-assistance/assistance'
import { inject, normalizeInput } from '@zoltpos/remote-assistance/input'
import { permissionIssues } from '@zoltpos/remote-assistance/permissions'
import type { CallContext } from '../ipc/registry'
import type { Host, HostWindow } from '../shell/host'
import type { GuestPage } from '../start/running'

const CHANNELS = ['rdphost:init', 'rdphost:inject', 'rdphost:status']
const SCREEN = { width: 1280, height: 800 }

interface Sharing {
  page: GuestPage
  tell: Tell
  window?: HostWindow
}

interface Parts {
  host: Host
  guestPage(path: string, channels: readonly string[]): GuestPage
  /** Removes what could let a technician in past the question on the screen. */
  beforeHost(): Promise<unknown>
}

/** On a desktop a page that nobody sees films the screen and brings the technician's mouse and keys. */
export function desktopScreenHost({ host, guestPage, beforeHost }: Parts) {
  let sharing: Sharing | null = null
  // macOS doesn't say beforehand whether it will let the browser film.
  let refused = false

  function close() {
    sharing?.page.leave()
    // While the page is still opening there is no window to close here; the callback in `start`
    // closes it when it finds that `sharing` has changed.
    void sharing?.window?.close()
    sharing = null
  }

  const screenHost: ScreenHost = {
    start(_session, tell) {
      close()
      void beforeHost().catch(() => {})
      const page = guestPage('rdp-host.html', CHANNELS)
      const mine: Sharing = { page, tell }
      sharing = mine
      const opening = host.openScreenPage({
        url: page.url,
        allows: (url) => new URL(url).origin === new URL(page.url).origin,
        gone: () => tell('error', 'render_process_gone'),
      })
      opening.then(
        (window) => {
          if (!window) return tell('error', 'no_screen')
          mine.window = window
          // The session may have ended while the page was opening.
          if (sharing !== mine) void window.close()
        },
        (error) => tell('error', messageOf(error)),
      )
    },
    stop: close,
    takesInput: () => host.input() !== null,
    missingPermissions: () =>
      permissionIssues(host.platform, { screen: refused ? 'denied' : 'granted', trusted: true }),
  }

  /** Only the page that shares right now may ask, not one that is just closing, and no other window. */
  const isHostSender = (caller: CallContext | null) =>
    sharing !== null && caller?.sender.id === sharing.page.senderId

  async function primarySize() {
    // A failing lookup counts as no displays. The primary one wins, then the first, then 1280 by
    // 800.
    const displays = await host.displays().catch(() => [])
    return (displays.find(({ primary }) => primary) ?? displays[0])?.bounds ?? SCREEN
  }

  return {
    ...screenHost,

    async init(caller: CallContext | null, held: () => RdpSession | null) {
      if (!isHostSender(caller) || !held()) return null
      const { width, height } = await primarySize()
      // Session and page are looked at again, because either may have ended during the wait for
      // the displays.
      const session = held()
      if (!session || !isHostSender(caller)) return null
      const { room, password, signaling_url, ice } = session
      return {
        room,
        password,
        signaling_url,
        ice,
        screen: { width, height },
        input: screenHost.takesInput(),
      }
    },

    async inject(caller: CallContext | null, event: unknown): Promise<boolean> {
      const layer = host.input()
      if (!isHostSender(caller) || !layer) return false
      const known = normalizeInput(event, await primarySize())
      // The page may have lost its place while the size was read, so it is checked once more right
      // before the input goes out.
      return known !== null && isHostSender(caller) && inject(layer, known)
    },

    status(caller: CallContext | null, news: unknown): boolean {
      if (!isHostSender(caller)) return false
      const { status, detail } = fieldsOf(news)
      // An error with another detail clears the refusal too, so `missingPermissions` names the
      // screen only while the latest error was `screen_refused`.
      if (status === 'error') refused = detail === 'screen_refused'
      if (status === 'waiting') refused = false
      if (isHostStatus(status) && ['starting', 'waiting', 'connected', 'error'].includes(status))
        sharing!.tell(status, textOrNull(detail))
      // True says that the sender was accepted, also when the status is unknown and nobody is
      // told.
      return true
    },
  }
}
