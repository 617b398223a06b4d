import { useTranslation } from 'react-i18next'
import { useShopFault } from '../state/shop-fault'
import { useRested } from '../ui/resting-hand'
import { Banner } from './banner'

/** The till sells as always: without this line nobody would notice that its shop doesn't hear of it. */
export function ShopFaultBanner() {
  const { t } = useTranslation()
  const fault = useRested(useShopFault())
  return fault && <Banner>{t(`nav.cloud_${fault}_hint`)}</Banner>
}
