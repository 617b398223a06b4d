import type { ReactNode } from 'react'
import { Layer } from '../ui/layer'

/** One line over every screen, which makes room for it. Presses go through it. */
export const Banner = ({ children }: { children: ReactNode }) => (
  <Layer on="banner" data-banner className="pointer-events-none inset-x-0 top-0">
    <p role="status" className="truncate bg-warning px-4 text-center text-xs/6 font-bold text-black">
      {children}
    </p>
  </Layer>
)
