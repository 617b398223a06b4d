/*
 * Draws the resting screen: logo, name and time over a glow in the logo's colour. The logo goes
 * from LogoCard into useGlow, which waits for its dominant colour and has glowColor make it bright
 * enough. If the image fails to load, the app's logo takes its place and the glow returns to the
 * default. The clock and the drift each keep their own state and draw the card anew when they
 * change.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { dominantColor, settingChannels } from '../format/colour'
import { dateLocale } from '../format/locale'
import { imageSource } from '../state/appearance'
import { AppLogo } from '../ui/app-logo'
import { mergeClassNames } from '../ui/class-names'
import { useMinuteClock } from './use-minute-clock'

const DEFAULT_GLOW_COLOR = '#1E7BF2'
const DRIFT_MS = 60_000
/**
 * The furthest shift from the middle, in either direction and on both axes.
 */
const DRIFT_PX = 28

interface LogoCardProps {
  brandName: string
  logoSrc?: string | null
  /**
   * When false, the hint is hidden but keeps its space, so the rest of the card doesn't jump.
   */
  showHint: boolean
}

/** The shop's name and the time, on a dark ground that glows in the colour of its logo. */
export function LogoCard({ brandName, logoSrc, showHint }: LogoCardProps) {
  const { t } = useTranslation()
  // Keeps the address that failed instead of a flag, so that a different logo still gets its try.
  const [broken, setBroken] = useState<string>()
  const wanted = imageSource(logoSrc)
  const logo = wanted === broken ? undefined : wanted
  // Undefined while the colour is being found; the glow stays transparent until then and fades in.
  const glow = useGlow(logo)
  const drift = useDrift()
  const now = useMinuteClock()
  const show = (form: Intl.DateTimeFormatOptions) => now.toLocaleString(dateLocale(), form)

  return (
    <div className="relative flex h-full flex-col overflow-hidden bg-[#08090c] text-white">
      <div
        className={mergeClassNames(
          'absolute inset-0 transition-opacity duration-700',
          glow ? 'opacity-20' : 'opacity-0',
        )}
        style={{ background: `radial-gradient(75% 65% at 50% 0%, ${glow ?? 'transparent'}, transparent)` }}
      />
      <div
        className="relative flex min-h-0 flex-1 flex-col items-center justify-center gap-[4vh] px-10 text-center transition-transform duration-[3s] ease-in-out"
        style={{ transform: `translate(${drift.x}px, ${drift.y}px)` }}
      >
        <div className="flex max-w-full flex-col items-center gap-[3vh]">
          <span className="flex size-[clamp(96px,20vh,176px)] items-center justify-center rounded-[22%] bg-white p-[3vh]">
            {logo ? (
              <img
                src={logo}
                alt=""
                className="max-h-full max-w-full object-contain"
                onError={() => setBroken(wanted)}
              />
            ) : (
              <AppLogo className="size-full" />
            )}
          </span>
          <p className="max-w-full truncate text-3xl font-semibold tracking-tight">{brandName}</p>
        </div>
        <div>
          <p className="text-[clamp(5rem,22vh,13rem)] font-extralight leading-none tracking-tighter tabular-nums">
            {show({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })}
          </p>
          <p className="mt-[2vh] text-xl text-white/70 first-letter:uppercase">
            {show({ weekday: 'long', day: 'numeric', month: 'long' })}
          </p>
        </div>
      </div>
      <p className={mergeClassNames('relative pb-[5vh] text-center text-white/55', !showHint && 'invisible')}>
        {t('idle.touch_to_continue')}
      </p>
    </div>
  )
}

function useGlow(logo: string | undefined) {
  // The colour is kept with its logo, so that an earlier logo's colour isn't shown for a new one.
  const [found, setFound] = useState<{ logo: string; colour: string }>()
  useEffect(() => {
    if (!logo) return
    // Set when the logo changes or the card goes away, so that a late answer can't replace a newer
    // one.
    let gone = false
    void dominantColor(logo).then((colour) => {
      if (!gone) setFound({ logo, colour: glowColor(colour) })
    })
    return () => {
      gone = true
    }
  }, [logo])
  if (!logo) return DEFAULT_GLOW_COLOR
  return found?.logo === logo ? found.colour : undefined
}

/** Bright enough to be seen on black; a grey logo glows white. */
export function glowColor(colour: string | null): string {
  // Anything but a # with six hex digits, null included, ends in the default colour.
  const rgb = /^#[\da-f]{6}$/i.test(colour ?? '') ? settingChannels(colour!) : null
  if (!rgb) return DEFAULT_GLOW_COLOR
  const brightest = Math.max(...rgb)
  // Black is caught first, as the division needs a brightest channel above zero. The quotient is
  // the saturation: #336699 has (153 - 51) / 153, about 0.67, and keeps its hue, while #808080 has
  // 0 and turns white.
  if (brightest === 0 || (brightest - Math.min(...rgb)) / brightest < 0.18) return '#FFFFFF'
  // One factor for all three channels keeps the hue and brings the brightest to at least 170. It
  // is above 1 only when the brightest lies below 170, so no channel can pass 255.
  const lift = Math.max(1, 170 / brightest)
  const hex = rgb.map((channel) =>
    Math.round(channel * lift)
      .toString(16)
      .padStart(2, '0'),
  )
  return `#${hex.join('')}`.toUpperCase()
}

/** Moves a little every minute, to spare the screen. */
function useDrift() {
  const [drift, setDrift] = useState({ x: 0, y: 0 })
  useEffect(() => {
    // Asked once, when the card appears: with reduced motion no timer starts and the card stays in
    // the middle.
    if (window.matchMedia('(prefers-reduced-motion: reduce)').matches) return
    // Each step is drawn afresh from -28 to 28 and replaces the last one, so the shifts don't add
    // up and carry the card away.
    const step = () => Math.round((Math.random() * 2 - 1) * DRIFT_PX)
    const timer = setInterval(() => setDrift({ x: step(), y: step() }), DRIFT_MS)
    return () => clearInterval(timer)
  }, [])
  return drift
}
