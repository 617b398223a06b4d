import { lazy, type ReactNode } from 'react'
import { Dialog } from '../ui/dialog'
import { NotBuilt } from './not-built'

export interface Page {
  path: string
  /** The modules that open the page; without one it is always there. */
  flag?: string
  orFlag?: string
  element: ReactNode
}

const PosScreen = lazy(() => import('../register/pos-screen'))

/** The pages inside the frame. Each is a chunk of its own: `const Tables = lazy(() => import('../tables/tables'))`. */
export const PAGES: Page[] = [
  { path: 'pos', element: <PosScreen /> },
  { path: 'tables', flag: 'module.tables', element: <NotBuilt name="floor plan" /> },
  { path: 'reservations', flag: 'module.zoltbook', element: <NotBuilt name="reservations" /> },
  { path: 'takeaway', flag: 'module.takeaway', element: <NotBuilt name="takeaway" /> },
  { path: 'kitchen', flag: 'module.kitchen', element: <NotBuilt name="kitchen" /> },
  {
    path: 'pointeuse',
    flag: 'module.staff_shifts',
    orFlag: 'module.zolttydle',
    element: <NotBuilt name="time clock" />,
  },
  { path: 'self-orders', flag: 'module.self_order', element: <NotBuilt name="orders by QR code" /> },
  { path: 'kiosk-orders', flag: 'module.kiosk', element: <NotBuilt name="kiosk orders" /> },
  { path: 'online-pickup', flag: 'module.online_pickup', element: <NotBuilt name="online pickup" /> },
  { path: 'delivery', flag: 'module.delivery_integrations', element: <NotBuilt name="delivery" /> },
]

export const Onboarding = () => <NotBuilt name="first set-up" />
export const Kds = () => <NotBuilt name="kitchen display" />
export const CustomerDisplay = () => <NotBuilt name="customer display" />

export const PosSettingsModal = ({ onClose }: { onClose: () => void }) => (
  <Dialog title="" onClose={onClose}>
    <NotBuilt name="till settings" />
  </Dialog>
)
