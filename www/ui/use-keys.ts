import { createContext, useContext, useEffect, useEffectEvent } from 'react'
import { type KeyHandler, listenForKeys } from '../shell/keys'
import { LAYERS } from './layers'

/** The level of the layer that a component is drawn in. */
export const LevelContext = createContext<number>(LAYERS.page)

/** Physical keys for this component, while nothing covers it. */
export function useKeys(handle: KeyHandler, { covers = false, enabled = true } = {}) {
  const level = useContext(LevelContext)
  const latest = useEffectEvent(handle)
  useEffect(() => {
    if (enabled) return listenForKeys((event) => latest(event), { level, covers })
  }, [level, covers, enabled])
}
