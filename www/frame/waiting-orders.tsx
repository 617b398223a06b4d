import { useTranslation } from 'react-i18next'
import { Badge } from '../ui/badge'
import { ORDER_BOARDS } from './nav-items'
import { usePendingOrders } from './pending-orders'

/** For whoever passes a till at which nobody is signed in: how many orders wait, and nothing of their guests. */
export function WaitingOrders() {
  const { t } = useTranslation()
  const counts = usePendingOrders()
  return ORDER_BOARDS.filter(({ path }) => counts[path]).map(({ path, label, icon: Icon }) => (
    <span
      key={path}
      role="status"
      title={t(label)}
      aria-label={`${t(label)}, ${counts[path]}`}
      className="flex items-center gap-1.5 text-muted-foreground"
    >
      <Icon className="size-5" />
      <Badge variant="destructive">{counts[path]}</Badge>
    </span>
  ))
}
