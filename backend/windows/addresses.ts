import { languageOf } from '@zoltpos/pos-core/languages'
import { PRODUCT_SITE } from '../start/addresses'

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null)

/** The same page as the window's own: the same file, or the same origin. */
export function isAppUrl(address: string, base: string): boolean {
  const [target, own] = [parse(address), parse(base)]
  if (!target || !own) return false
  if (own.protocol !== 'file:') return target.origin === own.origin
  return target.protocol === 'file:' && filePath(target) === filePath(own)
}

function filePath({ pathname }: URL) {
  try {
    return decodeURIComponent(pathname).toLowerCase()
  } catch {
    return pathname.toLowerCase()
  }
}

/** The few outside pages that the till shows: the maker's site, and documents that the till itself serves. */
export function isAllowedPopupUrl(address: string, lanOrigins: string[]): boolean {
  const url = parse(address)
  if (!url || url.username || url.password) return false
  const host = url.hostname.toLowerCase()
  if (url.protocol === 'https:') return host === PRODUCT_SITE || host.endsWith(`.${PRODUCT_SITE}`)
  return url.protocol === 'http:' && lanOrigins.includes(url.origin) && url.pathname.startsWith('/pdf/')
}

const LEGAL_PAGES = ['privacy', 'terms', 'notice', 'online-ordering']

export const isLegalPage = (page: unknown): page is string => LEGAL_PAGES.includes(page as string)

const legalLang = (lang: unknown) => languageOf(String(lang ?? ''))

export const legalUrl = (page: string, lang: unknown) =>
  `https://${PRODUCT_SITE}/legal/${page}?lang=${legalLang(lang)}`
