/** As much XML as a printer's commands need: elements and their attributes. */
export interface Element {
  name: string
  attributes: Record<string, string | undefined>
  children: Element[]
}

/**
 * The sticky flag makes each match begin where the last one ended, so anything that fits neither a
 * tag nor text, such as a comment, stops the parse instead of being skipped.
 */
const TAG = /<(\/?)([\w:]+)((?:\s+[\w:]+="[^"<]*")*)\s*(\/?)>|([^<]+)/gy
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** Null for what is no XML. */
export function parseXml(text: string): Element | null {
  const root: Element = { name: '', attributes: {}, children: [] }
  // The elements not closed yet, innermost last, below them a nameless root that no closing tag
  // can match.
  const open = [root]
  const body = text.replace(/^<\?xml[^>]*\?>/, '')
  TAG.lastIndex = 0
  for (let end = 0; end < body.length; end = TAG.lastIndex) {
    const tag = TAG.exec(body)
    if (!tag) return null
    const [, closing, name, attributes = '', alone] = tag
    // Text between tags is dropped.
    if (!name) continue
    if (closing) {
      if (open.pop()?.name !== name) return null
      continue
    }
    const element: Element = { name, attributes: attributesOf(attributes), children: [] }
    open.at(-1)!.children.push(element)
    if (!alone) open.push(element)
  }
  // Anything left open besides the root makes it null. Of several outermost elements the first is
  // returned.
  return open.length === 1 ? (root.children[0] ?? null) : null
}

const attributesOf = (text: string) =>
  Object.fromEntries(
    [...text.matchAll(/([\w:]+)="([^"]*)"/g)].map(([, name, value]) => [name!, plain(value!)]),
  )

/**
 * Replaces in one pass, so "&amp;lt;" becomes "&lt;" and not "<". An unknown "&euro;" becomes
 * "?euro?".
 */
const plain = (text: string) => text.replace(/&(\w+);/g, (_, name: string) => ENTITIES[name] ?? `?${name}?`)
