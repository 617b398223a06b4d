import type { Stop } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Outbox } from '@zoltpos/till/cloud'
import type { Till } from '@zoltpos/till/till'
import { beginPass, isLineCut } from '../line/delivery'
import { getFloorDirty } from '../shop/floor'
import { floorSync } from '../shop/floor-sync'
import { getOutboundPending, type OutboundPending } from './pending'
import { EXCHANGES, QUEUES } from './queues'

// The floor plan goes on its own: the newer of two plans wins, and a pass knows only this till's.
const { floor, ...inPass } = QUEUES
const PASS = Object.values(inPass).flat()
const ON_REQUEST = [...PASS, ...floor, ...EXCHANGES]

async function sendQueue(till: Till, { name, send }: (typeof ON_REQUEST)[number], immediate: boolean) {
  try {
    await send(till, immediate)
  } catch (error) {
    till.log.error(`[cloud] ${name} flush error:`, error)
  }
}

async function flushOnce(till: Till, immediate: boolean) {
  if (!till.cloud.token()) return
  beginPass(till)
  for (const queue of PASS) {
    await sendQueue(till, queue, immediate)
    // Each of the others would wait as long to find nobody.
    if (isLineCut(till)) return
  }
}

interface Passes {
  running: Promise<void> | null
  /** Asked for while one runs; it may have passed the row that was just written. */
  next: Promise<void> | null
  nextImmediate: boolean
}
const passesOf = perTill<Passes>(() => ({ running: null, next: null, nextImmediate: false }))

/** One pass over every queue towards the back office, never two at once. `immediate` tries rested rows again. */
export function flushOutbound(till: Till, immediate: boolean): Promise<void> {
  const passes = passesOf(till)
  if (!passes.running) {
    passes.running = flushOnce(till, immediate).finally(() => {
      passes.running = null
    })
    return passes.running
  }
  passes.nextImmediate ||= immediate
  passes.next ??= passes.running.then(() => {
    const again = passes.nextImmediate
    passes.next = null
    passes.nextImmediate = false
    return flushOutbound(till, again)
  })
  return passes.next
}

/** Sends one queue now, as `createCloud` asks for it; nobody waits. */
export function flushOutbox(till: Till, outbox: Outbox): void {
  const queue = ON_REQUEST.find((each) => each.outbox === outbox)
  if (queue && till.cloud.token()) void sendQueue(till, queue, false)
}

/** Passes 2 s after start, on every return of the network and every 60 s. */
export function startOutbound(till: Till): Stop {
  const { clock, cloud, log } = till
  const stops = [
    clock.after(2_000, () => void flushOutbound(till, true)),
    clock.every(60_000, () => void flushOutbound(till, false)),
    cloud.onOnlineChange((online) => {
      if (!online) return
      log.info('[cloud] réseau revenu → drainage immédiat de la file sortante')
      void flushOutbound(till, true)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Sends until nothing waits or nothing moves any more; a local reset needs it. */
export async function drainAllOutboxes(
  till: Till,
): Promise<{ online: boolean; pending: Omit<OutboundPending, 'total'>; total: number }> {
  const { db, cloud } = till
  const answer = (online: boolean) => {
    const { total, ...pending } = getOutboundPending(db)
    return { online, pending, total }
  }
  // What is left belongs to the first shop; the new one isn't asked.
  if (cloud.shopFault() === 'other_shop') return answer(true)
  if (!cloud.token() || !(await cloud.reachable())) return answer(false)
  let before = Number.POSITIVE_INFINITY
  for (let cycle = 0; cycle < 6; cycle++) {
    await flushOutbound(till, true)
    if (getFloorDirty(db))
      await floorSync(till).catch((error) => till.log.error('[floor] sync error:', error))
    const { total } = getOutboundPending(db)
    if (total === 0 || total >= before) break
    before = total
  }
  return answer(await cloud.reachable())
}

/** Before its tables are emptied the till takes its leave. Answers whether the back office took note. */
export const retirePosOnCloud = async ({ cloud }: Pick<Till, 'cloud'>): Promise<boolean> =>
  (
    await cloud.request({
      method: 'POST',
      path: '/api/pos/retire',
      body: { reason: 'reset' },
      timeoutMs: 8_000,
    })
  ).ok
