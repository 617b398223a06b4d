import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync } from 'node:fs'
import { createBridge } from '../www/shell/bridge'

interface MoreDevices {
  /** With the first one. */
  tills: number
  kitchenDisplay: boolean
  /** Of the first till; the others have theirs beside it. */
  dataDir: string
  /** That of the first till, with the device's name behind it. */
  token: string
  env: NodeJS.ProcessEnv
  /** Each time that one of the tills has started. */
  connected?(invoke: Invoke): Promise<unknown>
}

type Invoke = ReturnType<typeof createBridge>['invoke']

const KITCHEN = 'kitchen'

/** The other devices of the demo shop, each with its own data and its own window. They end with this process. */
export function startMoreDevices({ tills, kitchenDisplay, dataDir, token, env, connected }: MoreDevices) {
  const running = new Map<string, ChildProcess>()

  function start(name: string, isRestart = false) {
    const dir = `${dataDir}-${name}`
    mkdirSync(dir, { recursive: true, mode: 0o700 })
    const isNew = !existsSync(`${dir}/zoltpos-data.db`)
    const child = spawn(process.execPath, ['--enable-source-maps', 'dist/main.js'], {
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      env: { ...process.env, ...env, ZOLT_DATA_DIR: dir },
    })
    running.set(name, child)
    child.on('message', async (message: { base: string; token: string } | { relaunch: true }) => {
      if ('relaunch' in message) return child.once('exit', () => start(name, true))
      const { invoke } = createBridge(message)
      if (isNew) {
        const set = (key: string, value: string) => invoke('db:settings:set', [key, value])
        await set('device.api_url', env.ZOLTPOS_API_URL ?? '')
        await set('pos_token', `${token}-${name}`)
        if (name !== KITCHEN) {
          await set('register_number', name)
          await set('register_name', `Till ${name}`)
        }
        await invoke('cloud:sync-now', [])
      }
      // A new display starts twice.
      if (name !== KITCHEN) console.log(`Till ${name} is the one at ${message.base}\n`)
      else if (isRestart || !isNew) console.log(`The kitchen's display is the one at ${message.base}\n`)
      if (name !== KITCHEN) await connected?.(invoke)
      // Somebody at the display may have made a till of it.
      else if (!isRestart) await becomeKitchenDisplay(invoke)
    })
  }

  for (let number = 2; number <= tills; number++) start(String(number))
  if (kitchenDisplay) start(KITCHEN)
  process.on('exit', () => {
    for (const child of running.values()) child.kill()
  })
}

/** A device is a till or a kitchen display from one start to the next. */
export async function becomeKitchenDisplay(invoke: Invoke) {
  const { restartRequired } = (await invoke('device:mode:set', [{ mode: 'kds' }])) as {
    restartRequired: boolean
  }
  // It ends before it can answer.
  if (restartRequired) await invoke('app:relaunch', []).catch(() => {})
}
