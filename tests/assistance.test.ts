/*
 * Runs a whole remote assistance session with real browsers: a technician's page at a local relay,
 * and a page of the till that films the screen. start wires the till, its back office, the relay
 * and the bridge together, with an input layer that records instead of acting. The test then
 * follows one request from asking through approval, picture, mouse and keyboard to the end. The
 * till's clock moves by hand while the browsers run in real time, so the test mixes clock steps
 * with polling.
 */
import type { InputLayer } from '@zoltpos/remote-assistance/input'
import { memoryLog } from '@zoltpos/runtime/log'
import { type Browser, chromium, type Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { assistanceChannels } from '../backend/assistance/channels'
import { buildAssistance } from '../backend/assistance/start'
import { startBridge } from '../backend/ipc/bridge'
import { createRegistry } from '../backend/ipc/registry'
import { findBrowser } from '../backend/shell/browser'
import type { Host } from '../backend/shell/host'
import { servePages } from '../backend/shell/pages'
import { browserWindows } from '../backend/shell/windows'
import type { Boot } from '../backend/start/running'
import { startRelay } from '../tools/assistance/relay'
import { startConnected } from '../tools/back-office/testing'
import { newDataDir } from './till'

// The two sides meet on this machine, even one without a network.
const SWITCHES = ['--no-sandbox', '--allow-loopback-in-peer-connection']
const TECHNICIAN = { permissions: ['camera'] }

/** What the till's screen shows here: the browser's own test picture, most of it green. */
const GREEN_SCREEN = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']

let browser: Browser
beforeAll(async () => {
  // Serves the technician alone; the till's pages open in browsers of their own through
  // browserWindows. The function returned below is run by vitest as the teardown.
  browser = await chromium.launch({ executablePath: findBrowser()!, args: SWITCHES })
  return () => browser.close()
})

/** A till with a screen to film, its back office, and a technician at the relay's page. */
async function start() {
  const { office, till } = await startConnected()
  const relay = await startRelay(office.desk)
  const log = memoryLog()
  const registry = createRegistry(log)
  // The sender that call uses for the interface. Pages admitted by the bridge get a sender of
  // their own, which lets the channels tell the filming page from this one.
  const context = { sender: { id: 1 }, senderFrame: { url: '' } }
  const pages = servePages('dist/www')
  // Port 0 lets the system pick a free port, so guestPage has to ask the bridge for the real one.
  const bridge = await startBridge({ registry, log, port: 0, token: 'main', context, otherwise: pages })
  const did: unknown[][] = []
  const input: InputLayer = {
    // Moves are stored with a leading 'move', buttons and keys as they come, so a click reads
    // ['left', 'down'], ['left', 'up'].
    move: async (...to) => void did.push(['move', ...to]),
    button: async (...pressed) => void did.push(pressed),
    scroll: async () => {},
    key: async (...pressed) => void did.push(pressed),
  }
  const windows = browserWindows({
    program: findBrowser()!,
    dataDir: newDataDir(),
    blankUrl: 'about:blank',
    switches: [...SWITCHES, ...GREEN_SCREEN],
    log,
  })
  const host = {
    platform: 'linux',
    // The tiny screen keeps the sums easy: the middle of the picture must arrive as 5, 5 whatever
    // size the video has on the page.
    displays: async () => [{ id: 1, primary: true, bounds: { x: 0, y: 0, width: 10, height: 10 } }],
    input: () => input,
    openScreenPage: (page) => windows.openUnseen(page, 'Entire screen'),
  } as Partial<Host>
  // The key travels in the fragment of the address, which a browser does not send along with its
  // request for the page.
  const guestPage: Boot['guestPage'] = (path, channels) => {
    const { token, context, leave } = bridge.admit(channels)
    return {
      url: `http://127.0.0.1:${bridge.port()}/${path}#key=${token}`,
      senderId: context.sender.id,
      leave,
    }
  }
  const built = buildAssistance(till, { host, guestPage, run: async () => null } as unknown as Boot)
  registry.register(assistanceChannels({ ...built, registry }))
  const technician = await browser.newPage(TECHNICIAN)
  await technician.goto(relay.url)
  onTestFinished(async () => {
    // Assistance stops first, while the bridge and the relay that it works through are still
    // there.
    built.assistance.stop()
    await Promise.all([windows.closeAll(), technician.close()])
    bridge.close()
    await relay.close()
  })
  const call = async (name: string, ...args: unknown[]) => {
    const answer = await registry.invoke(name, args, context)
    if (!answer.ok) throw new Error(answer.error)
    return answer.result
  }
  return { ...built, till, call, did, technician, windows }
}

const colourSeen = (technician: Page) =>
  technician.evaluate(() => {
    const video = document.querySelector('video')!
    // The width is 0 until the video has a picture, which tells 'nothing' from a picture of the
    // wrong colour.
    if (!video.videoWidth) return 'nothing'
    const paint = document.createElement('canvas').getContext('2d')!
    paint.drawImage(video, 0, 0)
    const [red = 0, green = 0] = paint.getImageData(9, 9, 1, 1).data
    // The limits leave room for what video compression does to a colour. Yellow, with red and
    // green both at 255, fails on red and counts as 'other'.
    return green > 200 && red < 60 ? 'green' : 'other'
  })

test('a technician asks, is let in, sees the screen and acts on it, and is cut off at once', async () => {
  const { call, till, did, technician, windows } = await start()
  await call('rdp:set-enabled', true)
  await technician.getByRole('button').click()
  await technician.getByText('Waiting for the shop’s answer').waitFor()
  // Moves the till's own timers on so that it can learn of the request; the poll below then waits
  // in real time for the answer to arrive.
  await till.clock.advance(5000)
  const state = () => call('rdp:status') as Promise<{ requests: { id: string }[]; host: { status: string } }>
  await expect.poll(async () => (await state()).requests.length).toBe(1)
  // Before the approval no picture may reach the technician.
  expect(await colourSeen(technician)).toBe('nothing')

  const [request] = (await state()).requests
  await call('rdp:decide', { id: request!.id, decision: 'approve_once', staffName: 'Ada' })
  await expect.poll(() => colourSeen(technician)).toBe('green')
  expect((await state()).host).toEqual({ status: 'connected', detail: null, input: true })

  // Only the page that films gets the room's password, not the interface.
  expect(await call('rdphost:init')).toBeNull()
  expect(await call('rdphost:inject', { type: 'mouse_down' })).toBe(false)

  const video = technician.locator('video')
  const { width, height } = (await video.boundingBox())!
  await video.click({ position: { x: width / 2, y: height / 2 } })
  await technician.keyboard.press('a')
  // Input crosses the connection on its own time. Once the last key event is in, the earlier ones
  // can be compared in order.
  await expect.poll(() => did.at(-1)).toEqual(['a', 'up'])
  // Looked for anywhere in the list, since the number of moves is not fixed.
  expect(did).toContainEqual(['move', 5, 5])
  expect(did.slice(-4)).toEqual([
    ['left', 'down'],
    ['left', 'up'],
    ['a', 'down'],
    ['a', 'up'],
  ])

  await call('rdp:end-session', { staffName: 'Ada' })
  // An empty list means that the browser with the filming page is gone, not merely that the
  // picture stopped.
  await expect.poll(() => windows.browsers()).toEqual([])
  await technician.getByText('The session has ended').waitFor()
  expect(await colourSeen(technician)).toBe('nothing')
  // A further minute of till time shows that no timer opens the filming page again.
  await till.clock.advance(60_000)
  expect(windows.browsers()).toEqual([])
})
