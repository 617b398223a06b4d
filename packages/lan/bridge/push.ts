/*
 * Finds the tills of the shop that lag behind and sends them the catalogue, an offer of a new
 * version, or both. The loop calls helpPeers, which refreshes the newest release, scans, and then
 * pushes or asks the cashier. pushToPeers scans again within its turn before it sends anything.
 * The bridge memory links the rounds: it holds the release, the installer that others may fetch
 * and the revision each till was sent. The last two functions are the receiving side of a
 * catalogue.
 */
import { endQuestion, openQuestion, type Question } from '@zoltpos/cloud-sync/line/question'
import { applyCloudSnapshot, pullCloudSnapshot } from '@zoltpos/cloud-sync/pull/snapshot'
import type { OutdatedPeer } from '@zoltpos/pos-core/events'
import { type Fields, isRecord, numberOr, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isNewer } from '@zoltpos/pos-core/versions'
import { startLoop } from '@zoltpos/runtime/loop'
import { inTurn } from '@zoltpos/runtime/memory'
import { askForState } from '../peers/poll'
import { dataRevision } from '../peers/state'
import { ensureInstaller, refreshLatest } from './installer'
import { type BridgeTill, bridgeMemory } from './memory'

const SECOND = 1000

type Found = OutdatedPeer & { id: string }

/**
 * Asks the listed tills at the same time, so one that hangs costs two seconds in total. A till
 * without an answer is left out of this round.
 */
export async function scanOutdatedPeers(till: BridgeTill): Promise<Found[]> {
  const { cloud, settings, peers, updates } = till
  if (!cloud.online()) return []
  const { latest: release, sent } = bridgeMemory(till)
  // Until a release is known, the bridge's own version is the measure.
  const latest = release?.version || updates.platform.appVersion
  const revision = dataRevision(settings)
  const found = await Promise.all(
    peers.list().map(async ({ id, url }) => {
      const state = (await askForState(peers.ask, [url], { timeoutMs: 2 * SECOND }))?.state
      if (!state) return null
      const version = textOf(state.version)
      const appOutdated = version !== '' && isNewer(latest, version)
      // A till has to say outright that it is offline; one that doesn't mention it can fetch its
      // catalogue itself.
      const isBehind = state.online === false && revision !== '' && state.data_rev !== revision
      const dataOutdated = isBehind && sent.get(id) !== revision
      if (!appOutdated && !dataOutdated) return null
      return {
        id,
        url,
        pos_name: textOf(state.pos_name) || 'Caisse',
        register_name: textOf(state.register_name),
        register_number: numberOr(state.register_number, null),
        version,
        latest,
        appOutdated,
        dataOutdated,
      }
    }),
  )
  return found.filter((peer) => peer !== null)
}

interface Pushed {
  /** Tills that took the catalogue, and tills that took the offer of a new version. */
  data: number
  app: number
  total: number
}

/** One push at a time: two would download the same installer into the same file. */
export const pushToPeers = (
  till: BridgeTill,
  selection?: readonly { url: string }[] | null,
): Promise<Pushed> =>
  inTurn(till, 'bridge', async () => {
    // No selection means everyone; an empty one means nobody. It can only narrow the fresh scan,
    // so a till that has caught up since the cashier saw the list is not sent anything.
    const chosen = Array.isArray(selection) ? new Set(selection.map(({ url }) => url)) : null
    const peers = (await scanOutdatedPeers(till)).filter(({ url }) => !chosen || chosen.has(url))
    const pushed = { data: 0, app: 0, total: peers.length }
    const behind = peers.filter(({ dataOutdated }) => dataOutdated)
    // A till may be in both lists but counts once: one that lacks both gives data 1, app 1, total
    // 1 when it takes them.
    const old = peers.filter(({ appOutdated }) => appOutdated)
    if (behind.length > 0) pushed.data = await sendCatalogue(till, behind)
    if (old.length > 0) pushed.app = await offerInstaller(till, old)
    return pushed
  })

async function sendCatalogue(till: BridgeTill, peers: Found[]) {
  if (!till.cloud.token()) return 0
  // Read before the back office is asked. If the revision moves on meanwhile, the older one is
  // noted as sent, and the next round sends again.
  const revision = dataRevision(till.settings)
  const send = (url: string, body: object, timeoutMs: number) =>
    till.peers.ask(`${url}/peer/apply-catalog`, { body, timeoutMs })
  // Each hears of it before the back office is asked: what is changed there from now on is newer than the answer.
  const announced = await Promise.all(
    peers.map(async (peer) => ({ ...peer, question: (await send(peer.url, {}, 2 * SECOND))?.question })),
  )
  const snapshot = await pullCloudSnapshot(till, null)
  // The questions opened above stay open then, until the other tills end them by their own timer.
  if (snapshot.ok !== true) return 0
  const shared = stripRegisterSpecific(snapshot)
  let taken = 0
  for (const { id, url, question } of announced) {
    // A till that doesn't confirm isn't noted as sent, so a later round tries it again.
    if (!(await send(url, { ...shared, question }, 60 * SECOND))) continue
    bridgeMemory(till).sent.set(id, revision)
    taken++
  }
  return taken
}

async function offerInstaller(till: BridgeTill, peers: Found[]) {
  const { log, updates, lan } = till
  // A failed download costs the offer, not the round: what was counted for the catalogue is still
  // returned.
  const installer = await ensureInstaller(till).catch((error) => {
    log.warn('[bridge] installeur non relayé :', messageOf(error))
    return null
  })
  // Set before the first offer goes out, because a till that accepts starts fetching at once. A
  // null withdraws the earlier installer.
  bridgeMemory(till).published = installer
  const port = lan.port()
  if (!installer || !port) return 0
  const { version, sha256, size, signed } = installer
  const body = {
    version,
    sha256,
    size,
    port,
    channel: updates.channel,
    release_signature: signed?.sig,
    release_key_id: signed?.keyId,
  }
  let taken = 0
  for (const { url } of peers) {
    const answer = await till.peers.ask(`${url}/peer/apply-update`, { body, timeoutMs: 15 * SECOND })
    if (answer?.accepted === true) taken++
  }
  return taken
}

const OF_ONE_REGISTER = ['fiscal_config', 'idle_config', 'idle_scope', 'printer_config']
/** Settings of one device, by its id, and what tills know of each other. */
const OF_ONE_DEVICE = /^(pos\.[0-9a-f-]{36}\.|peer\.)/i

/**
 * Used on both sides, before sending and before applying. The settings are replaced on a copy, so
 * the snapshot passed in stays as it was.
 */
export function stripRegisterSpecific(snapshot: Fields): Fields {
  const shared = Object.entries(snapshot).filter(([name]) => !OF_ONE_REGISTER.includes(name))
  const copy: Fields = Object.fromEntries(shared)
  if (isRecord(copy.settings)) {
    copy.settings = Object.fromEntries(
      Object.entries(copy.settings).filter(([key]) => !OF_ONE_DEVICE.test(key)),
    )
  }
  return copy
}

/** Looks for such tills; by the shop's choice it helps them at once, asks first, or leaves them alone. */
export const startBridgeLoop = (till: BridgeTill) =>
  startLoop({ name: 'bridge', firstMs: 30 * SECOND, everyMs: 30 * SECOND, step: () => helpPeers(till) }, till)

export async function helpPeers(till: BridgeTill) {
  const mode = till.settings.text('bridge.mode') || 'ask'
  if (!till.cloud.online() || mode === 'never' || till.peers.list().length === 0) return
  // Comes before the scan, which compares versions with what is stored here.
  await refreshLatest(till)
  const outdated = await scanOutdatedPeers(till)
  if (outdated.length === 0) return
  if (mode === 'always') return void (await pushToPeers(till, outdated))
  const memory = bridgeMemory(till)
  if (memory.asked) return
  memory.asked = true
  till.events.emit('bridge:outdated', outdated)
}

/**
 * Ten minutes, for a question whose catalogue never comes.
 */
const MOST_PATIENCE_MS = 10 * 60 * SECOND

/** Another till is about to ask the back office for this one. */
export function awaitPeerCatalogue(till: BridgeTill): Question {
  const question = openQuestion(till)
  till.clock.after(MOST_PATIENCE_MS, () => endQuestion(till, question))
  return question
}

/** Another till's catalogue, for one that can't reach the back office. */
export async function applyPeerCatalogue(till: BridgeTill, { question, ...snapshot }: Fields) {
  // The question's number is taken out of the snapshot, so it isn't applied as a part of it.
  const asked = numberOr(question, undefined)
  await applyCloudSnapshot(till, stripRegisterSpecific(snapshot), { fromPeer: true, question: asked })
  // Reached only when applying succeeded; otherwise the timer from awaitPeerCatalogue ends the
  // question.
  if (asked !== undefined) endQuestion(till, asked)
}
