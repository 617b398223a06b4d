import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { createBridge } from '../www/shell/bridge'
import { DEMO_TOKEN, startBackOffice } from './back-office/back-office'
import { DEMO_STAFF } from './back-office/shop'
import { build } from './build'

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

const office = values.cloud ? null : await startBackOffice()
const address = values.cloud ?? office!.url
const token = values.token ?? DEMO_TOKEN
// The demo shop and a real one never share a database.
const dataDir = resolve(values.data ?? (office ? 'data/demo' : 'data/till'))
const isNew = !existsSync(`${dataDir}/zoltpos-data.db`)

const till = spawn(process.execPath, ['--enable-source-maps', 'dist/main.js'], {
  stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  env: { ...process.env, ZOLT_DATA_DIR: dataDir, ZOLTPOS_API_URL: address, ZOLTPOS_API_BACKUP_URL: address },
})
till.on('message', (where: { base: string; token: string }) => void connect(where))
till.on('exit', (code) => {
  void office?.close()
  process.exit(code ?? 0)
})
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => till.kill(signal))

async function connect(where: { base: string; token: string }) {
  const { invoke } = createBridge(where)
  const recovery = (await invoke('db-recovery:status', [])) as { needed: boolean }
  if (recovery.needed) return
  if ((await invoke('db:settings:get', ['pos_token'])) !== token) {
    await invoke('db:settings:set', ['cloud.api_url', address])
    await invoke('db:settings:set', ['pos_token', token])
  }
  if (isNew && office) await invoke('db:settings:set', ['register_number', '1'])
  if (isNew) await invoke('cloud:sync-now', [])
  if (office) sayWhoMaySignIn()
}

function sayWhoMaySignIn() {
  const rows = DEMO_STAFF.map(({ code, pin, name, role }) => `  ${code}    ${pin}   ${name} (${role})`)
  console.log(
    `\nThe demo shop is open. Sign in with a code and its PIN:\n\n  code   PIN\n${rows.join('\n')}\n`,
  )
}
