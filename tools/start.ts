import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'
import { createBridge } from '../www/shell/bridge'
import { DEMO_TOKEN, startBackOffice } from './back-office/back-office'
import { DEMO_STAFF } from './back-office/shop'
import { build } from './build'
import { startDemoDevices } from './devices/demo'

const { values } = parseArgs({
  options: {
    cloud: { type: 'string' },
    token: { type: 'string' },
    data: { type: 'string' },
    dev: { type: 'boolean' },
  },
})
if (Boolean(values.cloud) !== Boolean(values.token)) {
  console.error('--cloud URL and --token TOKEN belong together.')
  process.exit(2)
}

if (!process.env.ZOLT_DEV_URL) {
  console.log('Building …')
  await build()
}

// The demo shop and a real one never share a database.
const dataDir = resolve(values.data ?? (values.cloud ? 'data/till' : 'data/demo'))
mkdirSync(dataDir, { recursive: true, mode: 0o700 })
const isNew = !existsSync(`${dataDir}/zoltpos-data.db`)
const devices = values.cloud ? null : await startDemoDevices()
const office = values.cloud ? null : await startDemoOffice()
const address = values.cloud ?? office!.secureUrl
const token = values.token ?? DEMO_TOKEN

let till = startTill()
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => till.kill(signal))

function startTill(): ChildProcess {
  const authority = office && { NODE_EXTRA_CA_CERTS: `${dataDir}/back-office.pem` }
  const child = spawn(process.execPath, ['--enable-source-maps', 'dist/main.js'], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    env: {
      ...process.env,
      ZOLT_DATA_DIR: dataDir,
      ZOLTPOS_API_URL: address,
      ZOLTPOS_API_BACKUP_URL: address,
      ...authority,
    },
  })
  let again = false
  child.on('message', (message: { base: string; token: string } | { relaunch: true }) => {
    if ('relaunch' in message) again = true
    else void connect(message)
  })
  child.on('exit', (code) => {
    if (again) {
      till = startTill()
      return
    }
    void office?.close()
    void devices?.close()
    process.exit(code ?? 0)
  })
  return child
}

/** The shop lives as long as the till's data, and whoever sits at this terminal speaks for it. */
async function startDemoOffice() {
  const office = await startBackOffice({
    file: `${dataDir}/back-office.json`,
    onKeyAsked(code, device) {
      console.log(`\n${device} asks for the key of its database. Type its code to approve it: ${code}\n`)
      const terminal = createInterface({ input: process.stdin })
      terminal.on('line', (typed) => {
        if (!office.approveKey(typed.trim())) return
        console.log('Approved: the till gets its key back.')
        terminal.close()
      })
    },
  })
  writeFileSync(`${dataDir}/back-office.pem`, `${office.authority}${devices!.authority}`)
  const TERMINAL = 'module.viva_terminal'
  if (!office.shop.modules.includes(TERMINAL)) office.change(({ modules }) => modules.push(TERMINAL))
  return office
}

async function connect(where: { base: string; token: string }) {
  const { invoke } = createBridge(where)
  const recovery = (await invoke('db-recovery:status', [])) as { needed: boolean }
  if (recovery.needed) return
  if ((await invoke('db:settings:get', ['pos_token'])) !== token) {
    await invoke('db:settings:set', ['device.api_url', address])
    await invoke('db:settings:set', ['pos_token', token])
  }
  if (isNew && office) await invoke('db:settings:set', ['register_number', '1'])
  if (isNew) await invoke('cloud:sync-now', [])
  await devices?.connect(invoke)
  if (office) sayWhoMaySignIn()
  if (devices) showDevices()
}

let isShown = false
function showDevices() {
  console.log(`What the till prints, and the card terminal: ${devices!.url}\n`)
  if (!isShown) devices!.show(`${dataDir}/devices-browser`)
  isShown = true
}

function sayWhoMaySignIn() {
  const rows = DEMO_STAFF.map(({ code, pin, name, role }) => `  ${code}    ${pin}   ${name} (${role})`)
  console.log(
    `\nThe demo shop is open. Sign in with a code and its PIN:\n\n  code   PIN\n${rows.join('\n')}\n`,
  )
}
