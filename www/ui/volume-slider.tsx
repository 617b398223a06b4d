/**
 * A labelled range input in steps of 5, with its value shown beside it as a percentage. The parent
 * holds the value: onChange reports it while it moves, and onRelease tells separately when the
 * pointer or key is let go.
 */
interface VolumeSliderProps {
  label: string
  /** 0 to 100. */
  value: number
  disabled?: boolean
  /**
   * Gets a number, converted from the string that the input holds.
   */
  onChange: (value: number) => void
  /** The finger or the key is off the slider. */
  onRelease?: () => void
}

export const VolumeSlider = ({ label, value, disabled, onChange, onRelease }: VolumeSliderProps) => (
  <label className="flex min-h-touch min-w-0 flex-1 items-center gap-4 has-disabled:opacity-50">
    <span className="text-sm font-medium">{label}</span>
    <input
      type="range"
      min={0}
      max={100}
      step={5}
      value={value}
      disabled={disabled}
      onChange={({ target }) => onChange(Number(target.value))}
      onPointerUp={onRelease}
      onKeyUp={onRelease}
      className="h-touch min-w-0 flex-1 accent-primary"
    />
    <span className="w-14 text-right tabular-nums">{value} %</span>
  </label>
)
