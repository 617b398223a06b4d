/*
 * Starts the till as a child process, with a demo shop around it unless a real back office is
 * named. After the options are checked, the update server comes before the build, which needs its
 * keys, and the devices before the back office, which writes down their certificate authority. The
 * till reports its address and token over IPC; connect then sets it up through its bridge and
 * brings its neighbours along. When the till exits, its exit handler either starts it again or
 * ends this process.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { createBridge } from '../www/shell/bridge'
import { startRelay } from './assistance/relay'
import { DEMO_TOKEN, startBackOffice } from './back-office/back-office'
import { GUEST_SOURCES, placeOrder, startGuests } from './back-office/guests'
import { DEMO_STAFF } from './back-office/shop'
import { TROUBLE_NAMES, troubleMaker } from './back-office/troubles'
import { build } from './build'
import { startDemoDevices } from './devices/demo'
import { isFiscalPrinter, startFiscalPrinter } from './devices/fiscal/demo'
import { startBelgium } from './fdm/demo'
import { becomeKitchenDisplay, startMoreDevices } from './more-devices'
import { offerServices } from './offer-services'
import { startPhone } from './phone/phone'
import { offerUpdate } from './updates/demo'

const { values } = parseArgs({
  options: {
    cloud: { type: 'string' },
    token: { type: 'string' },
    mode: { type: 'string' },
    data: { type: 'string' },
    tills: { type: 'string' },
    lan: { type: 'boolean' },
    country: { type: 'string' },
    dev: { type: 'boolean' },
    fiscal: { type: 'string' },
    update: { type: 'string' },
    technician: { type: 'boolean' },
    help: { type: 'boolean' },
  },
})
if (values.help) {
  console.log(`npm start -- [options]

  --data FOLDER               keeps the till's data there
  --cloud URL --token TOKEN   connects to a real back office instead of the demo shop
  --mode kds                  makes this device a kitchen display; the demo shop's opens beside the till

With the demo shop it can bring along:
  --country be                the shop in Belgium, with a fiscal data module that signs what it sells
  --fiscal k3f|epson          an Italian fiscal printer, beside the other devices
  --tills 2                   further tills of the same shop
  --lan                       lets phones on your network open the pages that are printed; otherwise only this machine does
  --update VERSION            a release that the till downloads and installs as soon as no order is open
  --technician                a page at which a technician asks to see and steer the till

What can be tried there:
  a waiter's phone            Special functions, Link phone: it shows the code that the phone's page asks for
  courses                     the kitchen button sends one course after the other
  how the till looks          Settings, Appearance: everybody has their own
  a shift service             Sara (103) sells once she has clocked in at the time clock`)
  process.exit(0)
}
// Compares whether each is given: one without the other ends here with code 2, both or neither
// pass.
if (Boolean(values.cloud) !== Boolean(values.token)) {
  console.error('--cloud URL and --token TOKEN belong together.')
  process.exit(2)
}
if (values.mode !== undefined && values.mode !== 'kds') {
  console.error('--mode is kds.')
  process.exit(2)
}
if (values.country !== undefined && values.country !== 'be') {
  console.error('--country is be.')
  process.exit(2)
}

const { fiscal } = values
if (fiscal !== undefined && !isFiscalPrinter(fiscal)) {
  console.error('--fiscal is k3f or epson.')
  process.exit(2)
}

// The demo shop and a real one never share a database.
const variant = fiscal ?? values.country
/**
 * A folder that is named wins. Otherwise --cloud gives data/till, --fiscal k3f gives data/demo-k3f
 * and --country be gives data/demo-be; the last two together give data/demo-k3f, since fiscal
 * comes first.
 */
const dataDir = resolve(
  values.data ?? (values.cloud ? 'data/till' : variant ? `data/demo-${variant}` : 'data/demo'),
)
mkdirSync(dataDir, { recursive: true, mode: 0o700 })
const update = values.update && !values.cloud ? await offerUpdate(values.update, dataDir) : null
if (!process.env.ZOLT_DEV_URL) {
  console.log('Building …')
  // Must be set before the build, which puts these keys into the till so that it accepts the
  // demo's release.
  if (update) process.env.ZOLTPOS_RELEASE_KEYS = update.keys
  await build()
}

/**
 * Looked up before the till runs, as the file may exist afterwards. It decides on the first
 * settings, the first sync and the services on offer.
 */
const isNew = !existsSync(`${dataDir}/zoltpos-data.db`)
const printer =
  fiscal && !values.cloud ? await startFiscalPrinter(fiscal, `${dataDir}/${fiscal}.json`) : undefined
const devices = values.cloud ? null : await startDemoDevices(printer)
/**
 * Needs the devices already started, because startDemoOffice reads their certificate authority.
 */
const office = values.cloud ? null : await startDemoOffice()
const belgium = office && values.country === 'be' ? await startBelgium(dataDir, office) : null
const address = values.cloud ?? office!.secureUrl
const token = values.token ?? DEMO_TOKEN
const relay = office && values.technician ? await startRelay(office.desk) : null
let version = process.env.ZOLTPOS_APP_VERSION
const env = {
  ZOLTPOS_API_URL: address,
  ZOLTPOS_API_BACKUP_URL: address,
  ...(office && { NODE_EXTRA_CA_CERTS: `${dataDir}/back-office.pem` }),
  // A demo isn't seen on the network of whoever tries it, unless they want phones to reach it.
  ...(office && !values.lan && { ZOLT_LAN_ADDRESS: '127.0.0.1' }),
}

/**
 * With the demo shop the display opens beside the till, so this till becomes one only at a real
 * back office.
 */
let wantsDisplay = values.mode === 'kds' && !office
/**
 * Asks the exit handler for a new till instead of the end of this process; it is reset there, so
 * one request restarts once.
 */
let again = false
devices?.show(`${dataDir}/devices-browser`)
if (isNew && office) offerServices(dataDir)
let till = startTill()
// The version and the flag are set before the kill, since the exit handler reads the flag and
// startTill puts the version into the environment. With --update 9.0.0 the next till is started as
// 9.0.0.
update?.onInstalled(() => {
  version = values.update
  again = true
  till.kill()
})
// Only passes the signal on: this process ends in the exit handler, once the till is gone. A till
// ended by a signal has no exit code, which gives 0.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => till.kill(signal))

function startTill(): ChildProcess {
  // Stdin is ignored because the lines typed at the terminal are read by this process; the ipc
  // channel carries the till's messages.
  const child = spawn(process.execPath, ['--enable-source-maps', 'dist/main.js'], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: {
      ...process.env,
      ...env,
      ZOLT_DATA_DIR: dataDir,
      ...update?.env,
      ...(version && { ZOLTPOS_APP_VERSION: version }),
    },
  })
  // Any message sets it. An exit with code 0 and no message before it is taken for a second start
  // of a till that is open.
  let opened = false
  child.on('message', (message: { base: string; token: string } | { relaunch: true }) => {
    opened = true
    if ('relaunch' in message) again = true
    else void connect(message)
  })
  child.on('exit', (code) => {
    if (code === 0 && !opened) console.log('This till is open already.')
    if (again) {
      again = false
      till = startTill()
      return
    }
    void office?.close()
    void devices?.close()
    void belgium?.close()
    process.exit(code ?? 0)
  })
  return child
}

/** The shop lives as long as the till's data, and whoever sits at this terminal speaks for it. */
async function startDemoOffice() {
  const office = await startBackOffice({
    file: `${dataDir}/back-office.db`,
    onKeyAsked: (code, device) =>
      console.log(`\n${device} asks for the key of its database. Type its code to approve it: ${code}\n`),
  })
  startGuests(office.change)
  const makeTrouble = troubleMaker(office)
  // A typed line is tried as a trouble first, then as a source of guests' orders, and last as the
  // code of a device that asks for its key.
  createInterface({ input: process.stdin }).on('line', (line) => {
    const typed = line.trim()
    const trouble = makeTrouble(typed)
    if (trouble) return console.log(trouble)
    const source = GUEST_SOURCES.find((each) => each === typed)
    if (source) office.change((shop) => void placeOrder(shop, source))
    else if (typed && office.approveKey(typed)) console.log('Approved: the till gets its key back.')
  })
  // Node reads NODE_EXTRA_CA_CERTS once, as a process starts, so all these authorities must be in
  // the one file before startTill runs.
  writeFileSync(
    `${dataDir}/back-office.pem`,
    `${office.authority}${devices!.authority}${update?.authority ?? ''}`,
  )
  const TERMINAL = 'module.viva_terminal'
  // The shop is kept in a file, so on a later start the module may be there already and must not
  // be added twice.
  if (!office.shop.modules.includes(TERMINAL)) office.change(({ modules }) => modules.push(TERMINAL))
  return office
}

/**
 * Runs whenever a till reports its address, after a relaunch too, so its steps must stand being
 * repeated.
 */
async function connect(where: { base: string; token: string }) {
  const { invoke } = createBridge(where)
  const recovery = (await invoke('db-recovery:status', [])) as { needed: boolean }
  // A till whose database needs recovery is left alone: no settings are written to it.
  if (recovery.needed) return
  // Written only when the token differs, so a till that is connected already keeps its settings.
  if ((await invoke('db:settings:get', ['pos_token'])) !== token) {
    await invoke('db:settings:set', ['device.api_url', address])
    await invoke('db:settings:set', ['pos_token', token])
  }
  if (isNew && office) {
    await invoke('db:settings:set', ['register_number', '1'])
    await invoke('db:settings:set', ['register_name', 'Till 1'])
  }
  if (isNew) await invoke('cloud:sync-now', [])
  if (wantsDisplay) {
    // Once: somebody at the display may make a till of it again.
    wantsDisplay = false
    await becomeKitchenDisplay(invoke)
  }
  await belgium?.connect(invoke)
  await devices?.connect(invoke)
  if (relay) await invoke('rdp:set-enabled', [true])
  if (office) sayWhoMaySignIn()
  if (relay) console.log(`A technician sits at ${relay.url} and may ask to see the till.\n`)
  if (devices) console.log(`What the till prints, and the card terminal: ${devices.url}\n`)
  if (office) await showNeighbours(invoke)
}

/**
 * Set once the first till has its neighbours; showNeighbours tells by it whether the other devices
 * were started already.
 */
let phone: Awaited<ReturnType<typeof startPhone>> | undefined
/** Who else is on the shop's network: other tills, a waiter's phone, guests. */
async function showNeighbours(invoke: ReturnType<typeof createBridge>['invoke']) {
  // Asked anew at each call, because a till that was started again may have another address.
  const tillUrl = async () => ((await invoke('net:info', [])) as { serverBaseUrl: string }).serverBaseUrl
  const connected = async (invoke: ReturnType<typeof createBridge>['invoke']) => {
    await belgium?.connect(invoke)
    await devices?.connect(invoke, false)
  }
  if (!phone) {
    const [tills, kitchenDisplay] = [Number(values.tills ?? 1), values.mode === 'kds']
    startMoreDevices({ tills, kitchenDisplay, dataDir, token, env, connected })
  }
  await phone?.close()
  phone = await startPhone(tillUrl, { lan: values.lan })
  console.log(`A waiter's phone: ${phone.url}\nGuests book at ${await tillUrl()}/book\n`)
}

function sayWhoMaySignIn() {
  const rows = DEMO_STAFF.map(({ code, pin, name, role }) => `  ${code}    ${pin}   ${name} (${role})`)
  console.log(
    `\nThe demo shop is open. Sign in with a code and its PIN:\n\n  code   PIN\n${rows.join('\n')}\n\n` +
      `Guests order by themselves now and then, or as soon as you type: ${GUEST_SOURCES.join(', ')}\n` +
      `The line to the back office fails as you type: ${TROUBLE_NAMES.join(', ')}; ok mends it\n`,
  )
}
