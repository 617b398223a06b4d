/*
 * Chooses the page's language from the Accept-Language header, with the till's setting and then
 * English to fall back on. Region parts are dropped, so nl-BE counts as nl.
 */
import { LANGUAGES, type Language } from '@zoltpos/pos-core/languages'

const asLang = (tag: unknown): Language | null => {
  const short = typeof tag === 'string' ? tag.trim().toLowerCase().split(/[-_]/)[0] : ''
  return LANGUAGES.find((known) => known === short) ?? null
}

/** The first language that the guest's browser asks for and the page speaks; else the till's own. */
export function pickBookingLang(accepted: string | undefined, appLanguage: string | null): Language {
  const wanted = (accepted ?? '')
    .split(',')
    .map((entry) => {
      const [tag = '', ...parameters] = entry.split(';').map((part) => part.trim())
      const quality = parameters.find((parameter) => parameter.startsWith('q='))
      // No q means 1; an unreadable number becomes 0 and is filtered out like q=0. Equal weights
      // keep the browser's order, since the sort is stable.
      const weight = quality ? Number(quality.slice(2)) : 1
      return { tag, weight: Number.isFinite(weight) ? weight : 0 }
    })
    .filter(({ tag, weight }) => tag && weight > 0)
    .sort((a, b) => b.weight - a.weight)
  const found = wanted.map(({ tag }) => asLang(tag)).find((lang) => lang !== null)
  return found ?? asLang(appLanguage) ?? 'en'
}
