import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { Log } from '@zoltpos/runtime/log'
import { findBrowser } from './browser'
import type { Display, Host, HostWindow, MessageBox, Rect, WindowOptions } from './host'
import type { Instance } from './instance'
import { messagePage } from './message-page'
import { browserMetrics } from './metrics'
import { ownCommand, registerScheme, setLoginItem } from './registration'
import type { Run } from './run'
import { systemStorage } from './vault'
import { browserWindows } from './windows'
import { teachWindowState } from './x-server'

interface DesktopOptions {
  dataDir: string
  version: string
  packaged: boolean
  instance: Instance
  blankUrl: string
  run: Run
  log: Log
  /** Further switches for the browser. */
  switches?: string[]
  /** Windows work but nobody sees them, for tests. */
  hidden?: boolean
  env?: NodeJS.ProcessEnv
}

const DISPLAY_LOOK_MS = 5000

/** Our own thin shell: each window is the installed Chromium as an application window. */
export function desktopHost(options: DesktopOptions): Host {
  const { dataDir, log, run, instance, packaged, hidden = false, switches = [], env = process.env } = options
  const platform = process.platform
  const program = findBrowser(env)
  const hasScreen = hidden || platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
  const windows = program && hasScreen ? browserWindows({ ...options, program, switches }) : null
  const quitHooks: (() => void)[] = []
  const allClosed: (() => void)[] = []
  let openWindows = 0
  let awake = false
  let touchedAt = Date.now()
  let storage: Host['secureStorage'] | undefined
  let startAnew = () => {}
  let ending = false

  const end = async (code: number) => {
    if (ending) return
    ending = true
    // A new till could not use the profile of a window that is still closing.
    await windows?.closeAll()
    instance.release()
    startAnew()
    process.exit(code)
  }
  const quit = () => {
    if (ending) return
    for (const hook of quitHooks) hook()
    void end(0)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

  // A window that is just coming back says nothing about the screens.
  let known: Display[] = []
  async function displays() {
    const found = windows?.main()?.displays()
    known = (await found?.catch(() => null)) ?? known
    return known
  }

  // Only a window sees the screens, so the first look finds all of them new.
  let seen = '[]'
  const displaysChanged: (() => void)[] = []
  async function lookAtDisplays() {
    const now = JSON.stringify(await displays())
    if (now === seen) return
    seen = now
    for (const changed of displaysChanged) changed()
  }

  async function openWindow(wanted: WindowOptions): Promise<HostWindow> {
    const opened = await windows
      ?.open({
        ...wanted,
        awake,
        tools: !packaged,
        heard: wanted.profile === 'main' ? () => (touchedAt = Date.now()) : undefined,
      })
      .catch((error) => {
        if (wanted.profile !== 'main') throw error
        log.error('[window]', error)
      })
    if (!opened) {
      if (wanted.profile === 'main') sayWhere(wanted.url, missing())
      return closedWindow
    }
    openWindows++
    opened.onClosed(() => {
      openWindows--
      if (openWindows === 0) for (const closed of allClosed) closed()
    })
    if (wanted.profile === 'main') void lookAtDisplays()
    // The till keeps the keyboard, and with it the scanner.
    if (wanted.profile === 'customer') await windows?.main()?.focus()
    return opened
  }
  const missing = () => {
    if (!program) return 'no Chromium on this machine'
    return hasScreen ? 'Chromium does not start' : 'no screen on this machine'
  }

  async function showBox(box: MessageBox): Promise<number> {
    if (!windows || hidden) {
      log.warn(`[dialog] ${box.title}: ${box.message}`)
      return box.cancel
    }
    const primary = (await displays()).find((display) => display.primary)
    return new Promise((done) => {
      const shown = windows.open({
        url: `data:text/html;charset=utf-8,${encodeURIComponent(messagePage(box))}`,
        title: box.title,
        bounds: inMiddle(primary?.bounds),
        awake: false,
        tools: false,
        allows: (url) => url.startsWith('data:'),
        heard(answer) {
          done(Number(answer))
          void shown.then((window) => window.close())
        },
      })
      shown.then(
        (window) => window.onClosed(() => done(box.cancel)),
        () => done(box.cancel),
      )
    })
  }

  return {
    platform,
    packaged,
    version: options.version,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    dataDir,
    get documentsDir() {
      const documents = join(homedir(), 'Documents')
      return existsSync(documents) ? documents : dataDir
    },
    get secureStorage() {
      storage ??= systemStorage(dataDir, platform)
      return storage
    },
    openWindow,
    async openScreenPage(page) {
      if (!windows || hidden) return null
      if (platform === 'linux') await teachWindowState(env)
      const screens = await displays()
      const primary = screens.findIndex((display) => display.primary)
      return windows.openUnseen(page, screens.length > 1 ? `Screen ${primary + 1}` : 'Entire screen')
    },
    input: () => windows?.main()?.input ?? null,
    onAllWindowsClosed: (closed) => void allClosed.push(closed),
    onSecondStart: instance.onSecondStart,
    displays,
    onDisplaysChanged(changed) {
      displaysChanged.push(changed)
      setInterval(() => void lookAtDisplays(), DISPLAY_LOOK_MS).unref()
    },
    ask: showBox,
    async showError(title, text) {
      log.error(`[dialog] ${title}: ${text}`)
      if (windows && !hidden)
        await showBox({ title, message: title, detail: text, buttons: ['OK'], preset: 0, cancel: 0 })
    },
    openExternal: async (url) => /^https?:/i.test(url) && openWithSystem(url, platform),
    openPath: async (file) =>
      (await openWithSystem(file, platform)) ? '' : `no program opens ${basename(file)}`,
    async registerScheme(scheme) {
      // A test must not take the links of the till that is installed here.
      if (!hidden) await registerScheme(scheme, { run, platform, env, command: ownCommand(dataDir) })
    },
    startAtLogin: (on) => setLoginItem(on, { run, command: ownCommand(dataDir) }),
    keepAwake() {
      awake = true
    },
    processMetrics: () => browserMetrics(windows?.browsers() ?? []),
    idleSeconds: () => (windows?.main() ? Math.round((Date.now() - touchedAt) / 1000) : null),
    beforeQuit: (hook) => void quitHooks.push(hook),
    quit,
    exit: (code) => void end(code),
    relaunch() {
      // Who watches over this process starts the next one.
      if (process.send) return void process.send({ relaunch: true })
      startAnew = () =>
        spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'inherit', env }).unref()
    },
  }
}

/** To the terminal of whoever started the till, not to its log: the address lets a browser in. */
const sayWhere = (url: string, missing: string) =>
  process.stdout.write(`\nZoltPOS: ${missing}. Open the till in a browser here:\n\n  ${url}\n\n`)

const closedWindow: HostWindow = {
  isOpen: () => false,
  moveTo: async () => {},
  focus: async () => {},
  close: async () => {},
  onClosed: () => {},
}

const OPENED_AFTER_MS = 1500

/** The opener may live as long as the program it starts. */
function openWithSystem(what: string, platform: NodeJS.Platform): Promise<boolean> {
  const [opener, ...args] =
    platform === 'win32'
      ? ['rundll32', 'url.dll,FileProtocolHandler', what]
      : [platform === 'darwin' ? 'open' : 'xdg-open', what]
  return new Promise((done) => {
    const child = spawn(opener!, args, { detached: true, stdio: 'ignore' })
    child.on('error', () => done(false))
    child.on('exit', (code) => done(code === 0))
    setTimeout(() => done(true), OPENED_AFTER_MS)
    child.unref()
  })
}

const BOX = { width: 560, height: 420 }

const inMiddle = (screen: Rect = { x: 0, y: 0, width: 1280, height: 800 }): Rect => ({
  x: screen.x + Math.round((screen.width - BOX.width) / 2),
  y: screen.y + Math.round((screen.height - BOX.height) / 2),
  ...BOX,
})
