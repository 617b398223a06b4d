const few = (value: unknown) => typeof value === 'number' && value > 0 && value <= 2

/** At most 2 GB of memory or two processor cores. */
const isLowEndDevice = (device: { deviceMemory?: unknown; hardwareConcurrency?: unknown }) =>
  few(device.deviceMemory) || few(device.hardwareConcurrency)

/** Fewer effects on weak devices and for people who asked for less motion, as long as the page lives. */
export function applyLiteFx() {
  if (typeof window === 'undefined') return
  const calm = window.matchMedia('(prefers-reduced-motion: reduce)')
  const apply = () =>
    document.documentElement.classList.toggle('lite-fx', calm.matches || isLowEndDevice(navigator))
  apply()
  calm.addEventListener('change', apply)
}

/** The mode that the interface last showed; dark when nobody knows. */
export function storedTheme(storage: Pick<Storage, 'getItem'>): 'light' | 'dark' {
  try {
    const kept = JSON.parse(storage.getItem('zoltpos-app') ?? storage.getItem('kelvo-app') ?? '')
    return kept?.state?.theme === 'light' ? 'light' : 'dark'
  } catch {
    return 'dark'
  }
}
