import type { WeightUnit } from '@zoltpos/pos-core/ordered-as'
import { ofKilograms } from '@zoltpos/pos-core/weight'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiError } from '../../state/dialogs'

const MOST = 99_999_999
const DECIMALS = 3

/** One more key of a weight. Without a separator the digits are grams, as a scale shows them. */
export function typeWeight(typed: string, key: string): string {
  if (/\d/.test(key)) {
    const next = typed === '0' ? key : typed + key
    const [, decimals = ''] = next.split('.')
    return decimals.length > DECIMALS || thousandthsOf(next) > MOST ? typed : next
  }
  return typed.includes('.') ? typed : `${typed || '0'}.`
}

const thousandthsOf = (typed: string): number =>
  typed.includes('.') ? Math.round(Number(typed) * 1000) : Number(typed)

/** In the unit of the article's price. */
export const weightOf = (typed: string, unit: WeightUnit): number =>
  typed.includes('.') ? thousandthsOf(typed) / 1000 : ofKilograms(Number(typed) / 1000, unit)

/** What lies on the shop's scale, in grams; null when it doesn't say, and the cashier knows why. */
export async function readScale(): Promise<number | null> {
  const answer: ScaleAnswer = await api
    .invoke('opos:exec', 'scale:read', {})
    .catch((error: unknown) => ({ ok: false, message: error instanceof Error ? error.message : undefined }))
  const weight = answer?.ok ? answer.data?.weight : undefined
  if (typeof weight === 'number' && weight > 0) return Math.round(weight)
  const reason = answer?.message ? ` (${answer.message})` : ''
  void uiError(`${translator.t('pos.weigh_scale_error')}${reason}`)
  return null
}

type ScaleAnswer = { ok: boolean; message?: string; data?: { weight?: unknown } } | null
