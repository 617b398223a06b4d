import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Run } from './run'

interface System {
  platform: NodeJS.Platform
  run: Run
  env: NodeJS.ProcessEnv
  /** The program and its arguments that start this till. */
  command: string[]
}

export const ownCommand = (dataDir: string) => [
  process.execPath,
  resolve(process.argv[1] ?? ''),
  `--data=${resolve(dataDir)}`,
]

/** Makes the system open the till for `scheme:` links. On macOS only an application bundle can ask for that. */
export async function registerScheme(scheme: string, { platform, run, env, command }: System) {
  if (platform === 'win32') {
    const key = `HKCU\\Software\\Classes\\${scheme}`
    await run('reg', ['add', key, '/ve', '/d', 'URL:ZoltPOS', '/f'])
    await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f'])
    const opens = windowsCommand([...command, '%1'])
    await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', opens, '/f'])
  }
  if (platform === 'linux') {
    const folder = join(env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
    const entry = desktopEntry(scheme, command)
    const file = join(folder, `${scheme}.desktop`)
    if ((await readFile(file, 'utf8').catch(() => '')) === entry) return
    await mkdir(folder, { recursive: true })
    await writeFile(file, entry)
    await run('xdg-mime', ['default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`])
  }
}

const LOGIN = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', 'ZoltPOS']

/** Whether Windows starts the till when somebody logs in. */
export async function setLoginItem(on: boolean, { run, command }: Pick<System, 'run' | 'command'>) {
  if (on) await run('reg', ['add', ...LOGIN, '/t', 'REG_SZ', '/d', windowsCommand(command), '/f'])
  else await run('reg', ['delete', ...LOGIN, '/f'])
}

const windowsCommand = (parts: string[]) => parts.map((part) => `"${part}"`).join(' ')

const desktopEntry = (scheme: string, command: string[]) => `[Desktop Entry]
Type=Application
Name=ZoltPOS
NoDisplay=true
Exec=${command.map(quoted).join(' ')} %u
MimeType=x-scheme-handler/${scheme};
`

// Quoted as an argument, then escaped as a value of the file.
const quoted = (part: string) =>
  `"${part.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%')
