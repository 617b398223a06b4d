import { type ComponentType, lazy, useState } from 'react'
import { loadModule } from '../shell/load-module'

/**
 * A page or a dialog in a module of its own. Once the module is there it is drawn at once; `lazy` alone would still
 * show the loading screen for a moment.
 */
export function lazyPage<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let ready: ComponentType<Props> | undefined
  const fetch = async () => {
    const module = await loadModule(load)
    ready = module.default
    return module
  }
  const Lazy = lazy(() => fetch().catch(inNewPage))
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each page, when their table is made.
  const Page = (props: Props) => {
    const [Screen] = useState<ComponentType<Props>>(() => ready ?? (Lazy as unknown as ComponentType<Props>))
    return <Screen {...props} />
  }
  return Object.assign(Page, { load: fetch })
}

const LOADED_ANEW = 'zoltpos.loadedAnewAt'
const BROKEN_WITHIN_MS = 60_000

/** Older browsers remember for as long as the page lives that a module didn't come. */
function inNewPage(reason: unknown): Promise<never> {
  if (Date.now() - Number(sessionStorage.getItem(LOADED_ANEW)) < BROKEN_WITHIN_MS) throw reason
  sessionStorage.setItem(LOADED_ANEW, String(Date.now()))
  loadAnew()
  return new Promise(() => {})
}
