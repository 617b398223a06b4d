import { type ComponentProps, useContext } from 'react'
import { createPortal } from 'react-dom'
import { INSIDE, LAYERS, type LayerName } from './layers'
import { LevelContext } from './use-keys'

interface LayerProps extends ComponentProps<'div'> {
  on: LayerName
}

/** Something that lies over the page, at its place in the table of layers. Keys asked for inside belong to it. */
export function Layer({ on, style, children, ...rest }: LayerProps) {
  const around = useContext(LevelContext)
  const level = Math.max(LAYERS[on], around + INSIDE)
  return createPortal(
    <LevelContext value={level}>
      <div {...rest} data-layer={level} style={{ position: 'fixed', zIndex: level, ...style }}>
        {children}
      </div>
    </LevelContext>,
    document.body,
  )
}
