import { rmSync } from 'node:fs'
import { type BuildOptions, build as bundle } from 'esbuild'
import { build as buildPages } from 'vite'

/** Compiled parts and what reads files beside itself can't be bundled. */
export const mainProcess: BuildOptions = {
  entryPoints: { main: 'backend/main.ts', 'backup-worker': 'packages/local-db/backup-worker.ts' },
  outdir: 'dist',
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  sourcemap: true,
  logLevel: 'warning',
  external: ['better-sqlite3-multiple-ciphers', 'bcrypt', 'pdfkit'],
  banner: { js: "import{createRequire}from'node:module';const require=createRequire(import.meta.url);" },
}

export const buildMain = () => bundle(mainProcess)
export const buildScreens = () => buildPages({ logLevel: 'warn' })

if (process.argv[1]?.endsWith('build.ts')) {
  const part = process.argv[2]
  if (!part) rmSync('dist', { recursive: true, force: true })
  await Promise.all([part !== 'www' && buildMain(), part !== 'main' && buildScreens()])
}
