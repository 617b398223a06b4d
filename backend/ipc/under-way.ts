/** What has been asked and not been answered yet. */
export interface UnderWay {
  /** Notes the work until it ends. */
  watch<T>(name: string, work: T): T
  /** Names of what runs; what began longer ago than this has been forgotten by whoever should answer. */
  names(withinMs: number): string[]
}

export function createUnderWay(now: () => number): UnderWay {
  const running = new Set<{ name: string; since: number }>()
  return {
    watch(name, work) {
      if (!(work instanceof Promise)) return work
      const entry = { name, since: now() }
      running.add(entry)
      const end = () => void running.delete(entry)
      work.then(end, end)
      return work
    },
    names: (withinMs) => [...running].filter(({ since }) => now() - since < withinMs).map(({ name }) => name),
  }
}

/** The same device, whose calls are noted while they run. */
export const watched = <D extends object>(device: D, { watch }: UnderWay): D =>
  new Proxy(device, {
    get(target, name) {
      const member = Reflect.get(target, name)
      if (typeof member !== 'function') return member
      return (...args: unknown[]) => watch(String(name), member.apply(target, args))
    },
  })
