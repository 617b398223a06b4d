import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { basename } from 'node:path'
import type { UpdatePlatform } from '@zoltpos/updates/platform'
import type { UnderWay } from '../ipc/under-way'
import type { Host } from '../shell/host'

interface Machine {
  host: Host
  underWay: UnderWay
  env: NodeJS.ProcessEnv
}

/** A call that nobody has answered for so long never will be, and must not hold up every update from now on. */
const FORGOTTEN_MS = 10 * 60_000

/** The machine that this till runs on, as its updater sees it. */
export function updateMachine({ host, underWay, env }: Machine): UpdatePlatform {
  const isTablet = host.platform === 'android'
  return {
    os: host.platform,
    arch: process.arch,
    appVersion: host.version,
    appExe: basename(process.execPath),
    pid: process.pid,
    dataDir: host.dataDir,
    // A tablet has no folder that every program may write to.
    tempDir: isTablet && !env.TMPDIR ? host.dataDir : tmpdir(),
    systemTempDir: tmpdir(),
    start: startDetached,
    open: (file) => host.openPath(file),
    quiet: () => underWay.names(FORGOTTEN_MS).every((name) => name.startsWith('update:')),
    quit: () => host.quit(),
  }
}

function startDetached(program: string, args: string[], { hidden = false } = {}): Promise<number> {
  return new Promise((done, failed) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: hidden })
    child.on('error', failed)
    child.on('spawn', () => {
      child.unref()
      done(child.pid ?? 0)
    })
  })
}
