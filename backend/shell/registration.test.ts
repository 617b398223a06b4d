/*
 * Checks the commands that registration hands to the system, and the file it writes on Linux,
 * without changing the system's settings. The recorder takes the place of Run: it keeps each call
 * as one line of text and answers with an empty string, which counts as success.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { registerScheme, setLoginItem } from './registration'
import type { Run } from './run'

const command = ['C:\\node.exe', 'C:\\ZoltPOS\\main.js', '--data=C:\\Till 1']

function recorder() {
  const ran: string[] = []
  const run: Run = async (program, args) => {
    ran.push([program, ...args].join(' '))
    return ''
  }
  return { ran, run }
}

test('Windows opens links and logins with the command of this till', async () => {
  const { ran, run } = recorder()
  await registerScheme('zoltpos', { platform: 'win32', run, env: {}, command })
  await setLoginItem(true, { run, command })
  const opens = '"C:\\node.exe" "C:\\ZoltPOS\\main.js" "--data=C:\\Till 1"'
  // The first two calls only describe the scheme and mark it as a URL protocol.
  expect(ran.slice(2)).toEqual([
    `reg add HKCU\\Software\\Classes\\zoltpos\\shell\\open\\command /ve /d ${opens} "%1" /f`,
    `reg add HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run /v ZoltPOS /t REG_SZ /d ${opens} /f`,
  ])
})

test('Linux gets an entry for links, whatever signs the folder has, and is asked once', async () => {
  const { ran, run } = recorder()
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const system = {
    platform: 'linux',
    run,
    env: { XDG_DATA_HOME: home },
    command: ['/bin/node', '/a "b" $c 5%'],
  }
  // The second round finds an identical file and returns before xdg-mime, hence one recorded call.
  for (let start = 0; start < 2; start++) await registerScheme('zoltpos', system as never)
  // A quote becomes `\"` as an argument, then `\\"` because the file doubles backslashes; `%`
  // becomes `%%`.
  expect(readFileSync(join(home, 'applications/zoltpos.desktop'), 'utf8')).toContain(
    String.raw`Exec="/bin/node" "/a \\"b\\" \\$c 5%%" %u`,
  )
  expect(ran).toEqual(['xdg-mime default zoltpos.desktop x-scheme-handler/zoltpos'])
})
