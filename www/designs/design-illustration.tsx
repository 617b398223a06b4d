/*
 * Picks a design for a slot and draws its layers as images inside a stage and a tilted scene. A
 * design passed in wins over the published one, and the built-in one fills the gap, unless the
 * setting is "off". The shop's colour and mode become a palette that is written into each SVG
 * before it turns into a data URI. Layers start still, and float only after an idle-time test
 * finds a graphics chip.
 */
import type { Design, DesignSlot } from '@zoltpos/pos-core/designs/validate-design'
import { type CSSProperties, useEffect, useMemo, useState } from 'react'
import { useAppStore } from '../state/appearance'
import { BUILTIN_DESIGNS } from './login-comptoir'
import { hasGpuAcceleration, shouldAnimateDesign, useMotionPrefs } from './motion'
import { designPalette, layerDataUri } from './palette'
import { designLayerStyle, designSceneStyle, designStageStyle, ensureFloatKeyframes } from './styles'
import { useDesign } from './use-design'

interface DesignIllustrationProps {
  slot: DesignSlot
  /** Takes the place of the published one. */
  design?: Design
  /** The box may use `--aspect`, the scene's width by its height. */
  className?: string
}

/** A picture in layers, in the shop's colours: the published one, or the till's own. */
export function DesignIllustration({ slot, design, className }: DesignIllustrationProps) {
  // Asked even when `design` is given, because hooks must run in the same order on each render.
  const published = useDesign(slot)
  const setting = useAppStore((state) => state.appearance.illustrations)
  const chosen = design ?? published ?? BUILTIN_DESIGNS[slot]
  return chosen && setting !== 'off' ? (
    <Scene design={chosen} setting={setting} className={className} />
  ) : null
}

function Scene({ design, setting, className }: { design: Design; setting: string; className?: string }) {
  const primaryColor = useAppStore((state) => state.appearance.primaryColor)
  const mode = useAppStore((state) => state.appearance.mode)
  const palette = useMemo(() => designPalette(primaryColor, mode), [primaryColor, mode])
  // Kept between renders, so switching the animation on does not encode the SVGs again.
  const pictures = useMemo(
    () => design.layers.map((layer) => layerDataUri(layer.svg, palette)),
    [design, palette],
  )
  const animate = useAnimated(setting)
  const box = { '--aspect': design.aspect[0] / design.aspect[1], pointerEvents: 'none' } as CSSProperties

  return (
    <div
      aria-hidden
      className={className}
      style={{ ...box, userSelect: 'none' }}
      data-design={design.id}
      data-design-revision={design.revision}
      data-animated={animate ? '1' : '0'}
    >
      <div style={designStageStyle(design, palette)}>
        <div style={designSceneStyle(design)}>
          {design.layers.map((layer, at) => (
            <img
              key={layer.id}
              src={pictures[at]}
              alt=""
              draggable={false}
              decoding="async"
              style={designLayerStyle(layer, design, animate)}
            />
          ))}
        </div>
      </div>
    </div>
  )
}

function useAnimated(setting: string) {
  const prefs = useMotionPrefs()
  // `gpu: true` leaves only the setting and the preferences to decide, so the costly test is
  // skipped where they already forbid movement.
  const wanted = shouldAnimateDesign({ ...prefs, setting, gpu: true })
  const [gpu, setGpu] = useState(false)
  useEffect(() => {
    if (!wanted) return
    // The test takes a moment, and somebody may be typing a code.
    const asked = requestIdleCallback(() => {
      if (!hasGpuAcceleration()) return
      ensureFloatKeyframes()
      setGpu(true)
    })
    return () => cancelIdleCallback(asked)
  }, [wanted])
  // `gpu` stays true once found, so `wanted` must still be checked for movement to stop when a
  // preference changes.
  return wanted && gpu
}
