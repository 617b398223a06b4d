import { useSyncExternalStore } from 'react'

const SOFTWARE_RENDERER_PATTERN =
  /swiftshader|llvmpipe|softpipe|software|basic render|microsoft basic|mesa offscreen|gdi generic/i

interface Motion {
  /** The appearance setting. */
  setting: string
  eco: boolean
  reduced: boolean
  gpu: boolean
}

export const shouldAnimateDesign = ({ setting, eco, reduced, gpu }: Motion) =>
  setting === 'animated' && !eco && !reduced && gpu

let accelerated: boolean | undefined

/** Whether a graphics chip draws this page; asked once, since the test itself takes a moment. */
export function hasGpuAcceleration(): boolean {
  accelerated ??= testGpu()
  return accelerated
}

function testGpu() {
  try {
    const canvas = document.createElement('canvas')
    const gl = canvas.getContext('webgl2') ?? canvas.getContext('webgl')
    if (!gl) return false
    const named = gl.getExtension('WEBGL_debug_renderer_info')
    const renderer = gl.getParameter(named ? named.UNMASKED_RENDERER_WEBGL : gl.RENDERER)
    gl.getExtension('WEBGL_lose_context')?.loseContext()
    return !SOFTWARE_RENDERER_PATTERN.test(String(renderer))
  } catch {
    return false
  }
}

const calm = () => window.matchMedia('(prefers-reduced-motion: reduce)')

function watchMotion(changed: () => void) {
  const query = calm()
  const classes = new MutationObserver(changed)
  query.addEventListener('change', changed)
  classes.observe(document.documentElement, { attributeFilter: ['class'] })
  return () => {
    query.removeEventListener('change', changed)
    classes.disconnect()
  }
}

/** What the device and the person before it ask for, as long as the component lives. */
export const useMotionPrefs = () => ({
  eco: useSyncExternalStore(watchMotion, () => document.documentElement.classList.contains('lite-fx')),
  reduced: useSyncExternalStore(watchMotion, () => calm().matches),
})
