import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { listenForKeys } from '../shell/keys'
import { useAuthStore } from '../state/auth'
import { LAYERS, levelOf } from '../ui/layers'
import { forgetTap } from '../ui/second-tap'
import { swallowNextClick } from '../ui/swallow-click'
import { createIdleWatch } from './idle-watch'
import { Screensaver } from './screensaver'

const ACTIVITY = ['pointermove', 'wheel'] as const

/** Shows the screensaver when nobody uses the till. */
export function IdleWatcher() {
  const [idle] = useState(createIdleWatch)
  const { config, resting } = useStore(idle.store)
  useEffect(() => idle.attach(), [idle])
  useEffect(() => listenForUse(idle), [idle])

  if (!config || !resting) return null
  return (
    <Screensaver
      mediaType={config.mediaType}
      mediaSrc={config.media}
      gallery={config.gallery}
      galleryIntervalMs={config.galleryIntervalMs}
      brandName={config.brandName}
      logoSrc={config.logo}
      onDismiss={idle.wake}
    />
  )
}

function listenForUse({ store, active, wake, refresh }: ReturnType<typeof createIdleWatch>) {
  const options = { capture: true, passive: true }
  const pressed = ({ target }: PointerEvent) => {
    if (!store.getState().resting) return active()
    // A dialog over the screensaver takes its press; what lies below it must not.
    if (levelOf(target as Element) <= LAYERS.screensaver) swallowNextClick()
    // Who wakes the login page types at once.
    if (!useAuthStore.getState().isAuthenticated) forgetTap()
    wake()
  }
  const focused = () => void refresh()

  // Before anybody else: a key that the page uses up is still a sign of life.
  const stopKeys = listenForKeys(
    () => {
      if (store.getState().resting) wake()
      else active()
      return false
    },
    { level: Number.POSITIVE_INFINITY },
  )
  window.addEventListener('pointerdown', pressed, options)
  for (const name of ACTIVITY) window.addEventListener(name, active, options)
  window.addEventListener('focus', focused)
  return () => {
    stopKeys()
    window.removeEventListener('pointerdown', pressed, options)
    for (const name of ACTIVITY) window.removeEventListener(name, active, options)
    window.removeEventListener('focus', focused)
  }
}
