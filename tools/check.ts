/*
 * Reads the TypeScript files that git knows or would add, finds their imports by pattern and
 * compares where both ends stand in the table of floors. Broken rules gather in one list and
 * unfinished features in another, so a run reports everything at once. Only the first list makes
 * the process fail.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, posix } from 'node:path'

/**
 * From the ground up. A file imports from its own room or from a lower floor, types included; rooms on one floor don't
 * know each other.
 */
const FLOORS = [
  ['packages/pos-core'],
  ['packages/runtime'],
  ['packages/local-db'],
  ['packages/till'],
  ['packages/bill', 'packages/escpos', 'packages/terminals'],
  ['packages/receipt'],
  ['packages/fiscal-engine'],
  ['packages/closure', 'packages/integrity'],
  ['packages/cloud-sync/line'],
  [
    'packages/cloud-sync/catalogue',
    'packages/cloud-sync/people',
    'packages/cloud-sync/shop',
    'packages/cloud-sync/tenders',
    'packages/cloud-sync/orders',
  ],
  ['packages/cloud-sync/receipts'],
  ['packages/cloud-sync/pull', 'packages/cloud-sync/send'],
  ['packages/pos-services/orders/bill'],
  ['packages/pos-services/orders/money'],
  ['packages/pos-services'],
  ['packages/sale-flow'],
  ['packages/fdm', 'packages/fiscal-printers', 'packages/updates', 'packages/remote-assistance'],
  ['packages/lan'],
  ['backend'],
  ['www/locales'],
  ['www/shell'],
  ['www/format'],
  ['www/state', 'www/ui'],
  [
    'www/designs',
    'www/icons',
    'www/idle',
    'www/intake',
    'www/keyboard',
    'www/overlays',
    'www/payment',
    'www/recovery',
    'www/screen-share',
  ],
  ['www/settings'],
  ['www/frame', 'www/login', 'www/customer-display'],
  ['www/register'],
  [
    'www/tables',
    'www/kitchen',
    'www/takeaway',
    'www/remote-orders',
    'www/reservations',
    'www/time-clock',
    'www/onboarding',
  ],
  ['www/app'],
  ['www'],
]
/** Stand above everything, and none of it is shipped. */
const DEVELOPMENT = /^(tools|tests)\//

/** What a folder's code can reach at run time; types alone may come from anywhere below. */
const UNREACHABLE = [
  {
    from: /^packages\/pos-core\/common\//,
    to: /^node:/,
    why: 'both halves use it',
  },
  {
    from: /^www\//,
    to: /^node:|^(backend|packages\/(?!pos-core\/))/,
    why: 'a screen asks through its channels',
  },
]
/** How code says that something is still missing. */
const NOT_BUILT = /not built: ([^'"`<]+)/g
/**
 * Group 1 is set for an import of types alone, group 2 holds the target of a static import or
 * re-export, group 3 that of a dynamic one. The part before "from" may span lines, so a long list
 * of names is matched too.
 */
const IMPORT = /^\s*(?:import|export)\s(type\s)?[^'"]*from\s+['"]([^'"]+)['"]|\bimport\(['"]([^'"]+)['"]\)/gm

/**
 * The longest path comes first because floorOf takes the first match:
 * packages/pos-services/orders/bill would otherwise count as packages/pos-services.
 */
const rooms = FLOORS.flatMap((names, level) => names.map((room) => ({ room, level }))).sort(
  (a, b) => b.room.length - a.room.length,
)
/**
 * The added slash keeps www/app from claiming a folder whose name merely starts that way.
 * Undefined means that the path stands on no floor.
 */
const floorOf = (path: string) => rooms.find(({ room }) => path.startsWith(`${room}/`))

/** Where the imported file lies, or the name of a library. */
const placeOf = (file: string, target: string) =>
  target.startsWith('.') ? posix.join(dirname(file), target) : target.replace(/^@zoltpos\//, 'packages/')

/**
 * Tracked files and new ones that aren't ignored, so a rule applies before the first commit.
 */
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
    // Git still lists a tracked file that was deleted from the working folder.
    continue
  }
  const isTest = /(\.test\.tsx?|\/testing\.ts)$/.test(file)
  const floor = floorOf(file)
  // A file at the root has no slash in its path and needs no floor.
  if (!floor && file.includes('/') && !DEVELOPMENT.test(file))
    wrong.push(`${file} stands in a new folder: give it a floor`)
  // Tests may import from anywhere, so for them there is nothing to go through.
  for (const [, onlyType, named, loaded] of isTest ? [] : text.matchAll(IMPORT)) {
    const target = placeOf(file, (named ?? loaded)!)
    const below = floorOf(target)
    // Equal levels fail too: packages/bill and packages/escpos both have level 4, so neither may
    // import the other.
    if (floor && below && below.room !== floor.room && below.level >= floor.level) {
      wrong.push(`${file} imports ${target}: ${below.room} is not below ${floor.room}`)
    }
    if (floor && DEVELOPMENT.test(target)) wrong.push(`${file} imports ${target}: it isn't part of the till`)
    // Type imports pass this rule, as they are gone at run time, but the floors above still hold
    // for them.
    const rule = UNREACHABLE.find(({ from, to }) => from.test(file) && to.test(target))
    if (rule && !onlyType) wrong.push(`${file} imports ${target}: ${rule.why}`)
  }
  // This file holds the searched words in its own pattern and would report itself.
  if (file === 'tools/check.ts' || isTest) continue
  for (const [, name] of text.matchAll(NOT_BUILT)) open.set(file, [...(open.get(file) ?? []), name!])
}

if (open.size > 0) console.log('Not built yet:')
for (const [file, names] of open) console.log(`  ${file}: ${names.join(', ')}`)
if (wrong.length > 0) {
  console.error(`Against the floors in tools/check.ts:\n  ${wrong.join('\n  ')}`)
  process.exit(1)
}
