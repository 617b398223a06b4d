import { readFileSync } from 'node:fs'
import { join } from 'node:path'

interface Machine {
  dataDir: string
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  /** Windows that tests open and nobody sees. */
  hidden: boolean
  packaged: boolean
}

/** What the browser is told before any window opens, and before any database is read. */
export function browserSwitches({ dataDir, platform, env, hidden, packaged }: Machine): string[] {
  const switches = []
  if (hidden)
    switches.push(
      '--headless=new',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
      '--disable-background-timer-throttling',
    )
  if (platform === 'win32' && env.ZOLTPOS_DIRECT_COMPOSITION !== '1')
    switches.push('--disable-direct-composition')
  if (readPrefs(dataDir).gpuCompat === true) switches.push('--disable-gpu')
  if (!packaged && env.ZOLTPOS_DEBUG_PORT) switches.push(`--remote-debugging-port=${env.ZOLTPOS_DEBUG_PORT}`)
  return switches
}

/** `display.json` helps on machines whose graphics misbehave. */
function readPrefs(dataDir: string): { gpuCompat?: unknown } {
  try {
    return JSON.parse(readFileSync(join(dataDir, 'display.json'), 'utf8')) ?? {}
  } catch {
    return {}
  }
}
