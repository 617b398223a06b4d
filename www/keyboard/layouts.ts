/**
 * Holds the character rows of the on-screen keyboard and the few choices kept in localStorage.
 * Storage that throws is treated as holding nothing, so the keyboard falls back to its defaults.
 */
export const KEYBOARD_LAYOUTS = {
  azerty: ['azertyuiop', 'qsdfghjklm', "wxcvbn'-"],
  qwerty: ['qwertyuiop', 'asdfghjkl', "zxcvbnm'-"],
  qwertz: ['qwertzuiop', 'asdfghjkl', "yxcvbnm'-"],
}

export type LayoutName = keyof typeof KEYBOARD_LAYOUTS

export const DIGIT_ROW = '1234567890'
export const ACCENT_ROW = 'éèêàçù@.,'

export const SYMBOL_PAGES = [
  ['€@#&_-+()/', '*"\':;!?%=', '.,<>£$'],
  ['[]{}§^~`|\\', '«»±×÷¢¥©®', '°…·¿¡™'],
]

export const VK_LAYOUT_KEY = 'vk-layout'
export const VK_EMOJI_RECENT_KEY = 'vk-emoji-recent'
export const RECENT_EMOJI = 32

/** What somebody chose on this till, else what people who speak the language there are used to. */
export function loadKeyboardLayout(language: string | undefined, country?: string): LayoutName {
  const kept = read(VK_LAYOUT_KEY)
  // Only an own key of the table counts, so leftover text such as "toString" falls through to the
  // language default.
  if (kept && Object.hasOwn(KEYBOARD_LAYOUTS, kept)) return kept as LayoutName
  return language === 'fr' || country === 'BE' ? 'azerty' : 'qwerty'
}

export function loadRecentEmoji(): string[] {
  try {
    // Broken JSON lands in the catch; valid JSON that is no array, such as {}, gives an empty list
    // too.
    const kept = JSON.parse(read(VK_EMOJI_RECENT_KEY) ?? '')
    return Array.isArray(kept) ? kept.map(String).slice(0, RECENT_EMOJI) : []
  } catch {
    return []
  }
}

function read(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function remember(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // Kept until the page closes.
  }
}
