import { formatMoney } from '../format/money'
import { mergeClassNames } from './class-names'

/** How wide a digit is, in its own height: 100 / 0.61. */
const CHARACTERS_PER_WIDTH = 164

interface BigAmountProps {
  amount: number
  /** Sets `--most`, the largest size that it may have. */
  className: string
}

/** An amount as large as its room allows: a thousand euros are never cut. */
export function BigAmount({ amount, className }: BigAmountProps) {
  const text = formatMoney(amount)
  return (
    <span className={mergeClassNames('@container block w-full min-w-0', className)}>
      <span
        className="block whitespace-nowrap leading-none font-bold tracking-tight tabular-nums"
        style={{ fontSize: `min(var(--most), ${Math.floor(CHARACTERS_PER_WIDTH / text.length)}cqi)` }}
      >
        {text}
      </span>
    </span>
  )
}
