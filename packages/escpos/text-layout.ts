import { cutForPaper, spell, withoutControls } from '@zoltpos/pos-core/spelling'

export const DEFAULT_WIDTH = 42

/** Names come from outside: without what a printer would take for a command, and with one sign for each letter. */
export const escposSafe = (value: unknown): string =>
  spell(withoutControls(cutForPaper(String(value ?? ''))), (letter) => letter.length === 1)

/** On one line where both fit, else the right text below. */
export function twoColumnLines(left: string, right: string, width: number): string[] {
  const columns = Math.max(1, Math.trunc(width) || DEFAULT_WIDTH)
  const gap = columns - left.length - right.length
  return gap >= 1 ? [left + ' '.repeat(gap) + right] : [left, right.padStart(columns)]
}

/** Broken at the last blank that fits, or within a word that is too long. */
export function wrap(text: string, width: number): string[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const lines: string[] = []
    let rest = line
    while (rest.length > width) {
      const blank = rest.lastIndexOf(' ', width)
      const end = blank > 0 ? blank : width
      lines.push(rest.slice(0, end))
      rest = rest.slice(blank > 0 ? end + 1 : end)
    }
    return [...lines, rest]
  })
}
