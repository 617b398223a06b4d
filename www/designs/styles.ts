/*
 * Makes the inline styles for the three nested levels of a design: the stage gives perspective,
 * the scene tilts, and the layers stand at their depths. Shadow and floating are added to a layer
 * only where its values ask for them. The keyframes live in a style element that must be in the
 * page before the animation can move anything.
 */
import type { Design, DesignLayer } from '@zoltpos/pos-core/designs/validate-design'
import type { CSSProperties } from 'react'
import { fillPaletteTokens, type Palette } from './palette'

export function designStageStyle(design: Design, palette: Palette): CSSProperties {
  const { aspect, perspective, background } = design
  return {
    position: 'relative',
    width: '100%',
    aspectRatio: aspect.join(' / '),
    perspective: `${perspective}px`,
    perspectiveOrigin: '50% 45%',
    overflow: 'visible',
    background: background
      ? fillPaletteTokens(
          `linear-gradient(${background.angle}deg, ${background.from}, ${background.to})`,
          palette,
        )
      : 'transparent',
  }
}

/**
 * Without `preserve-3d` the layers would be flattened into the plane of the scene, and their
 * depths would no longer shift them against each other.
 */
export const designSceneStyle = ({ zoom, tilt }: Design): CSSProperties => ({
  position: 'absolute',
  inset: 0,
  transformStyle: 'preserve-3d',
  transform: `scale(${zoom}) rotateX(${tilt.x}deg) rotateY(${tilt.y}deg)`,
})

/**
 * The negative delay starts a layer partway through its cycle, so layers don't move in step: phase
 * 0.55 of 12 seconds gives -6.60s.
 */
export function designLayerStyle(layer: DesignLayer, design: Design, animate: boolean): CSSProperties {
  const { depth, float } = layer
  // Undoes what perspective would enlarge: depth shows in how the layers shift, not in their size.
  const scale = ((design.perspective - depth) / design.perspective).toFixed(4)
  return {
    position: 'absolute',
    left: `${layer.x}%`,
    top: `${layer.y}%`,
    width: `${layer.w}%`,
    height: 'auto',
    opacity: layer.opacity,
    transform: `translateZ(${depth}px) scale(${scale}) rotate(${layer.rotate}deg)`,
    userSelect: 'none',
    pointerEvents: 'none',
    ...(layer.shadow > 0 && { filter: shadowOf(layer) }),
    ...(animate &&
      float &&
      float.amp > 0 && {
        '--rd-amp': `${float.amp}px`,
        animation: `${FLOAT} ${float.period}s ease-in-out ${(-float.phase * float.period).toFixed(2)}s infinite`,
      }),
  }
}

/** The nearer a layer, the longer and softer its shadow. */
function shadowOf({ depth, shadow }: DesignLayer) {
  // Runs from 0 at depth -600 through 0.5 at depth 0 to 1 at 600. Depth 240 gives 0.7; with shadow
  // 0.9 that makes a blur of 27, an offset of 20 and an opacity of 0.32.
  const near = Math.max(0, (depth + 600) / 1200)
  const blur = Math.round(6 + 34 * near * shadow)
  const offset = Math.round(4 + 26 * near * shadow)
  return `drop-shadow(0 ${offset}px ${blur}px rgba(28,25,23,${(0.12 + 0.22 * shadow).toFixed(2)}))`
}

const FLOAT = 'zoltdesign-float'

/** Once per page, and only where something floats. */
export function ensureFloatKeyframes() {
  // The element in the page is itself the mark that the work is done, so repeated calls add
  // nothing.
  if (document.querySelector('style[data-zoltdesign]')) return
  const style = document.createElement('style')
  style.dataset.zoltdesign = ''
  // Beside the layer's own transform, not in its place.
  style.textContent = `@keyframes ${FLOAT} { 0%, 100% { translate: 0 0 } 50% { translate: 0 calc(-1 * var(--rd-amp, 8px)) } }`
  document.head.append(style)
}
