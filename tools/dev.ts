import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { context } from 'esbuild'
import { createServer } from 'vite'
import { mainProcess } from './build'

/** The till with both halves reloading on change. */
const PORT = '5174'
const bridge = `http://127.0.0.1:${PORT}`
const screens = await createServer({
  server: {
    host: '127.0.0.1',
    port: 5173,
    proxy: { '/invoke': bridge, '/events': bridge, '/idle-cache': bridge },
  },
})
await screens.listen()

let till: ChildProcess | null = null
/** A new till could not start beside the old one: it would only bring that one's window to the front. */
async function restart() {
  if (till?.exitCode === null) {
    till.kill()
    await once(till, 'exit')
  }
  till = spawn(process.execPath, ['--import', 'tsx', 'tools/start.ts', ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, ZOLT_DEV: '1', ZOLT_DEV_PORT: PORT, ZOLT_DEV_URL: 'http://127.0.0.1:5173' },
  })
}
let restarting = Promise.resolve()

const watcher = await context({
  ...mainProcess,
  plugins: [
    {
      name: 'restart',
      setup: (build) =>
        build.onEnd(({ errors }) => {
          if (errors.length === 0) restarting = restarting.then(restart)
        }),
    },
  ],
})
await watcher.watch()
process.on('exit', () => till?.kill())
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => process.exit(0))
