import { mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { buildMain, buildScreens } from './build'

const SOURCES = ['backend', 'packages', 'www', 'package-lock.json', 'vite.config.ts', 'tools/build.ts']
const BUILT = ['dist/main.js', 'dist/www/index.html']

/** Tests of a whole till run what was built: it must be what stands in the sources. */
export async function setup() {
  if (Math.min(...BUILT.map(changedAt)) >= Math.max(...SOURCES.map(changedAt))) return
  console.log('Building …')
  const fresh = mkdtempSync('dist-')
  try {
    await Promise.all([buildMain({ outdir: fresh }), buildScreens({ outDir: resolve(fresh, 'www') })])
    putInPlace(fresh)
  } finally {
    rmSync(fresh, { recursive: true, force: true })
  }
}

/** Another run may read or build the same at this moment: each file comes whole, and after those that it names. */
function putInPlace(fresh: string) {
  const depth = (path: string) => path.split('/').length
  const files = readdirSync(fresh, { recursive: true, encoding: 'utf8' })
    .filter((path) => statSync(join(fresh, path)).isFile())
    .sort((a, b) => depth(b) - depth(a))
  for (const path of files) {
    mkdirSync(join('dist', dirname(path)), { recursive: true })
    renameSync(join(fresh, path), join('dist', path))
  }
}

function changedAt(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isDirectory()) return found?.mtimeMs ?? 0
  const inside = readdirSync(path).filter((name) => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
  return Math.max(0, ...inside.map((name) => changedAt(join(path, name))))
}
