// Brings a fresh clone to the point where everything else can run. Plain JavaScript: nothing is installed yet.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

/**
 * The URL of a folder ends in a slash, so file names are appended to it without one.
 */
const root = fileURLToPath(new URL('..', import.meta.url))
const stop = (text) => {
  console.error(`\nZoltPOS: ${text}\n`)
  process.exit(1)
}

const major = Number(process.versions.node.split('.')[0])
if (major < 20) stop(`Node.js 20 or newer is needed; this is ${process.version}.`)

const lock = readFileSync(`${root}package-lock.json`, 'utf8')
/**
 * Holds a copy of the lock file that the packages were installed from; any difference, even of one
 * character, installs them again.
 */
const mark = `${root}node_modules/.installed-lock`
const installed = existsSync(mark) && readFileSync(mark, 'utf8') === lock
if (!installed) {
  console.log('Installing packages; the database is compiled on this machine, which takes a minute or two …')
  const npm = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  // The status is null when npm could not be started or was ended by a signal, so that stops here
  // too.
  if (npm.status !== 0) {
    stop('the packages could not be installed. A C++ toolchain is needed (Debian: python3, make, g++).')
  }
  // npm ci removes node_modules first, so an install that breaks off leaves no mark and the next
  // run tries again.
  writeFileSync(mark, lock)
}

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
const onPath = (name) => spawnSync('which', [name], { stdio: 'ignore' }).status === 0
if (process.platform === 'linux' && !process.env.ZOLT_BROWSER && !NAMES.some(onPath)) {
  // Installing needs root and apt-get; anyone else is told what to do, and the setup ends.
  if (process.getuid?.() !== 0 || !onPath('apt-get')) {
    stop('Chromium is needed. Install it (Debian: apt-get install chromium), or name it in ZOLT_BROWSER.')
  }
  console.log('Installing Chromium …')
  try {
    execFileSync('apt-get', ['update'], { stdio: 'ignore' })
    execFileSync('apt-get', ['install', '-y', '--no-install-recommends', 'chromium'], { stdio: 'ignore' })
  } catch {
    stop('Chromium could not be installed with apt-get.')
  }
}
