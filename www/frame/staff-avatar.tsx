/*
 * Fills the same round box of `size` pixels with either picture or letter, so one can replace the
 * other without moving its neighbours.
 */
import { contrastTextColor } from '../format/colour'

interface StaffAvatarProps {
  name: string
  color?: string | null
  photo?: string | null
  size?: number
}

/** A staff member's photo, or the first letter on their colour. */
export function StaffAvatar({ name, color, photo, size = 40 }: StaffAvatarProps) {
  const box = { width: size, height: size }
  // An empty string falls back to orange too, not just null or undefined.
  const ground = color || '#F97316'
  if (photo) return <img src={photo} alt="" style={box} className="shrink-0 rounded-full object-cover" />
  // Spreading the name splits it by code point, so a leading emoji stays whole; an empty name
  // leaves a bare circle. At size 40 the letter is 16.8 px.
  return (
    <span
      aria-hidden
      style={{ ...box, background: ground, color: contrastTextColor(ground), fontSize: size * 0.42 }}
      className="flex shrink-0 items-center justify-center rounded-full font-bold"
    >
      {[...name][0]?.toUpperCase()}
    </span>
  )
}
