import { randomBytes } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { newReleaseKey } from './sign'
import { startUpdateServer } from './update-server'

const SIZE = 40 * 2 ** 20
const SPEED = 4 * 2 ** 20

/** For whoever wants to see a till update itself: a release on a server, and a system that installs it. */
export async function offerUpdate(version: string, dataDir: string) {
  const key = newReleaseKey('demo')
  const server = await startUpdateServer({ key })
  const filename = `ZoltPOS-${version}.demo`
  server.publish({ version, filename, file: randomBytes(SIZE), notes: 'A release to look at.' })
  server.fault({ speed: SPEED })

  // Linux hands an installer to the program that opens such files. This one tells us instead, and passes on the rest.
  const bin = join(dataDir, 'bin')
  mkdirSync(bin, { recursive: true })
  const opener = `#!/bin/sh
case "$1" in *.demo) exec kill -USR2 ${process.pid} ;; esac
PATH="\${PATH#*:}" exec xdg-open "$@"
`
  writeFileSync(join(bin, 'xdg-open'), opener, { mode: 0o755 })
  return {
    authority: server.authority,
    /** Must be built into the till. */
    keys: JSON.stringify({ [key.id]: key.publicKey }),
    env: { ZOLT_UPDATE_API: server.api, PATH: `${bin}:${process.env.PATH}` },
    onInstalled: (installed: () => void) => void process.on('SIGUSR2', installed),
  }
}
