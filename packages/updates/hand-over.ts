import { launchUpdateSplash } from './splash'
import { clearStaged, type StagedUpdate } from './staged'
import type { Updates } from './updates'
import { installerArgs, verifyStagedWeb } from './web-installer'

const SPLASH_UP_MS = 300
const WITHOUT_SPLASH_MS = 1200
const LOOK_MS = 250

/** Gives the file to whoever installs it here. True when the till is about to end for it. */
export async function handOver(updates: Updates, staged: StagedUpdate): Promise<boolean> {
  const { platform, clock, news } = updates
  const { file, version, kind } = staged
  if (platform.os === 'win32') {
    if (kind === 'web') return startWebInstaller(updates, staged)
    if (/\.(exe|msi)$/i.test(file)) return startInstaller(updates, staged)
  }
  if (platform.os === 'android' && !file.endsWith('.apk')) throw new Error('not_a_package')
  const trouble = await platform.open(file)
  if (trouble) throw new Error(trouble)
  // The system asks whoever stands there, who may say no: the till goes on and offers it again later.
  updates.handedOverAt = clock.now()
  news.tell({ phase: 'ready', version, percent: 100 })
  return false
}

async function startInstaller(updates: Updates, { file, version }: StagedUpdate): Promise<true> {
  const { platform } = updates
  const installerPid = /\.msi$/i.test(file)
    ? await platform.start('msiexec.exe', ['/i', file, '/qn', '/norestart'])
    : await platform.start(file, ['--updated', '/S', '--force-run'])
  noteInstalled(updates, version)
  const covered = await launchUpdateSplash(updates, { version, installerPid })
  quitSoon(updates, covered ? SPLASH_UP_MS : WITHOUT_SPLASH_MS)
  return true
}

async function startWebInstaller(updates: Updates, staged: StagedUpdate): Promise<true> {
  const { platform, channel, splash, settings } = updates
  const { file, version, pkg, manifest } = staged
  await verifyStagedWeb(updates, staged)
  const args = installerArgs({
    version,
    channel,
    pid: platform.pid,
    packagePath: pkg,
    manifestPath: manifest,
    lang: splash.lang,
  })
  try {
    await platform.start(file, args)
  } catch (error) {
    settings.set('update.web_failed_version', version)
    clearStaged(updates)
    throw error
  }
  noteInstalled(updates, version)
  quitSoon(updates, SPLASH_UP_MS)
  return true
}

/** The next start compares it with what runs then. */
function noteInstalled({ settings }: Updates, version: string) {
  try {
    settings.set('update.just_installed', version)
  } catch {
    // The update itself is on its way.
  }
}

/** A device that began to answer meanwhile is heard out. */
function quitSoon(updates: Updates, ms: number) {
  const { platform, clock } = updates
  clock.after(ms, () => (platform.quiet() ? platform.quit() : quitSoon(updates, LOOK_MS)))
}
