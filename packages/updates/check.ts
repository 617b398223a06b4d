import { type Fields, fieldsOf, isRecord, textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { BuildChannel } from './build'
import { getJson } from './download'
import { checkUrl, isNews, lineOf, reportedVersion, type Updates } from './updates'

/** The update server's answer, as the screens get it. */
export interface UpdateCheck {
  update_available?: boolean
  latest?: { version?: string; notes?: string }
  recommended_file?: Fields & { size_human?: string }
  current?: string
  /** Why there is nothing to install, when the server says so. */
  reason?: string
  update_channel: BuildChannel
}

/** Asks for a newer release; null when no usable answer came. */
export async function checkForUpdate(updates: Updates): Promise<UpdateCheck | null> {
  const { settings, clock, log, channel } = updates
  const url = checkUrl(updates)
  let answer: unknown
  try {
    answer = await getJson(url, lineOf(updates))
  } catch (error) {
    log.warn('[update] check a échoué :', messageOf(error))
    return null
  }
  const { ok, data } = fieldsOf(answer)
  if (ok !== true || !isRecord(data)) {
    log.warn('[update] réponse inattendue de', url, String(JSON.stringify(answer)).slice(0, 200))
    return null
  }
  settings.set('update.last_check', isoStamp(clock.now()))
  const found: UpdateCheck = { ...data, update_channel: channel }
  if (data.update_available !== true) return { ...found, update_available: false }

  const version = textOf(fieldsOf(data.latest).version)
  if (version && !isNews(updates, version)) {
    log.info(`[update] réponse ignorée : ${version} n'est pas plus récente que ${reportedVersion(updates)}`)
    return { ...found, update_available: false, reason: 'already_current' }
  }
  if (version) settings.set('update.last_known_version', version)
  return found
}

/** The same for a screen, which also wants to know that nobody answered. */
export const checkForScreen = async (updates: Updates): Promise<UpdateCheck> =>
  (await checkForUpdate(updates)) ?? {
    update_available: false,
    current: reportedVersion(updates),
    reason: 'unreachable',
    update_channel: updates.channel,
  }
