import { languageOf } from './languages'

/** The maker's product site: legal pages, and the only outside pages that the till opens. */
export const PRODUCT_SITE = 'www.zoltpos.example'

export const PUBLISHER_NAME = 'ZoltPOS'

const PAGES = ['privacy', 'terms', 'notice', 'online-ordering']

export const isLegalPage = (page: unknown): page is string => PAGES.includes(page as string)

/** As it is printed and shown. */
export const legalPageLabel = (page: string) => `${PRODUCT_SITE}/legal/${page}`

export const legalPageUrl = (page: string, language: unknown) =>
  `https://${legalPageLabel(page)}?lang=${languageOf(String(language ?? ''))}`
