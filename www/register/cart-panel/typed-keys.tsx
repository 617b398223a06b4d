import { useTranslation } from 'react-i18next'
import { usePosField } from '../screen'

/** Digits that wait for a code, and the quantity that waits for an article: forgotten, they would change the next one. */
export function TypedKeys() {
  const { t } = useTranslation()
  const [entry] = usePosField('entry')
  const [pendingQty] = usePosField('pendingQty')
  if (!entry && pendingQty === null) return null
  return (
    <output
      // What a barcode reader types is gone before anybody could read it.
      className="pointer-events-none absolute inset-x-0 bottom-3 z-10 flex animate-fade justify-center px-3 [animation-delay:.2s]"
    >
      <span className="max-w-full truncate rounded-full bg-primary px-5 py-1.5 text-lg font-semibold tabular-nums text-primary-foreground shadow-lg">
        {pendingQty !== null && `× ${pendingQty}`}
        {pendingQty !== null && (entry ? ' · ' : ` — ${t('retail.qty.pending')}`)}
        {entry}
      </span>
    </output>
  )
}
