declare global {
  /** Stands in the page itself, for when no module comes. */
  function loadAnew(): void
}

const PAUSES_MS = [200, 500, 1000, 2000]

/**
 * For what is loaded when it is needed: while the network changes, Chromium drops everything that is on its way, also
 * from this device.
 */
export async function loadModule<Module>(load: () => Promise<Module>): Promise<Module> {
  for (const ms of PAUSES_MS) {
    try {
      return await load()
    } catch {
      await new Promise((next) => setTimeout(next, ms))
    }
  }
  return load()
}
