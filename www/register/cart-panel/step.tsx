import { isWeighed } from '@zoltpos/pos-core/weight'
import { Minus, Plus, Scale, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { CartLine } from '../cart/cart'
import { useLineName } from '../cart/line-name'
import { changeQty } from '../cart/quantities'
import { report } from '../message'

interface StepProps {
  /** What a reader says: what it does, and to which line. */
  name: string
  onClick: () => void
  children: ReactNode
}

/** A button beside a line of the cart. */
export const Step = ({ name, onClick, children }: StepProps) => (
  <button
    type="button"
    aria-label={name}
    onClick={onClick}
    className="flex size-11 shrink-0 items-center justify-center rounded-lg transition-[transform,background-color] duration-100 hover:bg-accent active:scale-90 active:bg-secondary"
  >
    {children}
  </button>
)

interface StepsProps {
  line: CartLine
  /** Stands between the two. */
  children?: ReactNode
}

/** A unit less, a unit more. Weighed goods are one piece: they are taken off, or weighed again. */
export function Steps({ line, children }: StepsProps) {
  const weighed = isWeighed(line)
  const { t } = useTranslation()
  const name = useLineName()(line)
  const step = (by: number) => void report(changeQty(line, line.qty + by))
  return (
    <>
      <Step name={weighed ? `${t('common.delete')}: ${name}` : `− ${name}`} onClick={() => step(-1)}>
        {weighed ? <Trash2 className="size-5" /> : <Minus className="size-5" />}
      </Step>
      {children}
      <Step name={weighed ? `${t('pos.weigh_title')}: ${name}` : `+ ${name}`} onClick={() => step(1)}>
        {weighed ? <Scale className="size-5" /> : <Plus className="size-5" />}
      </Step>
    </>
  )
}
