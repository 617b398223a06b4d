import type { InputLayer } from '@zoltpos/remote-assistance/input'
import type { Browser } from './browser'
import type { Display, Rect, WindowOptions } from './host'
import { pageInput } from './input'

/** One window, and the page in it. */
export interface Page {
  moveTo(bounds: Rect, fullScreen: boolean): Promise<void>
  focus(): Promise<void>
  displays(): Promise<Display[]>
  input: InputLayer
}

export interface PageOptions extends WindowOptions {
  /** Keeps the screen on for as long as the page shows. */
  awake: boolean
  /** The browser's own menus and keys work, for whoever develops the till. */
  tools: boolean
  /** It films the screen. Only such a page tells the other side all of this machine's addresses. */
  films?: boolean
  /** What the page says through `zoltShell`. */
  heard?(word: string): void
  /** Told instead of loading the page again. */
  crashed?(): void
}

// The browser's menu and keys would close the till, or leave its page; scanners that end with Ctrl+J do that too.
const NO_BROWSER = `
addEventListener('contextmenu', (event) => event.preventDefault(), true)
addEventListener('keydown', (event) => {
  const { key, ctrlKey, altKey, metaKey, shiftKey } = event
  // With Shift most of them open the browser's own tools.
  const allowed = shiftKey ? 'z' : 'acvxyz'
  const command = ((ctrlKey && !altKey) || metaKey) && key.length === 1 && !allowed.includes(key.toLowerCase())
  const leaves = key.startsWith('Browser') || (altKey && /^Arrow(Left|Right)$/.test(key))
  if (command || leaves || (!altKey && /^F\\d+$/.test(key))) event.preventDefault()
}, true)
// A mouse's buttons for back and forward.
addEventListener('mouseup', (event) => event.button > 2 && event.preventDefault(), true)`

const TOUCHES = `
let touchedAt = 0
for (const kind of ['pointerdown', 'keydown']) addEventListener(kind, () => {
  if (Date.now() - touchedAt < 5000) return
  touchedAt = Date.now()
  zoltShell('touched')
}, true)`

const FULL_SCREEN_KEY = `
addEventListener('keydown', (event) => {
  if (event.key === 'F11' && !event.repeat) zoltShell('fullScreen')
}, true)`

const AWAKE = `
const stayAwake = () => navigator.wakeLock?.request('screen').catch(() => {})
addEventListener('load', stayAwake)
document.addEventListener('visibilitychange', stayAwake)`

const titled = (title: string) => `
addEventListener('DOMContentLoaded', () => {
  document.title = ${JSON.stringify(title)}
  Object.defineProperty(document, 'title', { get: () => ${JSON.stringify(title)}, set: () => {} })
})`

/**
 * The page gets its key from the window itself, anew with each load: in its address or its storage the key would stay
 * in the browser's files.
 */
function keyOf(wanted: string) {
  const [address, fragment = ''] = wanted.split('#')
  const own = new URLSearchParams(fragment)
  const key = own.get('key')
  if (!key) return { url: wanted, script: '' }
  const route = own.get('route')
  const { origin } = new URL(wanted)
  const script = `if (location.origin === ${JSON.stringify(origin)}) globalThis.zoltKey = ${JSON.stringify(key)}`
  return { url: route ? `${address}#${route}` : address!, script }
}

interface Target {
  type: string
  url: string
}

/** The browser's own tools reach every file and channel. Their type depends on where they stand. */
const isTools = ({ url }: Target) => url.startsWith('devtools:')

async function firstPage(browser: Browser): Promise<{ targetId: string; sessionId: string }> {
  for (;;) {
    const { targetInfos } = await browser.call('Target.getTargets')
    const page = targetInfos.find((target: Target) => target.type === 'page' && !isTools(target))
    if (page) {
      const { targetId } = page
      const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true })
      return { targetId, sessionId }
    }
    await new Promise((done) => setTimeout(done, 50))
  }
}

/** One step back from the till's page lies the empty one that the window opened with. Nobody shall end there. */
async function leaveBehind(browser: Browser, sessionId: string, url: string) {
  const call = (method: string, params?: Record<string, unknown>) => browser.call(method, params, sessionId)
  const { frameTree } = await call('Page.getFrameTree')
  const empty = frameTree.frame.url
  // A page that has only just come may refuse.
  const forgetPast = (tries: number) =>
    void call('Page.resetNavigationHistory').catch(() => {
      if (tries > 1) setTimeout(forgetPast, 50, tries - 1)
    })
  browser.on('Page.frameNavigated', ({ frame }, session) => {
    if (session !== sessionId || frame.parentId) return
    // Somebody was quicker than that.
    if (frame.url === empty && empty !== url) void call('Page.navigate', { url }).catch(() => {})
    else forgetPast(100)
  })
}

/** Sends the window to its address and keeps it, and whatever it opens, where it belongs. */
export async function steerPage(browser: Browser, wanted: PageOptions): Promise<Page> {
  const { title, profile, allows, refused, heard } = wanted
  const { url, script: giveKey } = keyOf(wanted.url)
  const { targetId, sessionId } = await firstPage(browser)
  const call = (method: string, params?: Record<string, unknown>) => browser.call(method, params, sessionId)
  // Grants these and refuses every other permission.
  await browser.call('Browser.grantPermissions', {
    permissions: wanted.films ? ['videoCapture'] : ['clipboardSanitizedWrite', 'wakeLockScreen'],
  })
  // Whoever saves a page chooses the file that it replaces.
  await browser.call('Browser.setDownloadBehavior', { behavior: 'deny' })

  browser.on('Page.windowOpen', (opened) => refused?.(opened.url))
  browser.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.targetId === targetId) return
    if (isTools(targetInfo) ? wanted.tools : targetInfo.type !== 'page') return
    void browser.call('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
  })
  browser.on('Target.targetCrashed', (crashed) => {
    if (crashed.targetId !== targetId) return
    if (wanted.crashed) wanted.crashed()
    else void call('Page.reload').catch(() => {})
  })
  // On macOS the browser outlives its last window.
  browser.on('Target.targetDestroyed', (destroyed) => {
    if (destroyed.targetId === targetId) void browser.end()
  })
  await browser.call('Target.setDiscoverTargets', { discover: true })
  await call('Page.enable')

  browser.on('Fetch.requestPaused', ({ requestId, request, frameId }, session) => {
    if (session !== sessionId) return
    const allowed = frameId !== targetId || allows(request.url)
    if (!allowed) refused?.(request.url)
    const answer = allowed
      ? call('Fetch.continueRequest', { requestId })
      : call('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    void answer.catch(() => {})
  })
  await call('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })

  const { windowId } = await browser.call('Browser.getWindowForTarget', { targetId })
  const setBounds = (bounds: object) => browser.call('Browser.setWindowBounds', { windowId, bounds })
  let isFull = wanted.fullScreen ?? false
  if (heard) {
    browser.on('Runtime.bindingCalled', ({ payload }) => {
      heard(payload)
      if (payload !== 'fullScreen') return
      isFull = !isFull
      void setBounds({ windowState: isFull ? 'fullscreen' : 'normal' }).catch(() => {})
    })
    await call('Runtime.enable')
    await call('Runtime.addBinding', { name: 'zoltShell' })
  }
  const scripts = [
    giveKey,
    titled(title),
    !wanted.tools && NO_BROWSER,
    profile && wanted.awake && AWAKE,
    profile === 'main' && TOUCHES + FULL_SCREEN_KEY,
  ]
  for (const source of scripts)
    if (source) await call('Page.addScriptToEvaluateOnNewDocument', { source: `{${source}}` })

  await leaveBehind(browser, sessionId, url)
  await call('Page.navigate', { url })
  if (!wanted.fullScreen && !wanted.bounds) await setBounds({ windowState: 'maximized' })

  return {
    input: pageInput(call),
    async moveTo({ x, y, width, height }, fullScreen) {
      const { bounds } = await browser.call('Browser.getWindowBounds', { windowId })
      if (bounds.left === x && bounds.top === y && bounds.width === width && bounds.height === height) return
      await setBounds({ windowState: 'normal' })
      await setBounds({ left: x, top: y, width, height })
      if (fullScreen) await setBounds({ windowState: 'fullscreen' })
    },
    async focus() {
      const { bounds } = await browser.call('Browser.getWindowBounds', { windowId })
      if (bounds.windowState === 'minimized')
        await setBounds({ windowState: isFull ? 'fullscreen' : 'normal' })
      await browser.call('Target.activateTarget', { targetId })
    },
    async displays() {
      const { screenInfos } = await call('Emulation.getScreenInfos')
      return (screenInfos as Record<string, number | boolean>[]).map((screen) => ({
        id: Number(screen.id),
        bounds: {
          x: Number(screen.left),
          y: Number(screen.top),
          width: Number(screen.width),
          height: Number(screen.height),
        },
        primary: screen.isPrimary === true,
      }))
    },
  }
}
