import { useTranslation } from 'react-i18next'
import { Layer } from '../../ui/layer'
import { Spinner } from '../../ui/spinner'
import { useKeys } from '../../ui/use-keys'

/** While the till waits for the cloud's word on a voucher or a card, nothing else can be touched. */
export const CloudCheckOverlay = ({ show }: { show: boolean }) => (show ? <Overlay /> : null)

function Overlay() {
  const { t } = useTranslation()
  return (
    <Layer
      on="printerFault"
      role="alert"
      className="inset-0 flex animate-fade flex-col items-center justify-center gap-2 bg-shade/70 text-white"
    >
      <NoKeys />
      <Spinner className="mb-3 size-12" />
      <p className="text-xl font-semibold">{t('cloud_check.title')}</p>
      <p className="opacity-80">{t('cloud_check.wait')}</p>
    </Layer>
  )
}

function NoKeys() {
  useKeys(() => true, { covers: true })
  return null
}
