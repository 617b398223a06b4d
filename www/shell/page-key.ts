declare global {
  /** The desktop's window puts the page's key here before anything runs. */
  var zoltKey: string | undefined
}

const KEY = 'zoltpos-key'

/**
 * Where the till has no window of its own, whoever opens its page in a browser gives the key behind the "#". It must
 * not stay in the address, where anybody who looks at the screen reads it; a reload finds it in the tab's own storage.
 */
export function takeKey(location: Location, history: History, storage: Storage) {
  const fragment = new URLSearchParams(location.hash.slice(1))
  const key = fragment.get('key')
  if (!key) return storage.getItem(KEY)
  storage.setItem(KEY, key)
  const route = fragment.get('route')
  history.replaceState(null, '', `${location.pathname}${location.search}${route ? `#${route}` : ''}`)
  return key
}

/** What lets this page in at the main process; it can be taken once. */
export function pageKey(): string | null {
  const key = globalThis.zoltKey
  delete globalThis.zoltKey
  return key ?? takeKey(location, history, sessionStorage)
}
