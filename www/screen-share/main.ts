import { createBridge } from '../shell/bridge'
import { pageKey } from '../shell/page-key'
import type { RoomKey } from './room'
import { type Status, shareScreen } from './share'

/** What the main process gives this page, and no other. */
interface Init extends RoomKey {
  ice: RTCIceServer[]
  screen: { width: number; height: number }
  input: boolean
}

const FRAMES = 15
const AGAIN_MS = 2000

const { invoke } = createBridge({ base: location.origin, token: pageKey() ?? '' })
const ask = () => invoke('rdphost:init', []) as Promise<Init | null>
const tell = (status: Status, detail?: string) =>
  void invoke('rdphost:status', [{ status, detail }]).catch(() => {})

async function film({ screen: { width, height } }: Init) {
  try {
    return await navigator.mediaDevices.getDisplayMedia({
      video: { width: { ideal: width }, height: { ideal: height }, frameRate: { max: FRAMES } },
      audio: false,
    })
  } catch (error) {
    throw new Error((error as Error).name === 'NotAllowedError' ? 'screen_refused' : String(error))
  }
}

async function run() {
  const first = await ask()
  if (!first) return
  tell('starting')
  const screen = await film(first)
  // The line may break; the session ends when the main process says so, and closes this page.
  for (let init: Init | null = first; init; init = await ask()) {
    const { room, password, signaling_url, ice } = init
    const inject = (event: unknown) => invoke('rdphost:inject', [event])
    await shareScreen({ room, password, signaling_url, ice, screen, inject, tell }).catch((error) =>
      tell('error', (error as Error).message),
    )
    await new Promise((next) => setTimeout(next, AGAIN_MS))
  }
}

run().catch((error) => tell('error', (error as Error).message))
