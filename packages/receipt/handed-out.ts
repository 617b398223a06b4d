import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

const links = perTill(() => new Set<string>())

/** The address of a document, for a screen that may open it from now on, wherever the back office keeps it. */
export function handOut(till: Pick<Till, 'db'>, url: string): string {
  links(till).add(url)
  return url
}

export const wasHandedOut = (till: Pick<Till, 'db'>, url: string): boolean => links(till).has(url)
