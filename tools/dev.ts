import { type ChildProcess, spawn } from 'node:child_process'
import { context } from 'esbuild'
import { createServer } from 'vite'
import { mainProcess } from './build'

/** The till with both halves reloading on change. */
const PORT = '5174'
const bridge = `http://127.0.0.1:${PORT}`
const screens = await createServer({
  server: { host: '127.0.0.1', port: 5173, proxy: { '/invoke': bridge, '/events': bridge } },
})
await screens.listen()

let till: ChildProcess | null = null
const restart = () => {
  till?.kill()
  till = spawn('npx', ['tsx', 'tools/start.ts', ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, ZOLT_DEV: '1', ZOLT_DEV_PORT: PORT, ZOLT_DEV_URL: 'http://127.0.0.1:5173' },
  })
}

const watcher = await context({
  ...mainProcess,
  plugins: [
    { name: 'restart', setup: (build) => build.onEnd(({ errors }) => void (errors.length || restart())) },
  ],
})
await watcher.watch()
process.on('exit', () => till?.kill())
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => process.exit(0))
