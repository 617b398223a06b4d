/**
 * Lets whoever waits for the one thread have it; long work does so between its portions. Two turns: the first may end before
 * anybody has looked at the network.
 */
export const letOthers = () => new Promise<void>((next) => void setImmediate(() => setImmediate(next)))

export function* portionsOf<T>(items: readonly T[], size: number) {
  for (let start = 0; start < items.length; start += size) yield items.slice(start, start + size)
}
