/*
 * Covers the register with a spinner for as long as it is mounted, which RegisterDialogs does
 * while `closingTicket` is set. The layer takes the touches and NoKeys, a child of it, takes the
 * keyboard.
 */
import { useTranslation } from 'react-i18next'
import { Layer } from '../../ui/layer'
import { Spinner } from '../../ui/spinner'
import { useKeys } from '../../ui/use-keys'

/** While the ticket is written nothing else can be touched or typed. */
export function ClosingOverlay() {
  const { t } = useTranslation()
  return (
    <Layer
      on="closingTicket"
      className="inset-0 flex animate-fade items-center justify-center bg-shade/45 p-4"
    >
      <NoKeys />
      <div
        role="status"
        className="flex max-w-md items-center gap-5 rounded-2xl bg-card-solid px-8 py-6 shadow-lg"
      >
        <Spinner className="size-9 shrink-0" />
        <p className="text-lg font-semibold">
          {t('pos.closing.title')}
          <span className="block text-sm font-normal text-muted-foreground">{t('pos.closing.subtitle')}</span>
        </p>
      </div>
    </Layer>
  )
}

/**
 * Draws nothing. As a child of the layer it holds the keys exactly as long as the overlay is
 * there.
 */
function NoKeys() {
  // The handler looks at no key and answers true to each one.
  useKeys(() => true, { covers: true })
  return null
}
