import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync } from 'node:fs'
import { createBridge } from '../www/shell/bridge'

interface MoreTills {
  /** With the first one. */
  count: number
  /** Of the first till; the others have theirs beside it. */
  dataDir: string
  /** That of the first one, with a number behind it. */
  token: string
  env: NodeJS.ProcessEnv
  /** Each time that one of them has started. */
  connected?(invoke: Invoke): Promise<unknown>
}

type Invoke = ReturnType<typeof createBridge>['invoke']

/** Further tills of the demo shop, each with its own data and its own window. They end with this process. */
export function startMoreTills({ count, dataDir, token, env, connected }: MoreTills) {
  const running = new Map<number, ChildProcess>()

  function start(number: number) {
    const dir = `${dataDir}-${number}`
    mkdirSync(dir, { recursive: true, mode: 0o700 })
    const isNew = !existsSync(`${dir}/zoltpos-data.db`)
    const child = spawn(process.execPath, ['--enable-source-maps', 'dist/main.js'], {
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      env: { ...process.env, ...env, ZOLT_DATA_DIR: dir },
    })
    running.set(number, child)
    child.on('message', async (message: { base: string; token: string } | { relaunch: true }) => {
      if ('relaunch' in message) return child.once('exit', () => start(number))
      const { invoke } = createBridge(message)
      if (!isNew) return connected?.(invoke)
      const set = (key: string, value: string) => invoke('db:settings:set', [key, value])
      await set('device.api_url', env.ZOLTPOS_API_URL ?? '')
      await set('pos_token', `${token}-${number}`)
      await set('register_number', String(number))
      await set('register_name', `Till ${number}`)
      await invoke('cloud:sync-now', [])
      await connected?.(invoke)
    })
  }

  for (let number = 2; number <= count; number++) start(number)
  process.on('exit', () => {
    for (const child of running.values()) child.kill()
  })
}
