/*
 * Draws the shop's mark at the size its caller asks for, from the logo and name in the shared
 * display state. Corner radius and letter size grow with that size: at 120 they are 26.4 and 48
 * pixels.
 */
import { brandInitials, shownName, useShown } from './display-state'

/** The shop's logo, or the initials of its name. */
export function BrandMark({ size }: { size: number }) {
  const shown = useShown()
  const { logo_base64, show_logo } = shown
  // Only an explicit false hides the mark; a state that never mentioned show_logo still shows it.
  if (show_logo === false) return null
  const square = { width: size, height: size, borderRadius: size * 0.22 }
  if (logo_base64) {
    // A logo may come as a complete data URI or as bare base64, which is then labelled PNG.
    const source = logo_base64.startsWith('data:') ? logo_base64 : `data:image/png;base64,${logo_base64}`
    return <img src={source} alt="" style={square} className="shrink-0 bg-white object-contain" />
  }
  return (
    <span
      style={{ ...square, fontSize: size * 0.4 }}
      className="flex shrink-0 items-center justify-center border-2 border-primary bg-primary-soft font-bold text-primary-ink"
    >
      {brandInitials(shownName(shown))}
    </span>
  )
}
