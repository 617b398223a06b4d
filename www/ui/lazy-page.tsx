import { type ComponentType, lazy, useState } from 'react'

/**
 * A page or a dialog in a module of its own. Once the module is there it is drawn at once; `lazy` alone would still
 * show the loading screen for a moment.
 */
export function lazyPage<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let ready: ComponentType<Props> | undefined
  const fetch = async () => {
    const module = await load()
    ready = module.default
    return module
  }
  const Lazy = lazy(fetch)
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each page, when their table is made.
  const Page = (props: Props) => {
    const [Screen] = useState<ComponentType<Props>>(() => ready ?? (Lazy as unknown as ComponentType<Props>))
    return <Screen {...props} />
  }
  return Object.assign(Page, { load: fetch })
}
