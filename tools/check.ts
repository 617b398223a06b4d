import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** Who may import whom; a folder's name says where its code runs. */
const FORBIDDEN = [
  { from: /^packages\//, to: /^(\.\.\/)+(backend|www|tools)\//, why: 'a package knows nothing above it' },
  {
    from: /^packages\/pos-core\/common\//,
    to: /^node:|^@zoltpos\/(?!pos-core\/)/,
    why: 'both halves use it',
  },
  { from: /^backend\//, to: /(^|\/)(www|tools)\//, why: 'the till knows neither its screens nor its tools' },
  {
    from: /^www\//,
    to: /^node:|(^|\/)tools\/|^@zoltpos\/(local-db|sale-flow|closure|cloud-sync|till)\//,
    why: 'a screen asks through its channels',
  },
]
/** The ways in which code says that something is still missing. */
const NOT_BUILT =
  /not built: (?!\$?\{name)([^'"`<]+)|\b(?:notBuilt|later)\('([^']+)'|<NotBuilt name="([^"]+)"|'([\w:-]+)': later\b/g
const IMPORT = /^\s*(import|export)\s(type\s)?[^'"]*from\s+['"]([^'"]+)['"]/gm

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*.ts', '*.tsx'], {
  encoding: 'utf8',
})
  .split('\n')
  .filter(Boolean)
const wrong: string[] = []
const open = new Map<string, string[]>()

for (const file of files) {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    continue
  }
  const isTest = /\.test\.tsx?$/.test(file)
  for (const [, , onlyType, target] of isTest ? [] : text.matchAll(IMPORT)) {
    const rule = FORBIDDEN.find(({ from, to }) => from.test(file) && to.test(target!))
    if (rule && !onlyType) wrong.push(`${file} imports ${target}: ${rule.why}`)
  }
  if (file === 'tools/check.ts' || isTest) continue
  for (const [, ...names] of text.matchAll(NOT_BUILT))
    open.set(file, [...(open.get(file) ?? []), names.find(Boolean)!])
}

if (open.size > 0) console.log('Not built yet:')
for (const [file, names] of open) console.log(`  ${file}: ${names.join(', ')}`)
if (wrong.length > 0) {
  console.error(`Imports in the wrong direction:\n  ${wrong.join('\n  ')}`)
  process.exit(1)
}
