import type { Log } from '@zoltpos/runtime/log'

/** Makes the raster of a logo; null when the picture can't be read. */
export type Logo = (base64: string, widthDots: number) => Promise<Uint8Array | null>

/** Shops print one logo on every ticket, so the last one is kept ready. */
export function logoMaker(log: Log): Logo {
  let last: { key: string; raster: Uint8Array | null } | null = null
  return async (base64, widthDots) => {
    const key = `${widthDots} ${base64}`
    // What reads pictures takes its time to load, which a starting till doesn't have.
    const { makeRaster } = await import('./raster')
    if (last?.key !== key) last = { key, raster: makeRaster(base64, widthDots, log) }
    return last.raster
  }
}
