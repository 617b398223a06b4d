import { rmSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { type BuildOptions, build as bundle } from 'esbuild'
import { type BuildEnvironmentOptions, build as buildPages, type Plugin, type PluginOption } from 'vite'
import { licencesOf } from './licences'

/** Compiled parts and what reads files beside itself can't be bundled. */
export const mainProcess: BuildOptions = {
  entryPoints: {
    main: 'backend/main.ts',
    'backup-worker': 'packages/local-db/backup-worker.ts',
    'facts-reader': 'backend/device/facts-reader.ts',
  },
  outdir: 'dist',
  bundle: true,
  // A till that starts reads only what it needs for its first answer.
  splitting: true,
  chunkNames: 'later/[name]-[hash]',
  platform: 'node',
  target: 'node20',
  format: 'esm',
  sourcemap: true,
  logLevel: 'warning',
  external: ['better-sqlite3-multiple-ciphers', 'bcrypt', 'pdfkit', 'systeminformation'],
  // Keys that sign price catalogues and releases, as JSON: they belong to the build, not to a setting that somebody could change.
  define: {
    'process.env.ZOLTPOS_CATALOG_KEYS': JSON.stringify(process.env.ZOLTPOS_CATALOG_KEYS ?? ''),
    'process.env.ZOLTPOS_RELEASE_KEYS': JSON.stringify(process.env.ZOLTPOS_RELEASE_KEYS ?? ''),
  },
  // Under a name of its own: our files may import the same function.
  banner: { js: "import{createRequire as $r}from'node:module';const require=$r(import.meta.url);" },
}

/** Answers the files that are in it. */
export const buildMain = async (options?: BuildOptions) =>
  Object.keys((await bundle({ ...mainProcess, ...options, metafile: true })).metafile.inputs)

const noteFiles = (files: string[]): Plugin => ({
  name: 'note-files',
  generateBundle(_options, written) {
    files.push(...this.getModuleIds())
    for (const file of Object.values(written))
      if (file.type === 'asset') files.push(...file.originalFileNames.map((name) => resolve('www', name)))
  },
})

/** Answers the files that are in it. */
export async function buildScreens(build?: BuildEnvironmentOptions, plugins: PluginOption[] = []) {
  // Its base styles are in ours, and no list says so.
  const files = [resolve('node_modules/tailwindcss/index.css')]
  const { NODE_ENV } = process.env
  // A test runner's own would give the interface's slow form, which does everything twice to find faults.
  process.env.NODE_ENV = 'production'
  try {
    await buildPages({ logLevel: 'warn', build, plugins: [...plugins, noteFiles(files)] })
    return files
  } finally {
    if (NODE_ENV) process.env.NODE_ENV = NODE_ENV
    else delete process.env.NODE_ENV
  }
}

export async function build() {
  rmSync('dist', { recursive: true, force: true })
  return (await Promise.all([buildMain(), buildScreens()])).flat()
}

/** Tills take a release only when one of their own keys has signed it; without a key they would take anything. */
function requireReleaseKeys() {
  const keys = Object.values(JSON.parse(process.env.ZOLTPOS_RELEASE_KEYS || '{}'))
  if (keys.length > 0 && keys.every((key) => Buffer.from(String(key), 'base64').length === 32)) return
  console.error('A release needs its keys in ZOLTPOS_RELEASE_KEYS: see tools/updates/sign.ts.')
  process.exit(1)
}

if (process.argv[1]?.endsWith('build.ts')) {
  const part = process.argv[2]
  if (part === 'release') {
    requireReleaseKeys()
    writeFileSync('dist/licences.txt', licencesOf(await build()))
  } else await (part === 'main' ? buildMain() : part === 'www' ? buildScreens() : build())
}
