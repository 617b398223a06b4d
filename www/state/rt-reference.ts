import { uiPrompt } from './dialogs'

/** The numbers by which an Italian fiscal printer finds a receipt: its Z report and its document. */
export interface RtReference {
  z?: number
  doc?: number
}

interface Texts {
  title: string
  zMsg: string
  docMsg: string
}

type Needs = { z?: boolean; doc?: boolean } | null
type Known = { z?: number | string | null; doc?: number | string | null } | null

/** Asks for the numbers that the printer misses. Nothing when somebody gives up or types no number. */
export async function promptRtReference(
  needs: Needs | undefined,
  known: Known | undefined,
  { title, zMsg, docMsg }: Texts,
): Promise<RtReference | null> {
  const reference: RtReference = {}
  for (const [part, message] of [
    ['z', zMsg],
    ['doc', docMsg],
  ] as const) {
    const stored = known?.[part] ?? undefined
    if (needs?.[part] === false) {
      if (stored !== undefined) reference[part] = Number(stored)
      continue
    }
    const typed = await uiPrompt({ title, message, numeric: true, initial: String(stored ?? '') })
    const number = /^\d+$/.test(typed?.trim() ?? '') ? Number(typed) : 0
    if (number <= 0) return null
    reference[part] = number
  }
  return reference
}
