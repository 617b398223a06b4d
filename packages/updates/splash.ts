/*
 * Shows a full-screen notice on Windows while the till is replaced. The interface first leaves its
 * texts in updates.splash; the launch then writes the script and a JSON configuration into the
 * system's temporary folder and starts PowerShell on them. The sign that the window is up is a
 * ready file, which the script writes at its first timer tick and the launch looks for.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, oneOf, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { pause } from '@zoltpos/runtime/clock'
import { SPLASH_SCRIPT } from './splash-script'
import { discard } from './staged'
import type { Updates } from './updates'

// What people see on Windows while the till is closed and its installer works in silence.

const LABELS = ['title', 'closing', 'installing', 'restarting', 'hint'] as const
const LONGEST_LABEL = 200

/**
 * A label that is missing or blank is left out, and the launch then puts its own default in its
 * place.
 */
export type SplashLabels = { [name in (typeof LABELS)[number]]?: string }

/** The interface speaks its language before it closes. */
export function setSplashLabels(updates: Updates, given: unknown) {
  const told = fieldsOf(given)
  const labels: SplashLabels = {}
  for (const name of LABELS) {
    const text = told[name]
    if (typeof text === 'string' && text.trim()) labels[name] = text.slice(0, LONGEST_LABEL)
  }
  // A full locale is cut to its language: "FR-be" becomes "fr".
  const lang = textOf(told.lang).slice(0, 2).toLowerCase()
  updates.splash = { labels, lang: oneOf(lang, ['fr', 'en', 'it', 'nl'], '') }
}

const LOOK_MS = 100
/**
 * Forty looks 100 ms apart give the window about four seconds; the script's first tick is due 400
 * ms after the window is shown.
 */
const LOOKS = 40

/** True once its window covers the screen. */
export async function launchUpdateSplash(
  updates: Updates,
  { version, installerPid }: { version: string; installerPid: number },
): Promise<boolean> {
  const { platform, clock, log, splash } = updates
  if (platform.os !== 'win32') return false
  const files = join(platform.systemTempDir, `zoltpos-update-${platform.pid}-${clock.now()}`)
  const [script, config, ready] = [`${files}.ps1`, `${files}.json`, `${files}.ready`]
  const { title = 'ZoltPOS', closing = '', installing = '', restarting = '', hint = '' } = splash.labels
  try {
    // Without the mark the system's PowerShell reads the file in the old code page of the machine.
    writeFileSync(script, `\uFEFF${SPLASH_SCRIPT}`)
    // The names must match the $config properties that the script reads. It moves on to its next
    // phase when appPid, and then installerPid, has ended.
    writeFileSync(
      config,
      JSON.stringify({
        version,
        title,
        closing,
        installing,
        restarting,
        hint,
        appPid: platform.pid,
        installerPid,
        appExe: platform.appExe,
        readyPath: ready,
      }),
    )
    // Windows Forms needs a single-threaded apartment, hence -STA.
    const how = ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-WindowStyle', 'Hidden']
    await platform.start('powershell.exe', [...how, '-File', script, '-ConfigPath', config], { hidden: true })
  } catch (error) {
    log.warn('[update] écran de mise à jour indisponible :', messageOf(error))
    return false
  }
  for (let look = 0; look < LOOKS; look++) {
    await pause(clock, LOOK_MS)
    if (!existsSync(ready)) continue
    discard(ready)
    return true
  }
  return false
}
