/** Where a drawing may not go: to code, to other addresses, or to what hides either. */
const FORBIDDEN: [finding: string, construct: RegExp][] = [
  ['script', /<\s*script/i],
  ['foreignObject', /<\s*foreignObject/i],
  ['élément interdit', /<\s*(iframe|embed|object|audio|video|canvas|style)\b/i],
  ['DOCTYPE / ENTITY', /<!\s*(DOCTYPE|ENTITY)/i],
  ['instruction de traitement', /<\?/],
  ['gestionnaire d’événement', /\son[a-z]+\s*=/i],
  ['javascript:', /javascript\s*:/i],
  ['@import', /@import/i],
  ['url() externe', /url\((?!#)/i],
  ['animation de lien', /<\s*(set\b|animate)[^<]*?\battributeName\s*=\s*["']?\s*(xlink:)?href\b/i],
]

/**
 * One group for each kind of quote; the one that took no part is undefined. The g flag is there
 * for matchAll, which works on a copy and leaves no position behind for the next drawing.
 */
const LINK = /(?:xlink:)?href\s*=\s*(?:"([^"]*)"|'([^']*)')/gi
/**
 * Anchored at both ends, so that the whole address must be base64 data of one of these raster
 * types. An embedded SVG is refused: it would be a drawing that nobody has looked into.
 */
const EMBEDDED_IMAGE = /^data:image\/(png|jpeg|webp);base64,[a-zA-Z\d+/=\s]*$/

/** What is wrong with a layer's drawing; each finding once. */
export function checkSvg(svg: unknown): string[] {
  // A set, so that two event handlers give one finding; it keeps the order in which findings came
  // up.
  const findings = new Set<string>()
  const text = typeof svg === 'string' ? svg.trim() : ''
  if (!/^<svg[\s>]/i.test(text) || !/<\/svg>$/i.test(text)) findings.add('doit être un élément <svg> complet')
  if (typeof svg !== 'string') return [...findings]

  for (const [finding, construct] of FORBIDDEN) if (construct.test(svg)) findings.add(finding)
  for (const [, double, single] of svg.matchAll(LINK)) {
    const target = (double ?? single ?? '').trim()
    // An empty link is refused too, being neither a fragment nor an image. The finding quotes 40
    // characters at most.
    if (!target.startsWith('#') && !EMBEDDED_IMAGE.test(target))
      findings.add(`lien interdit (${target.slice(0, 40)})`)
  }
  return [...findings]
}
