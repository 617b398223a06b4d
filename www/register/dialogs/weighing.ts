import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiError } from '../../state/dialogs'

const MOST = 99_999_999

/** Thousandths of the article's unit, typed digit by digit. */
export const typeWeight = (thousandths: number, digit: string) =>
  Math.min(thousandths * 10 + Number(digit), MOST)

export const eraseWeight = (thousandths: number) => Math.floor(thousandths / 10)

/** What lies on the shop's scale, in thousandths; null when it doesn't say, and the cashier knows why. */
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
