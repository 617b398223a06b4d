/*
 * Draws the logo, which can be neither dragged nor selected, sized by the caller's `className`.
 */
import { mergeClassNames } from './class-names'
import mark from './mark.svg'

export const AppLogo = ({ className }: { className?: string }) => (
  <img
    src={mark}
    alt="ZoltPOS"
    draggable={false}
    className={mergeClassNames('shrink-0 select-none object-contain', className)}
  />
)
