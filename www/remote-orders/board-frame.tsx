import type { WebLine } from '@zoltpos/cloud-sync/orders/incoming'
import { RefreshCw } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../format/money'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { LoadingScreen } from '../ui/loading-screen'
import { Places } from '../ui/places'
import { useRested } from '../ui/resting-hand'

interface BoardFrameProps {
  title: string
  /** Shown beside the title when something waits. */
  count: number
  loading: boolean
  /** The last read failed: what is shown may be old, and an empty list says nothing. */
  failed: boolean
  onRefresh: () => void
  /** Between title and refresh button. */
  tools?: ReactNode
  /** Above the cards. */
  above?: ReactNode
  empty: string
  emptyHint?: string
  children: ReactElement[]
}

/** The one frame of all boards for orders from outside: a head, and a card for each order. */
export function BoardFrame(props: BoardFrameProps) {
  const { t } = useTranslation()
  const { title, count, loading, onRefresh, tools, above, empty, emptyHint, children } = props
  const failed = useRested(props.failed)
  return (
    <div className="flex h-full flex-col">
      <header className="flex flex-wrap items-center gap-3 px-4 pt-4 pb-3">
        <h1 className="text-2xl font-semibold">{title}</h1>
        {/* It keeps its room: on an upright screen the first order would push the others a line down. */}
        <Badge variant="warning" className={mergeClassNames('px-2.5 text-sm', !count && 'invisible')}>
          {count}
        </Badge>
        <div className="ml-auto flex flex-wrap items-center gap-2">
          {tools}
          <Button
            variant="outline"
            size="icon"
            className="size-touch"
            aria-label={t('common.refresh')}
            onClick={onRefresh}
          >
            <RefreshCw className="size-4" />
          </Button>
        </div>
      </header>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pb-4">
        {above}
        {failed && (
          <div className="mb-4">
            <Notice tone="error">{t('delivery.load_failed')}</Notice>
          </div>
        )}
        {loading ? (
          <LoadingScreen />
        ) : (
          <Places
            className="grid grid-cols-[repeat(auto-fill,minmax(20rem,1fr))] items-start gap-4"
            empty={
              !failed && (
                <div className="m-auto p-8 text-center">
                  <p className="text-xl font-semibold">{empty}</p>
                  {emptyHint && <p className="mt-1 text-muted-foreground">{emptyHint}</p>}
                </div>
              )
            }
          >
            {children}
          </Places>
        )}
      </div>
    </div>
  )
}

interface OrderCardProps {
  title: ReactNode
  /** Under the title. */
  detail?: ReactNode
  /** At the right of the head: a time, a state. */
  aside?: ReactNode
  tone?: 'urgent' | 'waiting'
  children: ReactNode
  /** Below, in a row. */
  actions?: ReactNode
}

export function OrderCard({ title, detail, aside, tone, children, actions }: OrderCardProps) {
  return (
    <article
      className={mergeClassNames(
        'panel flex flex-col gap-3 rounded-2xl border p-4 shadow-sm',
        tone === 'waiting' && 'border-2 border-warning',
        tone === 'urgent' && 'border-2 border-destructive',
      )}
    >
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <h2 className="break-words text-lg font-semibold leading-tight">{title}</h2>
          {detail && <div className="text-sm text-muted-foreground">{detail}</div>}
        </div>
        <div className="flex max-w-1/2 shrink-0 flex-col items-end gap-1 text-right text-sm">{aside}</div>
      </div>
      {children}
      {actions && <div className="mt-1 flex flex-wrap gap-2 *:min-h-12 *:flex-1">{actions}</div>}
    </article>
  )
}

interface OrderRowProps {
  qty?: ReactNode
  name: ReactNode
  note?: ReactNode
  amount?: ReactNode
  /** Belongs to the row above. */
  level?: number
}

export const OrderRow = ({ qty, name, note, amount, level = 0 }: OrderRowProps) => (
  <li className="flex items-baseline gap-2 py-0.5" style={{ paddingLeft: `${level * 1.25}rem` }}>
    <span className="w-8 shrink-0 text-right text-muted-foreground tabular-nums">{qty}</span>
    <span className="min-w-0 flex-1">
      {name}
      {note && <span className="block text-sm text-warning-ink">{note}</span>}
    </span>
    <span className="shrink-0 tabular-nums">{amount}</span>
  </li>
)

export const OrderTotal = ({ total, label }: { total: number; label: string }) => (
  <p className="flex items-baseline justify-between border-t pt-2 font-semibold">
    {label}
    <span className="text-xl tabular-nums">{formatMoney(total)}</span>
  </p>
)

const NOTICES = {
  warning: 'bg-warning-soft text-warning-ink',
  error: 'bg-destructive-soft text-destructive-ink',
  info: 'bg-info-soft text-info-ink',
}

export const Notice = ({
  tone = 'warning',
  children,
}: {
  tone?: keyof typeof NOTICES
  children: ReactNode
}) => <p className={mergeClassNames('rounded-lg px-3 py-2 text-sm', NOTICES[tone])}>{children}</p>

/** The lines of a web order, as the guest saw them. */
export const WebLines = ({ lines }: { lines: readonly WebLine[] }) =>
  lines.map(({ name, qty, unit_price }, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: an article may come twice, and lines stay in their order.
    <OrderRow key={at} qty={`${qty}×`} name={name} amount={formatMoney(qty * unit_price)} />
  ))
