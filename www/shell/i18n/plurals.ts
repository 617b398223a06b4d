export type Dictionary = { [key: string]: string | Dictionary }

const INLINE_PLURAL = /\{\{count, plural, one\{([^{}]*)\} other\{([^{}]*)\}\}\}/g

/**
 * A text with its plural inside becomes a pair of keys, which the library understands. French and Italian have a
 * third form for millions (`key_many`); it reads like `key_other`.
 */
export function withPlurals(texts: Dictionary): Dictionary {
  const all: Dictionary = {}
  for (const [key, text] of Object.entries(texts)) {
    if (typeof text !== 'string') {
      all[key] = withPlurals(text)
    } else if (text.search(INLINE_PLURAL) >= 0) {
      all[`${key}_one`] = text.replace(INLINE_PLURAL, '$1')
      all[key] = text.replace(INLINE_PLURAL, '$2')
    } else {
      all[key] = text
      const base = key.replace(/_other$/, '')
      if (base !== key && `${base}_one` in texts) all[`${base}_many`] = text
    }
  }
  return all
}
