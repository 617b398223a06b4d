/*
 * Runs the till's windows as separate browser processes and hands each back as a HostWindow. A
 * visible window goes through start, which launches the process and steers its page, and through
 * watch, which listens for its end and starts it again after a crash. Windows that film the screen
 * aren't started again; their owner is told through gone instead. Both kinds share one set of
 * running browsers, so that closeAll can end them.
 */
import type { Log } from '@zoltpos/runtime/log'
import type { Browser } from './browser'
import type { HostWindow, ScreenPage } from './host'
import { type Page, type PageOptions, steerPage } from './page'
import { startInProfile, sweepProfiles } from './profile'

interface Shell {
  program: string
  dataDir: string
  /** A page of ours with nothing secret on it; windows open there and are then sent on. */
  blankUrl: string
  switches: string[]
  log: Log
}

interface BrowserWindows {
  open(wanted: PageOptions): Promise<HostWindow>
  /** Films the screen of this name, in the browser's own English words. */
  openUnseen(page: ScreenPage, screen: string): Promise<HostWindow>
  /** The till's own page; null while its window is closed. */
  main(): Page | null
  browsers(): Browser[]
  closeAll(): Promise<void>
}

const CRASHES = { most: 3, withinMs: 60_000 }

/** Each window is a browser of its own: one that crashes takes no other with it, and comes back. */
export function browserWindows({ program, dataDir, blankUrl, switches, log }: Shell): BrowserWindows {
  const browsers = new Set<Browser>()
  let main: Page | null = null
  let ending = false
  sweepProfiles(dataDir)

  async function start(wanted: PageOptions) {
    const { profile, bounds, fullScreen } = wanted
    const browser = await startInProfile(dataDir, profile, program, [
      ...switches,
      `--app=${blankUrl}`,
      ...(fullScreen ? ['--kiosk'] : []),
      ...(bounds
        ? [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`]
        : []),
    ])
    browsers.add(browser)
    browser.onExit(() => browsers.delete(browser))
    try {
      return { browser, page: await steerPage(browser, wanted) }
    } catch (error) {
      // The process is already running when steering fails; without this it would stay behind with
      // no window handle to close it.
      void browser.end()
      throw error
    }
  }

  async function open(options: PageOptions): Promise<HostWindow> {
    // A copy, because moveTo writes the new bounds into it: a browser started again after a crash
    // opens where the window was last put.
    const wanted = { ...options }
    const closed: (() => void)[] = []
    let crashes: number[] = []
    let isOpen = true
    let current = await start(wanted)

    const gone = () => {
      isOpen = false
      if (wanted.profile === 'main') main = null
      for (const hook of closed) hook()
    }
    const watch = () => {
      if (wanted.profile === 'main') main = current.page
      current.browser.onExit((crashed) => {
        if (ending) return
        const now = Date.now()
        // Crashes at 0, 20 and 40 seconds are each followed by a restart. A fourth at 50 makes
        // four within the minute and closes the window for good; at 61 the first would have
        // dropped out, and the window would come back.
        crashes = [...crashes, now].filter((at) => now - at < CRASHES.withinMs)
        if (!crashed || !isOpen || crashes.length > CRASHES.most) return gone()
        log.warn(`[window] ${wanted.title} : navigateur arrêté, rouvert`)
        start(wanted).then((anew) => {
          current = anew
          // The new process needs an exit listener of its own, and main must point to the new
          // page.
          watch()
        }, gone)
      })
    }
    watch()

    return {
      isOpen: () => isOpen,
      moveTo(bounds) {
        wanted.bounds = bounds
        return current.page.moveTo(bounds, wanted.fullScreen ?? false)
      },
      focus: () => current.page.focus(),
      close() {
        isOpen = false
        return current.browser.end()
      },
      onClosed: (hook) => void closed.push(hook),
    }
  }

  async function openUnseen({ url, allows, gone }: ScreenPage, screen: string): Promise<HostWindow> {
    const browser = await startInProfile(dataDir, undefined, program, [
      ...switches,
      '--headless=new',
      '--lang=en-US',
      `--auto-select-desktop-capture-source=${screen}`,
      // Nothing else would wake a page that nobody looks at.
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      blankUrl,
    ])
    browsers.add(browser)
    let isOpen = true
    const closed: (() => void)[] = []
    browser.onExit(() => {
      browsers.delete(browser)
      // After close() isOpen is already false, so gone isn't called; the closed hooks run either
      // way.
      if (isOpen) gone()
      isOpen = false
      for (const hook of closed) hook()
    })
    const close = () => {
      isOpen = false
      return browser.end()
    }
    const page = {
      url,
      title: 'ZoltRDP',
      allows,
      awake: false,
      tools: false,
      films: true,
      crashed: () => isOpen && gone(),
    }
    const steered = await steerPage(browser, page).catch(async (error) => {
      await close()
      throw error
    })
    return {
      ...steered,
      // Replaces the moveTo spread in above: a headless window has no place on the screen.
      moveTo: async () => {},
      isOpen: () => isOpen,
      close,
      onClosed: (hook) => void closed.push(hook),
    }
  }

  return {
    open,
    openUnseen,
    main: () => main,
    browsers: () => [...browsers],
    async closeAll() {
      // Must come before the browsers are ended, or an exit reported as a crash would open the
      // window again.
      ending = true
      await Promise.all([...browsers].map((browser) => browser.end()))
    },
  }
}
