import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const LICENCE = /^(licen[cs]e|copying|ofl)\b/i

/** Which package a file of the build comes from; null for our own. */
const packageOf = (file: string) =>
  /.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(file.replace(/^\0/, ''))?.[0] ?? null

/** The licences of all that others made and that is in a build of these files. Throws where a package has none. */
export function licencesOf(files: Iterable<string>): string {
  const texts = new Map<string, string>()
  for (const folder of new Set([...files].flatMap((file) => packageOf(file) ?? []))) {
    const { name, version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
    const own = readdirSync(folder).filter((file) => LICENCE.test(file))
    if (own.length === 0) throw new Error(`${name} comes without its licence`)
    texts.set(
      `${name} ${version}`,
      own.map((file) => readFileSync(join(folder, file), 'utf8').trim()).join('\n\n'),
    )
  }
  return [...texts]
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([name, text]) => `${name}\n${'='.repeat(name.length)}\n\n${text}\n`)
    .join('\n\n')
}
