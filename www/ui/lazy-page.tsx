import { type ComponentType, lazy, useState } from 'react'

/**
 * A page in a module of its own. Once the module is there the page is drawn at once; `lazy` alone would still show
 * the loading screen for a moment.
 */
export function lazyPage(load: () => Promise<{ default: ComponentType }>) {
  let ready: ComponentType | undefined
  const fetch = async () => {
    const module = await load()
    ready = module.default
    return module
  }
  const Lazy = lazy(fetch)
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each page, when their table is made.
  const Page = () => {
    const [Screen] = useState(() => ready ?? Lazy)
    return <Screen />
  }
  return Object.assign(Page, { load: fetch })
}
