import { spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from '@zoltpos/till/log'
import { processes } from 'systeminformation'
import { type Browser, findBrowser, startBrowser } from './browser'
import type { Display, Host, HostWindow, MessageBox, WindowOptions } from './host'
import { claimInstance } from './instance'
import { messagePage } from './message-page'
import type { Run } from './run'
import { systemStorage } from './vault'

export interface DesktopOptions {
  dataDir: string
  version: string
  packaged: boolean
  /** A page of ours with nothing secret on it; windows open there and are then sent on. */
  blankUrl: string
  run: Run
  log: Log
  /** Further switches for the browser. */
  switches?: string[]
  env?: NodeJS.ProcessEnv
  args?: string[]
}

const DISPLAY_LOOK_MS = 5000

/** Our own thin shell: each window is the installed Chromium as an application window. */
export function desktopHost(options: DesktopOptions): Host {
  const {
    dataDir,
    log,
    run,
    blankUrl,
    switches = [],
    env = process.env,
    args = process.argv.slice(2),
  } = options
  const platform = process.platform
  const program = findBrowser(env)
  const hasScreen = platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
  const browsers = new Map<string, Browser>()
  const quitHooks: (() => void)[] = []

  async function open(wanted: WindowOptions): Promise<HostWindow> {
    if (!program || !hasScreen) {
      if (wanted.profile === 'main') sayWhere(wanted.url, program ? 'no screen' : 'no Chromium')
      return closedWindow
    }
    const profile = join(dataDir, 'windows', wanted.profile)
    mkdirSync(profile, { recursive: true, mode: 0o700 })
    const { bounds } = wanted
    const browser = startBrowser(program, [
      ...switches,
      `--app=${blankUrl}`,
      `--user-data-dir=${profile}`,
      ...(wanted.fullScreen ? ['--kiosk'] : []),
      ...(bounds
        ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`]
        : []),
    ])
    browsers.set(wanted.profile, browser)
    browser.onExit(() => {
      if (browsers.get(wanted.profile) === browser) browsers.delete(wanted.profile)
    })
    return steerWindow(browser, wanted)
  }

  async function displays(): Promise<Display[]> {
    const browser = browsers.get('main')
    if (!browser) return []
    const page = await firstPage(browser)
    const { sessionId } = await browser.call('Target.attachToTarget', {
      targetId: page.targetId,
      flatten: true,
    })
    const { screenInfos } = await browser.call('Emulation.getScreenInfos', {}, sessionId)
    await browser.call('Target.detachFromTarget', { sessionId })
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
  }

  const end = (code: number) => {
    for (const hook of quitHooks) hook()
    for (const browser of browsers.values()) browser.kill()
    process.exit(code)
  }

  return {
    kind: 'desktop',
    platform,
    packaged: options.packaged,
    version: options.version,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    dataDir,
    secureStorage: systemStorage(dataDir, platform),
    claimSingleInstance: (onSecond) => claimInstance(dataDir, platform, args, onSecond),
    openWindow: open,
    displays: () => displays().catch(() => []),
    onDisplaysChanged(changed) {
      let known = ''
      const look = async () => {
        const now = JSON.stringify(await displays().catch(() => []))
        if (known && now !== known) changed()
        known = now
      }
      setInterval(() => void look(), DISPLAY_LOOK_MS).unref()
    },
    async ask(box) {
      if (!program || !hasScreen) {
        log.warn(`[dialog] ${box.title}: ${box.message}`)
        return box.cancel
      }
      return showBox(program, join(dataDir, 'windows', 'box'), blankUrl, box)
    },
    async showError(title, text) {
      log.error(`[dialog] ${title}: ${text}`)
      if (!program || !hasScreen) return
      await showBox(program, join(dataDir, 'windows', 'box'), blankUrl, {
        title,
        message: title,
        detail: text,
        buttons: ['OK'],
        cancel: 0,
      })
    },
    openExternal(url) {
      if (!/^https?:/i.test(url)) return
      if (platform === 'win32') void run('rundll32', ['url.dll,FileProtocolHandler', url])
      else void run(platform === 'darwin' ? 'open' : 'xdg-open', [url])
    },
    keepAwake() {
      // Lives as long as the till; the system gives the screen back when it ends.
      const keeper =
        platform === 'darwin'
          ? ['caffeinate', '-d', '-w', String(process.pid)]
          : platform === 'linux'
            ? [
                'systemd-inhibit',
                '--what=idle:sleep',
                '--who=ZoltPOS',
                '--why=display',
                'tail',
                `--pid=${process.pid}`,
                '-f',
                '/dev/null',
              ]
            : null
      if (keeper)
        spawn(keeper[0]!, keeper.slice(1), { stdio: 'ignore' })
          .on('error', () => {})
          .unref()
    },
    processMetrics: () => browserMetrics([...browsers.values()]),
    idleSeconds: () => null,
    beforeQuit: (hook) => void quitHooks.push(hook),
    quit: () => end(0),
    exit: (code) => {
      for (const browser of browsers.values()) browser.kill()
      process.exit(code)
    },
    relaunch() {
      spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'inherit', env }).unref()
    },
  }
}

/** To the terminal of whoever started the till, not to its log: the address lets a browser in. */
const sayWhere = (url: string, missing: string) =>
  process.stdout.write(
    `\nZoltPOS: ${missing} on this machine. Open the till in a browser here:\n\n  ${url}\n\n`,
  )

const closedWindow: HostWindow = {
  isOpen: () => false,
  moveTo: async () => {},
  focus: async () => {},
  close: async () => {},
  onClosed: () => {},
}

async function firstPage(browser: Browser) {
  for (;;) {
    const { targetInfos } = await browser.call('Target.getTargets')
    const page = targetInfos.find((target: { type: string }) => target.type === 'page')
    if (page) return page as { targetId: string }
    await new Promise((done) => setTimeout(done, 50))
  }
}

/** Sends the window to its address and keeps it, and whatever it opens, where it belongs. */
async function steerWindow(browser: Browser, wanted: WindowOptions): Promise<HostWindow> {
  let isOpen = true
  browser.onExit(() => {
    isOpen = false
  })
  const page = await firstPage(browser)
  // Grants these and refuses every other permission.
  await browser.call('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'] })
  const { sessionId } = await browser.call('Target.attachToTarget', {
    targetId: page.targetId,
    flatten: true,
  })

  browser.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.type !== 'page' || targetInfo.targetId === page.targetId) return
    void browser.call('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
    if (targetInfo.url) wanted.refused?.(targetInfo.url)
  })
  await browser.call('Target.setDiscoverTargets', { discover: true })

  browser.on('Fetch.requestPaused', ({ requestId, request, frameId }, session) => {
    if (session !== sessionId) return
    const allowed = frameId !== page.targetId || wanted.allows(request.url)
    if (!allowed) wanted.refused?.(request.url)
    const [method, params] = allowed
      ? ['Fetch.continueRequest', { requestId }]
      : ['Fetch.failRequest', { requestId, errorReason: 'Aborted' }]
    void browser
      .call(method as string, params as object as Record<string, unknown>, sessionId)
      .catch(() => {})
  })
  await browser.call('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId)

  const { windowId } = await browser.call('Browser.getWindowForTarget', { targetId: page.targetId })
  const setBounds = (bounds: object) => browser.call('Browser.setWindowBounds', { windowId, bounds })
  if (wanted.fullScreen) await toggleWithF11(browser, sessionId, setBounds)
  await browser.call('Page.navigate', { url: wanted.url }, sessionId)
  if (!wanted.fullScreen && !wanted.bounds) await setBounds({ windowState: 'maximized' })

  return {
    isOpen: () => isOpen,
    async moveTo({ x, y, width, height }) {
      await setBounds({ windowState: 'normal' })
      await setBounds({ left: x, top: y, width, height })
      if (wanted.fullScreen) await setBounds({ windowState: 'fullscreen' })
    },
    focus: () => browser.call('Target.activateTarget', { targetId: page.targetId }),
    close: () => browser.call('Browser.close').catch(() => browser.kill()),
    onClosed: (closed) => browser.onExit(closed),
  }
}

/** In kiosk mode the browser ignores the key by which a technician gets at the desktop. */
async function toggleWithF11(
  browser: Browser,
  sessionId: string,
  setBounds: (bounds: object) => Promise<unknown>,
) {
  let full = true
  browser.on('Runtime.bindingCalled', ({ name }) => {
    if (name !== 'zoltFullScreen') return
    full = !full
    void setBounds({ windowState: full ? 'fullscreen' : 'normal' }).catch(() => {})
  })
  await browser.call('Runtime.enable', {}, sessionId)
  await browser.call('Runtime.addBinding', { name: 'zoltFullScreen' }, sessionId)
  await browser.call('Page.enable', {}, sessionId)
  const source =
    "addEventListener('keydown', (e) => { if (e.key === 'F11') { e.preventDefault(); zoltFullScreen('') } }, true)"
  await browser.call('Page.addScriptToEvaluateOnNewDocument', { source }, sessionId)
}

async function showBox(program: string, profile: string, blankUrl: string, box: MessageBox): Promise<number> {
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  const browser = startBrowser(program, [
    `--app=${blankUrl}`,
    `--user-data-dir=${profile}`,
    '--window-size=560,420',
  ])
  try {
    const page = await firstPage(browser)
    const { sessionId } = await browser.call('Target.attachToTarget', {
      targetId: page.targetId,
      flatten: true,
    })
    await browser.call('Runtime.enable', {}, sessionId)
    await browser.call('Runtime.addBinding', { name: 'zoltAnswer' }, sessionId)
    const chosen = new Promise<number>((done) => {
      browser.on('Runtime.bindingCalled', ({ payload }) => done(Number(payload)))
      browser.onExit(() => done(box.cancel))
    })
    await browser.call(
      'Page.setDocumentContent',
      { frameId: page.targetId, html: messagePage(box) },
      sessionId,
    )
    return await chosen
  } catch {
    return box.cancel
  } finally {
    await browser.call('Browser.close').catch(() => browser.kill())
  }
}

async function browserMetrics(browsers: Browser[]) {
  const own = await Promise.all(
    browsers.map((browser) =>
      browser.call('SystemInfo.getProcessInfo').then(
        ({ processInfo }) => processInfo as { type: string; id: number }[],
        () => [],
      ),
    ),
  )
  const types = new Map([[process.pid, 'main'], ...own.flat().map(({ id, type }) => [id, type] as const)])
  const { list } = await processes()
  return list
    .filter(({ pid }) => types.has(pid))
    .map(({ pid, memRss, cpu }) => ({ type: types.get(pid)!, memoryKb: memRss, cpuPercent: cpu }))
}
