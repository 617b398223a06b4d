/*
 * Wraps the bridge for the tablet, and the page's fetch with it. Calls pass through `invoke`,
 * which puts a readable text in place of a clock refusal, and incoming messages through `receive`,
 * which hands two channels to the native shell. Fetches to the cloud's host travel over the
 * bridge, others keep the page's own way. Outside the customer's window a clock check runs at the
 * start, every five seconds and on focus, and shows or hides an overlay.
 */
import type { Bridge } from './bridge'
import { type ClockProblem, clockTitle, hideClockOverlay, showClockOverlay } from './clock-overlay'
import { isCustomerDisplay } from './customer-display-window'

export interface TabletShell {
  port: number
  token: string
  /** The tablet's time zone, such as "Europe/Brussels". */
  timeZone: string
  openUrl(url: string): void
  installApk(path: string): void
  openDateSettings(): void
  askBluetooth(): unknown
  deviceStatus?(): unknown
}

const CHECK_MS = 5000

interface ClockStatus {
  fdmOn: boolean
  problem: ClockProblem | null
}

/** What the tablet adds to the way to the main process. */
export function startTablet(
  native: TabletShell,
  bridge: Bridge,
  page: Window & typeof globalThis = window,
): Bridge {
  const customerDisplay = isCustomerDisplay(page.location)

  // Asks for the status first and for the language only when there is a problem to show. An answer
  // without a problem, or none at all, takes the overlay away; a failed call leaves the screen as
  // it was.
  const checkClock = async (force = false) => {
    if (customerDisplay) return
    try {
      const status = (await bridge.invoke('zuvo:clock-status', [native.timeZone, force])) as ClockStatus
      if (!status?.problem) return hideClockOverlay(page.document)
      const language = await bridge.invoke('db:settings:get', ['app_language'])
      showClockOverlay(page.document, status.problem, language, {
        openSettings: () => native.openDateSettings(),
        checkAgain: () => void checkClock(true),
      })
    } catch {
      // The next check tells.
    }
  }

  const tablet: Bridge = {
    ...bridge,
    async invoke(channel, args) {
      // Without the permission the tablet's own printers stay hidden from the scan.
      if (channel === 'printer:scan') await native.askBluetooth()
      // From here on the untouched bridge is used, not `tablet`, so the questions below don't pass
      // through this method again.
      const answer = await bridge.invoke(channel, args)
      if (!isClockRefusal(answer)) return answer
      // Not awaited: the refusal goes back to the caller without waiting for the overlay.
      void checkClock(true)
      // A language that can't be read becomes null, so the caller still gets the refusal instead
      // of an unrelated error.
      const language = await bridge.invoke('db:settings:get', ['app_language']).catch(() => null)
      return { ...answer, message: clockTitle(language) }
    },
    receive(channel, args) {
      // Taken off its object, a method loses its `this`; `call` below gives `native` back to it. A
      // channel that isn't in this table yields undefined and goes on to the bridge.
      const toShell = { 'zuvo:install-apk': native.installApk, 'zuvo:open-url': native.openUrl }[channel]
      if (!toShell) return bridge.receive(channel, args)
      // In the customer's window these two channels end here and aren't passed on.
      if (!customerDisplay) toShell.call(native, String(args[0]))
    },
  }

  // Bound to its window, because browsers refuse a `fetch` called with another `this`.
  // `routeCloudFetch` keeps this function for whatever isn't the cloud's.
  page.fetch = routeCloudFetch(page.fetch.bind(page), bridge, page.location.href)
  if (!customerDisplay) {
    void checkClock(true)
    page.setInterval(() => void checkClock(), CHECK_MS)
    // Coming back to the page, for instance from the date settings, asks with `force` instead of
    // waiting for the next round.
    page.addEventListener('focus', () => void checkClock(true))
  }
  return tablet
}

/**
 * Recognises a refusal by the start of its message: "clock_timezone" counts, while null, plain
 * text and other messages pass unchanged.
 */
const isClockRefusal = (answer: unknown): answer is { message: string } =>
  typeof answer === 'object' &&
  answer !== null &&
  'message' in answer &&
  typeof answer.message === 'string' &&
  answer.message.startsWith('clock_')

interface CloudAnswer {
  status: number
  contentType: string | null
  body: string
}

/** The web view may not ask the back office itself; the main process asks for it. */
function routeCloudFetch(own: typeof fetch, bridge: Bridge, address: string): typeof fetch {
  let cloudHost: Promise<string> | undefined
  return async (input, init = {}) => {
    // A Request object gives null here and so goes to the page's own fetch.
    const url = typeof input === 'string' || input instanceof URL ? new URL(input, address) : null
    if (url?.protocol !== 'https:') return own(input, init)
    // The promise itself is kept, so fetches that start together share one question for the
    // cloud's address. If it fails, the field is emptied: this fetch goes the page's own way and
    // the next one asks again.
    cloudHost ??= bridge.invoke('cloud:primary-base', []).then((base) => new URL(String(base)).host)
    const host = await cloudHost.catch(() => {
      cloudHost = undefined
      return null
    })
    if (url.host !== host) return own(input, init)

    const request = {
      url: url.href,
      method: init.method ?? 'GET',
      headers: Object.fromEntries(new Headers(init.headers)),
      body: typeof init.body === 'string' ? init.body : undefined,
    }
    // A real fetch rejects with a TypeError when the network fails, and callers can treat a failed
    // call over the bridge the same way.
    const answer = (await bridge.invoke('zuvo:api-fetch', [request]).catch(() => {
      throw new TypeError('Failed to fetch')
    })) as CloudAnswer
    // An empty body becomes null, since `Response` throws when a status such as 204 comes with a
    // body, even an empty string.
    return new Response(answer.body || null, {
      status: answer.status,
      headers: answer.contentType ? { 'content-type': answer.contentType } : {},
    })
  }
}
