import drawings from './category-icons.json'

/** Drawings on a 24 × 24 grid, in outlines of the text colour, shared with the back office. */
const CATEGORY_ICON_SET: {
  groups: { id: string; icons: string[] }[]
  icons: Record<string, string>
} = drawings
export const CATEGORY_ICON_GROUPS = CATEGORY_ICON_SET.groups
export const CATEGORY_ICON_SVGS = CATEGORY_ICON_SET.icons

const ICON_VALUE_PREFIX = 'svg:'

export const toIconValue = (key: string) => `${ICON_VALUE_PREFIX}${key}`

type ResolvedIcon = { kind: 'text'; text: string } | { kind: 'svg'; key: string; markup: string }

/** What a category's icon value stands for: one of our drawings, or an older catalogue's emoji. */
export function resolveCategoryIcon(value: string | null | undefined): ResolvedIcon | null {
  const text = value?.trim()
  if (!text) return null
  if (!text.startsWith(ICON_VALUE_PREFIX)) return { kind: 'text', text }
  const key = text.slice(ICON_VALUE_PREFIX.length)
  return Object.hasOwn(CATEGORY_ICON_SVGS, key)
    ? { kind: 'svg', key, markup: CATEGORY_ICON_SVGS[key]! }
    : null
}
