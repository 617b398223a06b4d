import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type Fields, fieldsOf, isRecord } from '@zoltpos/pos-core/fields'
import { type Browser, startBrowser } from './browser'

/** A folder in which a browser keeps what its pages store. Other windows get one that goes with them. */
export type Profile = 'main' | 'customer'

const ONCE = 'once-'

// The browser offers neither to translate the page, over the till's own buttons, nor to keep what is typed. Where nothing
// may be downloaded, Ctrl+S saves no page either: it works before the page's own scripts do.
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: { password_manager_enabled: false },
  printing: { printer_type_deny_list: ['pdf'] },
  download_restrictions: 3,
}

const PATIENCE_MS = 10_000
const AGAIN_MS = 250

export async function startInProfile(
  dataDir: string,
  profile: Profile | undefined,
  program: string,
  args: string[],
): Promise<Browser> {
  const all = join(dataDir, 'windows')
  mkdirSync(all, { recursive: true, mode: 0o700 })
  const folder = profile ? join(all, profile) : mkdtempSync(join(all, ONCE))
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  writePreferences(join(folder, 'Default', 'Preferences'))
  forgetOldName(folder)

  const givesUpAt = Date.now() + PATIENCE_MS
  for (;;) {
    const browser = startBrowser(program, [`--user-data-dir=${folder}`, ...args])
    if (!profile)
      browser.onExit(() => void rm(folder, { recursive: true, force: true, maxRetries: 9 }).catch(() => {}))
    const started = await browser.call('Browser.getVersion').then(
      () => true,
      () => false,
    )
    if (started) return browser
    // The window of a till that has just died still holds the profile; a new browser then ends at once.
    if (!profile || Date.now() > givesUpAt) throw new Error('Chromium does not start')
    await new Promise((done) => setTimeout(done, AGAIN_MS))
  }
}

/** The browser keeps its own beside ours. */
function writePreferences(file: string) {
  const kept = storedPreferences(file)
  const ours = Object.entries(PREFERENCES).map(([name, value]) => [
    name,
    isRecord(value) ? { ...fieldsOf(kept[name]), ...value } : value,
  ])
  try {
    writeFileSync(`${file}.new`, JSON.stringify({ ...kept, ...Object.fromEntries(ours) }), { mode: 0o600 })
    renameSync(`${file}.new`, file)
  } catch {
    // A full disk, or the window of a till that has just died: the new one opens all the same.
  }
}

function storedPreferences(file: string): Fields {
  try {
    return fieldsOf(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}

/** What windows left behind whose till was killed. */
export function sweepProfiles(dataDir: string) {
  try {
    for (const name of readdirSync(join(dataDir, 'windows')))
      if (name.startsWith(ONCE)) rmSync(join(dataDir, 'windows', name), { recursive: true, force: true })
  } catch {
    // No window was ever open here.
  }
}

/** After the computer was renamed the browser takes its own lock for another machine's, and asks what to do. */
function forgetOldName(folder: string) {
  const lock = join(folder, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock, { force: true })
  } catch {
    // Not locked.
  }
}
