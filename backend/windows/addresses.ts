import { PRODUCT_SITE } from '@zoltpos/pos-core/legal-pages'

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null)
const originsOf = (addresses: string[]) => addresses.flatMap((address) => parse(address)?.origin ?? [])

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

/**
 * The few outside pages that the till shows: the maker's site, documents that the till itself serves, and where its back
 * office keeps others.
 */
export function isAllowedPopupUrl(address: string, lan: string[], documents: string[] = []): boolean {
  const url = parse(address)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false
  if (originsOf(documents).includes(url.origin)) return true
  const host = url.hostname.toLowerCase()
  if (url.protocol === 'https:') return host === PRODUCT_SITE || host.endsWith(`.${PRODUCT_SITE}`)
  return url.protocol === 'http:' && originsOf(lan).includes(url.origin) && url.pathname.startsWith('/pdf/')
}
