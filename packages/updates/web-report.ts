import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf } from '@zoltpos/pos-core/fields'
import { clearStaged, discard, stagedUpdate } from './staged'
import type { Updates } from './updates'
import { cleanupUpdaterDirs } from './web-installer'

/** How a web installer fared, as it wrote it down for the next start. */
interface UpdateReport {
  ok: boolean
  version: string
  /** The version it replaced. */
  from: string | null
  channel: string
  /** The step that failed. */
  stage: string
  code: string
  message: string
  /** The previous version was put back. */
  rolled_back: boolean
  relaunched: boolean
  log_path: string | null
  at: string
}

export const reportPath = (dataDir: string) => join(dataDir, 'updater', 'last-update.json')

/** Reads the report once; null when there is none that can be used. */
function takeUpdateReport(file: string): UpdateReport | null {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return null
  }
  discard(file)
  try {
    return asReport(fieldsOf(JSON.parse(text.replace(/^\uFEFF/, ''))))
  } catch {
    return null
  }
}

function asReport(told: Record<string, unknown>): UpdateReport | null {
  const { ok, version } = told
  if (typeof ok !== 'boolean' || typeof version !== 'string') return null
  const text = (name: string, longest: number) => {
    const value = told[name]
    return typeof value === 'string' ? value.slice(0, longest) : null
  }
  return {
    ok,
    version: version.slice(0, 40),
    from: text('from', 40),
    channel: text('channel', 10) ?? '',
    stage: text('stage', 20) ?? '',
    code: text('code', 40) ?? '',
    message: text('message', 500) ?? '',
    rolled_back: told.rolled_back === true,
    relaunched: told.relaunched === true,
    log_path: text('log_path', 400),
    at: text('at', 40) ?? '',
  }
}

/** The version that failed, if one did: it comes again as a plain installer. */
export function consumeWebReport(updates: Updates): string | null {
  const { platform, settings, log, variant } = updates
  const report = takeUpdateReport(reportPath(platform.dataDir))
  const staged = stagedUpdate(updates)
  cleanupUpdaterDirs(platform.tempDir, staged?.kind === 'web' ? staged.version : null, variant)
  if (!report) return null
  const { version, from, stage, code, message, rolled_back, log_path } = report
  if (report.ok) {
    log.info(`[update] installeur web : ${from ?? '?'} → ${version} réussi`)
    settings.set('update.last_failure', '')
    return null
  }
  const before = rolled_back ? 'remise en place' : 'intacte'
  log.warn(
    `[update] installeur web : ${version}, étape ${stage}, ${code}, ${message} — version précédente ${before}, journal ${log_path ?? '—'}`,
  )
  settings.set('update.web_failed_version', version)
  settings.set('update.last_failure', { via: 'web-installer', ...report })
  if (staged?.version === version) clearStaged(updates)
  return version
}
