import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { pause } from '@zoltpos/runtime/clock'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import { line3301 } from './frames'
import type { Exec, K3fLink } from './link'

const LEFT_BEHIND_MS = 3000

/**
 * What a till that died left open would come out on the next guest's paper, and no ticket comes out before it is gone.
 * Another till's document is only under way: it grows or ends while one waits.
 */
export async function clearPrinter(exec: Exec, renew: () => Promise<boolean>, { clock, log }: K3fLink) {
  for (let seen = ''; ; ) {
    const [, fiscal, ticket] = /^1011(\d)(\d)/.exec(await exec('1011')) ?? []
    if (fiscal !== '1' && ticket !== '1') return
    const now = `${fiscal}${ticket}${fiscal === '1' ? await exec('1003') : ''}`
    if (now === seen) {
      if (fiscal !== '1') await exec('4004')
      else if (!(await cancelOpenDocument(exec, renew, log))) throw leftOpen()
      return
    }
    seen = now
    await pause(clock, LEFT_BEHIND_MS)
  }
}

export const leftOpen = () =>
  new RtError('K3F: documento fiscale rimasto APERTO sulla stampante', {
    code: 'DOCUMENT_LEFT_OPEN',
    kind: 'fiscal',
  })

/** Null when the printer doesn't say. */
export async function fiscalDocOpen(exec: Exec): Promise<boolean | null> {
  const reply = await exec('1011').catch(() => '')
  const [, digit] = /^1011(\d)/.exec(reply) ?? []
  return digit === undefined ? null : digit === '1'
}

export async function cancelOpenDocument(
  exec: Exec,
  renew: () => Promise<boolean>,
  log: DeviceLog,
): Promise<boolean> {
  const held = await exec('1003').catch(() => '')
  await renew()
  const [, amount = '000000000'] = /^1003\d{36}[+-](\d{9})/.exec(held) ?? []
  try {
    await exec(line3301('8', { dept: 1, text: 'ANNULLO SCONTRINO', amount }))
    if (await fiscalDocOpen(exec)) {
      await exec('3011').catch(() => {})
      await exec('3013').catch(() => {})
    }
  } catch (error) {
    log.warn('annullo scontrino rifiutato', { error: String(error) })
  }
  await renew()
  return (await fiscalDocOpen(exec)) === false
}
