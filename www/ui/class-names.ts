import { type ClassValue, clsx } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

const merge = extendTailwindMerge({
  extend: { theme: { spacing: ['touch'], text: ['2xs'] } },
})

/** Joins class names; where two set the same property, the later one wins. */
export const mergeClassNames = (...parts: ClassValue[]) => merge(clsx(parts))
