import { k3fLink } from '@zoltpos/escpos/k3f/link'
import { releaseDisplay, showDisplay } from '@zoltpos/escpos/k3f/printer'
import { type Fields, isRecord } from '@zoltpos/pos-core/fields'
import { perTill } from '@zoltpos/runtime/memory'
import { readItConfig } from './config'
import { poleLines } from './pole-lines'
import type { RtTill } from './service'

const poles = perTill(() => ({
  state: {} as Fields,
  /** A send is due, so later pushes only change what it will show. */
  isDue: false,
  isSending: false,
  /** The printer itself writes on its display. */
  isReleased: true,
}))

const BURST_MS = 400
// A printer that is away must not keep the next document waiting.
const PATIENCE_MS = 3000

/** Shows on the printer's pole what the customer display shows. Nobody waits for it, and nobody misses it. */
export function pushPoleDisplay(till: RtTill, state: unknown) {
  if (!isRecord(state)) return
  const pole = poles(till)
  pole.state = { ...pole.state, ...state }
  schedulePole(till)
}

function schedulePole(till: RtTill) {
  const pole = poles(till)
  if (pole.isDue || pole.isSending) return
  pole.isDue = true
  till.clock.after(BURST_MS, async () => {
    const taken = pole.state
    pole.isDue = false
    pole.isSending = true
    await send(till, taken).catch(() => {})
    pole.isSending = false
    if (pole.state !== taken) schedulePole(till)
  })
}

async function send(till: RtTill, state: Fields) {
  const { rtEnabled, protocol, host, port } = readItConfig(till.settings)
  const lines = poleLines(state)
  if (!rtEnabled || protocol !== 'custom_k3f' || !host || !lines) return
  const pole = poles(till)
  const link = k3fLink({ host, port, timeoutMs: PATIENCE_MS }, till)
  if (lines !== 'release') {
    await showDisplay(link, ...lines)
    pole.isReleased = false
  } else if (!pole.isReleased) {
    await releaseDisplay(link)
    pole.isReleased = true
  }
}
