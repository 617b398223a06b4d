import type { BackOffice, Fault } from './back-office'

/** What can go wrong between a till and its back office, by the word that is typed for it. */
const TROUBLES: Record<string, { fault: Fault; says: string }> = {
  silent: { fault: { delayMs: 90_000 }, says: 'takes requests and says nothing for a long time' },
  drop: { fault: { line: 'drop' }, says: 'does what it is asked, but its answers get lost' },
  half: { fault: { line: 'cut' }, says: 'breaks off in the middle of each answer' },
  busy: {
    fault: { status: 429, headers: { 'Retry-After': '20' } },
    says: 'asks for a pause',
  },
  down: { fault: { status: 503 }, says: 'is down' },
  moved: { fault: { status: 421, json: { ok: false, reason: 'wrong_group' } }, says: 'has moved elsewhere' },
}

export const TROUBLE_NAMES = Object.keys(TROUBLES)

/** Makes the typed trouble, until "ok" ends it. Answers what the back office does now; null for any other word. */
export function troubleMaker(office: Pick<BackOffice, 'fault'>): (typed: string) => string | null {
  let end = () => {}
  return (typed) => {
    const trouble = Object.hasOwn(TROUBLES, typed) ? TROUBLES[typed] : undefined
    if (!trouble && typed !== 'ok') return null
    end()
    end = trouble ? office.fault(trouble.fault) : () => {}
    return trouble ? `The back office ${trouble.says}. Type ok to end it.` : 'The back office is well again.'
  }
}
