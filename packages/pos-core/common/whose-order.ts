import { originSource } from '../fiscal-belgium/device-id'

interface Order {
  type: string
  table_id: string | null
  customer_name: string | null
  pickup_time: string | null
  origin_device: string | null
}

/** Rung up for whoever stands at the counter. Everybody else has a bill of his own, and the next goods go elsewhere. */
export const isCounterSale = ({ type, table_id, origin_device, customer_name }: Omit<Order, 'pickup_time'>) =>
  type === 'counter' && !table_id && !origin_device && !customer_name

/** Somebody comes for it: paid or not, it goes on until he has it. */
export const isCalledFor = ({
  type,
  customer_name,
  pickup_time,
  origin_device,
}: Omit<Order, 'table_id'>): boolean =>
  type === 'takeaway' && Boolean(customer_name || pickup_time || origin_device)

/** Its guest has paid at the kiosk and comes when his number is called: nobody hands it over. */
export const isFetchedByNumber = ({
  id,
  type,
  origin_device,
}: Pick<Order, 'type' | 'origin_device'> & { id: string }) =>
  type === 'takeaway' && (originSource(origin_device) === 'kiosk' || id.startsWith('kiosk-'))
