/*
 * Draws a small SVG flag chosen by a code. The lookup gives a viewBox and ready-made shapes, and a
 * shared frame clips those shapes to rounded corners and lays a thin outline over them. The shapes
 * are built once, when the module loads, so each flag on the page reuses them.
 */
import { type ReactNode, useId } from 'react'

interface FlagFrameProps {
  ratio: string
  className?: string
  children: ReactNode
}

function FlagFrame({ ratio, className, children }: FlagFrameProps) {
  // `url(#...)` is looked up in the whole document, so each drawn flag needs a clip id of its own;
  // the colons `useId` may contain are taken out.
  const clip = `flagClip-${useId().replaceAll(':', '')}`
  // '0 0 60 30' gives width '60' and height '30'.
  const [, , width, height] = ratio.split(' ')
  const frame = { width, height, rx: 2 }
  return (
    <svg
      viewBox={ratio}
      className={className}
      role="img"
      preserveAspectRatio="xMidYMid meet"
      aria-hidden="true"
    >
      <clipPath id={clip}>
        <rect {...frame} />
      </clipPath>
      <g clipPath={`url(#${clip})`}>{children}</g>
      <rect {...frame} fill="none" stroke="rgba(0,0,0,.25)" strokeWidth={1} />
    </svg>
  )
}

/**
 * The colour is also the key, so the colours of one flag must differ. The third stripe starts at x
 * 20 and fills a box 30 wide.
 */
const stripes = (...colours: string[]) => (
  <>
    {colours.map((colour, at) => (
      <rect key={colour} x={at * 10} width={10} height={20} fill={colour} />
    ))}
  </>
)

/**
 * Both paths are in units of a 60 by 30 box. Each is stroked twice, the wide white first, so that
 * it stays visible as an edge beside the narrower red.
 */
const DIAGONALS = 'M0 0 60 30M60 0 0 30'
const CROSS = 'M30 0V30M0 15H60'

const FLAGS: Record<string, { ratio: string; drawing: ReactNode }> = {
  it: { ratio: '0 0 30 20', drawing: stripes('#009246', '#F1F2F1', '#CE2B37') },
  fr: { ratio: '0 0 30 20', drawing: stripes('#002395', '#F1F2F1', '#ED2939') },
  be: { ratio: '0 0 30 20', drawing: stripes('#000000', '#FAE042', '#ED2939') },
  nl: {
    ratio: '0 0 30 20',
    drawing: (
      <>
        <rect width={30} height={20} fill="#F1F2F1" />
        <rect width={30} height={6.67} fill="#AE1C28" />
        <rect y={13.33} width={30} height={6.67} fill="#21468B" />
      </>
    ),
  },
  gb: {
    ratio: '0 0 60 30',
    drawing: (
      <>
        <rect width={60} height={30} fill="#012169" />
        <path d={DIAGONALS} stroke="#fff" strokeWidth={6} />
        <path d={DIAGONALS} stroke="#C8102E" strokeWidth={3} />
        <path d={CROSS} stroke="#fff" strokeWidth={10} />
        <path d={CROSS} stroke="#C8102E" strokeWidth={6} />
      </>
    ),
  },
}

/** The flag of a language or country code; nothing for a code without one. */
export function FlagIcon({ code, className = 'h-3.5 w-5' }: { code: string; className?: string }) {
  const flag = FLAGS[code.toLowerCase()]
  if (!flag) return null
  return (
    <FlagFrame ratio={flag.ratio} className={className}>
      {flag.drawing}
    </FlagFrame>
  )
}
