import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** `display.json` helps on machines whose graphics misbehave; it is read before any database. */
export function displaySwitches(dataDir: string, platform: NodeJS.Platform, env = process.env): string[] {
  const switches = []
  if (platform === 'win32' && env.ZOLTPOS_DIRECT_COMPOSITION !== '1')
    switches.push('--disable-direct-composition')
  if (readPrefs(dataDir).gpuCompat === true) switches.push('--disable-gpu')
  return switches
}

function readPrefs(dataDir: string): { gpuCompat?: unknown } {
  try {
    return JSON.parse(readFileSync(join(dataDir, 'display.json'), 'utf8')) ?? {}
  } catch {
    return {}
  }
}
