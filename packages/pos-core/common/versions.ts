/** "2.10" is newer than "2.9"; a preview or a build number counts as its release. */
export function compareVersions(a: string | null | undefined, b: string | null | undefined): -1 | 0 | 1 {
  const [left, right] = [numbersOf(a), numbersOf(b)]
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0)
    if (difference) return difference > 0 ? 1 : -1
  }
  return 0
}

const numbersOf = (version: string | null | undefined) =>
  (version ?? '')
    .trim()
    .replace(/^v/i, '')
    .replace(/[-+].*$/s, '')
    .split('.')
    .map((part) => Number.parseInt(part, 10) || 0)

/** Anything is newer than nothing. */
export function isNewer(a: string | null | undefined, b: string | null | undefined): boolean {
  if (!a?.trim()) return false
  return !b?.trim() || compareVersions(a, b) === 1
}

const THREE_NUMBERS = /^\d+\.\d+\.\d+$/

/** Whether the back office asks for a newer version than the one that runs. */
export const isBehindCritical = (current: string, critical: string) =>
  THREE_NUMBERS.test(current.trim()) &&
  THREE_NUMBERS.test(critical.trim()) &&
  compareVersions(current, critical) < 0
