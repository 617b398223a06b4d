/*
 * Draws the number keys and, above them, what has been typed so far. The component keeps no state
 * of its own: a key calls a function of the code keypad, and the display reads the shared screen
 * fields for the entry and the waiting quantity. That is why the same keys can stand in the cart
 * or elsewhere, with onDone telling the owner that × or enter was pressed.
 */
import { CornerDownLeft, Delete } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../../ui/class-names'
import { NumpadKey } from '../../ui/numpad'
import { kpAppend, kpBackspace, kpClear, kpEnter, kpQty } from '../codes/keypad'
import { report } from '../message'
import { usePosField } from '../screen'

/** For the quantity of the next article, and for codes that no reader reads. */
export function Keypad({ onDone }: { onDone?: () => void }) {
  const { t } = useTranslation()
  const [entry] = usePosField('entry')
  // Null means that no quantity waits. With 3 waiting and nothing typed the display reads "× 3"
  // and a hint; once 45 is typed, the hint gives way to 45.
  const [pendingQty] = usePosField('pendingQty')
  // A helper that returns an element, not a component. The label is also the text appended, so
  // "00" goes in with one call.
  const key = (label: string) => <Key label={label} onClick={() => kpAppend(label)} />
  return (
    <div>
      {/* Its room is kept: a button that moves while somebody types is the wrong one a moment later. */}
      <output className="flex h-9 items-center justify-end gap-3 px-2 text-xl font-semibold tabular-nums">
        {pendingQty !== null && <span className="text-primary-ink">× {pendingQty}</span>}
        {entry ||
          (pendingQty !== null && (
            <span className="text-base font-normal text-muted-foreground">{t('pos.kp_waiting')}</span>
          ))}
      </output>
      <div className="grid grid-cols-4 gap-1.5">
        {key('1')}
        {key('2')}
        {key('3')}
        <Key
          label="×"
          name={t('retail.qty.title')}
          onClick={() => {
            kpQty()
            onDone?.()
          }}
        />
        {key('4')}
        {key('5')}
        {key('6')}
        <Key label={<Delete className="size-5" />} name={t('common.delete')} onClick={kpBackspace} />
        {key('7')}
        {key('8')}
        {key('9')}
        <Key label="C" name={t('ui.clear')} onClick={kpClear} />
        {key('00')}
        {key('0')}
        <Key
          label={<CornerDownLeft className="size-5" />}
          name={t('components.keyboard.enter')}
          className="col-span-2 bg-primary-soft text-primary-ink"
          onClick={() => {
            // The keypad doesn't wait for the promise: onDone runs right after the start, and the
            // outcome is left to report.
            void report(kpEnter())
            onDone?.()
          }}
        />
      </div>
    </div>
  )
}

interface KeyProps {
  label: ReactNode
  /**
   * Given where the label is an icon or a bare sign; the digits go without.
   */
  name?: string
  className?: string
  onClick: () => void
}

const Key = ({ className, ...rest }: KeyProps) => (
  <NumpadKey {...rest} className={mergeClassNames('h-12 text-lg short:h-11 low:h-11', className)} />
)
