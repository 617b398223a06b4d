/*
 * Lists the orders of the delivery board, with a bar for the stores above them and two dialogs on
 * top. Hidden orders and an open VAT question come from the delivery page's store, so code outside
 * this component can change both, while the availability dialog opens from local state.
 */
import { Ban } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui/button'
import { useBoard } from './board'
import { BoardFrame } from './board-frame'
import { DeliveryAvailabilityDialog } from './delivery-availability'
import { deliveryBoard, openDeliveryPage, useDeliveryPage } from './delivery-board'
import { DeliveryCard } from './delivery-card'
import { StoreBar } from './delivery-stores'
import { DeliveryVatDialog } from './delivery-vat-dialog'

const POLL_MS = 30_000

/** Orders of the delivery platforms. */
export default function Delivery() {
  const { t } = useTranslation()
  // The empty list ties this to mounting and not to each render. If the function returns another
  // one, React calls that on unmount.
  useEffect(openDeliveryPage, [])
  const { orders, loading, failed } = useBoard(deliveryBoard, POLL_MS, { domains: ['delivery'] })
  const hidden = useDeliveryPage((page) => page.hidden)
  const vat = useDeliveryPage((page) => page.vat)
  const [stockOpen, setStockOpen] = useState(false)
  // The title's count is taken from this list too: a hidden order is neither drawn nor counted,
  // and of the rest only those still 'placed' count.
  const shown = orders.filter(({ id }) => !hidden.includes(id))
  return (
    <>
      <BoardFrame
        title={t('delivery.title')}
        count={shown.filter(({ status }) => status === 'placed').length}
        loading={loading}
        failed={failed}
        onRefresh={() => void deliveryBoard.load()}
        tools={
          <Button variant="outline" className="h-touch" onClick={() => setStockOpen(true)}>
            <Ban className="size-4" />
            {t('delivery.stock_open')}
          </Button>
        }
        above={<StoreBar />}
        empty={t('delivery.empty')}
      >
        {shown.map((order) => (
          <DeliveryCard key={order.id} order={order} />
        ))}
      </BoardFrame>
      {vat && <DeliveryVatDialog question={vat} />}
      {stockOpen && <DeliveryAvailabilityDialog onClose={() => setStockOpen(false)} />}
    </>
  )
}
