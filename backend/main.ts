import { createHash, randomBytes } from 'node:crypto'
import { accessSync, constants, mkdirSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { claimFolder } from '@zoltpos/local-db/file/claim'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { localStamp } from '@zoltpos/pos-core/time'
import { consoleLog as log } from '@zoltpos/runtime/log'
import { version as release } from '../package.json'
import { createClockGuard } from './device/clock-guard'
import { idleDir } from './device/folders'
import { allowEveryEncoding } from './device/text-decoding'
import { type BridgeOptions, type BridgeServer, startBridge } from './ipc/bridge'
import { createRegistry } from './ipc/registry'
import { desktopHost } from './shell/desktop'
import { filmOf, serveFilm } from './shell/films'
import type { Host } from './shell/host'
import { claimInstance, claimInTime } from './shell/instance'
import { OPENING_PAGE } from './shell/message-page'
import { servePages } from './shell/pages'
import { run } from './shell/run'
import { tabletChannels, tabletHost, withNativePrinters } from './shell/tablet'
import { primaryBase } from './start/addresses'
import { showFatalError, startTill } from './start/sequence'
import { browserSwitches } from './windows/display-prefs'
import { createMainWindow } from './windows/main-window'
import { findDeepLink, openRemoteCaisse } from './windows/remote-till'

const env = process.env
const args = process.argv.slice(2)
const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const registry = createRegistry(log)
const isTablet = env.ZOLT_BRIDGE_PORT !== undefined || env.ZOLT_BRIDGE_TOKEN !== undefined
const clockGuard = createClockGuard({
  env,
  setsZone: !isTablet,
  serverDate: async () => {
    const answer = await fetch(`${await backOffice()}/api/health`, {
      method: 'HEAD',
      signal: AbortSignal.timeout(5000),
    })
    return answer.headers.get('date')
  },
})
const version = env.ZOLTPOS_APP_VERSION ?? release
const packaged = env.ZOLT_DEV !== '1'

// Nobody may lose a sale because some background work forgot to catch its failure.
process.on('unhandledRejection', (error) => log.error('[boot] unhandled:', error))

const fixedContext = (url: string) => ({ sender: { id: 1 }, senderFrame: { url } })

/** A shop may have an address of its own, which its open database tells. */
async function backOffice(): Promise<string> {
  const channel = 'cloud:primary-base'
  const answer = registry.has(channel) ? await registry.invoke(channel, [], fixedContext('/')) : null
  return answer?.ok ? String(answer.result) : primaryBase(env)
}

interface Shell {
  host: Host
  bridge: BridgeServer
  /** Where the pages lie. */
  base: string
  pageUrl(route?: string): string
}

/** The tablet's own shell shows the interface and calls over the port and token that it chose. */
async function onTablet(): Promise<Shell> {
  // 0 takes any free one, which the first lines of the log name.
  const port = Number(env.ZOLT_BRIDGE_PORT || Number.NaN)
  const token = env.ZOLT_BRIDGE_TOKEN
  if (Number.isNaN(port) || !token) throw new Error('ZOLT_BRIDGE_PORT / ZOLT_BRIDGE_TOKEN manquants')
  allowEveryEncoding()
  const origin = env.ZOLT_ASSET_ORIGIN ?? 'https://app.zoltpos.example'
  const bridge = await startBridge({
    registry,
    log,
    port,
    token,
    origin,
    context: fixedContext(`${origin}/`),
    otherwise: (request, reply) => serveFilm(idleDir(host), request, reply),
  })
  const host = tabletHost({ env, log, broadcast: (channel, args) => bridge.broadcast(channel, args) })
  makeDataFolder(host.dataDir)
  // The process that the shell has just ended may still write.
  await claimInTime(() => claimFolder(host.dataDir, env.ZOLT_NATIVE_DIR))
  const belgianModuleOn = async () => {
    // Not there yet while the till starts, and never in recovery.
    if (!registry.has('db:settings:get')) return false
    const answer = await registry.invoke('db:settings:get', ['fdm.sce_enabled'], fixedContext(origin))
    return answer.ok && answer.result === '1'
  }
  registry.wrap('printer:scan', (scan) => withNativePrinters(host.dataDir, scan))
  const apiHost = async () => new URL(await backOffice()).host
  registry.register(tabletChannels({ host, clock: clockGuard, apiHost, belgianModuleOn }))
  log.info(`[zuvo] ${process.version} ${env.TZ ?? ''} ${localStamp(Date.now())}`)
  return { host, bridge, base: origin, pageUrl: (route = '') => `${origin}/${route}` }
}

/** Here the main process serves the interface itself, on an address that only this machine reaches. */
async function onDesktop(): Promise<Shell | null> {
  const dataDir = dataFolder()
  makeDataFolder(dataDir)
  const instance = await claimInstance(dataDir, process.platform, args)
  if (!instance) return null

  const token = randomBytes(32).toString('base64url')
  const pages = servePages(env.ZOLT_WWW_DIR ?? here('./www'))
  const otherwise = (request: IncomingMessage, reply: ServerResponse) => {
    if (filmOf(request)) return serveFilm(idleDir({ dataDir }), request, reply)
    if (request.url !== '/opening') return pages(request, reply)
    reply.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(OPENING_PAGE)
  }
  const bridge = await startOnOwnPort(dataDir, {
    registry,
    log,
    token,
    context: fixedContext('/'),
    otherwise,
  })
  const own = `http://127.0.0.1:${bridge.port()}`
  const base = env.ZOLT_DEV_URL ?? own
  const hidden = !packaged && env.ZOLTPOS_E2E_HIDDEN === '1'
  const host = desktopHost({
    dataDir,
    version,
    packaged,
    instance,
    run,
    log,
    hidden,
    blankUrl: `${own}/opening`,
    switches: browserSwitches({ dataDir, platform: process.platform, env, hidden, packaged }),
  })
  const pageUrl = (route?: string) => `${base}/#key=${token}${route ? `&route=${route}` : ''}`
  // Whoever started this process may talk to it, as `npm start` does.
  process.send?.({ base: own, token })
  return { host, bridge, base, pageUrl }
}

function dataFolder() {
  const given = args.find((arg) => arg.startsWith('--data='))?.slice('--data='.length)
  if (given || env.ZOLT_DATA_DIR) return given || env.ZOLT_DATA_DIR!
  if (process.platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData/Roaming'), 'ZoltPOS')
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/ZoltPOS')
  return join(env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'ZoltPOS')
}

function makeDataFolder(path: string) {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 })
    accessSync(path, constants.W_OK)
  } catch (error) {
    throw new Error(`the till cannot keep its data in ${path}: ${messageOf(error)}`)
  }
}

const PORTS = { first: 21_000, count: 10_000 }

/**
 * The browser keeps what a page remembers (its language, who is logged in) by address, port included: a till comes
 * back to the same port as long as nobody else has taken it.
 */
async function startOnOwnPort(dataDir: string, options: Omit<BridgeOptions, 'port'>): Promise<BridgeServer> {
  const own = PORTS.first + (createHash('sha256').update(dataDir).digest().readUInt32BE() % PORTS.count)
  const ports = env.ZOLT_DEV_PORT ? [Number(env.ZOLT_DEV_PORT)] : [own, own + 1, own + 2, 0]
  for (const port of ports.slice(0, -1)) {
    const bridge = await startBridge({ ...options, port }).catch((error) => {
      if (error.code !== 'EADDRINUSE') throw error
    })
    if (bridge) return bridge
  }
  return startBridge({ ...options, port: ports.at(-1)! })
}

const shell = await (isTablet ? onTablet() : onDesktop()).catch((error) => {
  log.error(`[boot] ${messageOf(error)}`)
  process.exit(1)
})
// The till that already runs has taken the command line.
if (!shell) process.exit(0)

const { host, bridge, base, pageUrl } = shell
const mainWindow = createMainWindow(host, pageUrl())
void host.registerScheme('zoltpos').catch((error) => log.warn('[boot] zoltpos:', error))
host.onSecondStart((given) => {
  const link = findDeepLink(given)
  void (link ? openRemoteCaisse(host, log, link) : mainWindow.activate().catch(() => {}))
})
host.onAllWindowsClosed(() => {
  if (host.platform !== 'darwin') host.quit()
})

try {
  const till = await startTill({
    host,
    registry,
    env,
    run,
    log,
    mainWindow,
    clockGuard,
    pageUrl,
    guestPage(path, channels) {
      const { token, context, leave } = bridge.admit(channels)
      return { url: `${base}/${path}#key=${token}`, senderId: context.sender.id, leave }
    },
    events: { emit: (name, ...args) => bridge.broadcast(name, args) },
    copyWorker: new URL('./backup-worker.js', import.meta.url),
    factsReader: new URL('./facts-reader.js', import.meta.url),
  })
  // Whoever copies the file of a till that has ended has all of it, and may put it back.
  process.once('exit', () => till?.db.close())
} catch (error) {
  await showFatalError(host, log, error)
}
