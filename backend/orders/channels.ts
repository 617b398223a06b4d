import type {
  Correction,
  Fired,
  FireOptions,
  HoldCreated,
  HoldFound,
  KitchenLine,
  LinePatch,
  ListedOrder,
  NewHold,
  NewLine,
  NewOrder,
  OrderCopied,
  OrderFilter,
  OrderPatch,
  OrderUpdated,
  OrderWithLines,
  PaperReference,
  PeerOrder,
  Reopened,
  Resent,
  SplitState,
  WaitingHold,
} from '@zoltpos/pos-services/orders/answers'
import type { ActiveStatus } from '@zoltpos/pos-services/orders/order'
import type { FiscalFailure } from '@zoltpos/till/fiscal'
import type { Till } from '@zoltpos/till/till'

const notBuilt = (name: string): never => {
  throw new Error(`not built: ${name}`)
}

export const orderChannels = (_till: Till) => ({
  'db:orders:list': (_filter?: OrderFilter | null): ListedOrder[] => notBuilt('db:orders:list'),
  'db:orders:get': (_orderId: string): OrderWithLines => notBuilt('db:orders:get'),
  'db:orders:open-for-table': (
    _tableId: string | null,
  ): { id: string; status: ActiveStatus; total: number; guests: number | null } | null =>
    notBuilt('db:orders:open-for-table'),
  'db:orders:ids-exist': (_orderIds: string[]): string[] => notBuilt('db:orders:ids-exist'),
  'db:orders:create': (_order: NewOrder): { id: string } => notBuilt('db:orders:create'),
  'db:orders:update': (_orderId: string, _patch: OrderPatch): OrderUpdated => notBuilt('db:orders:update'),
  'db:orders:delete': async (
    _orderId: string,
    _staffId?: string | null,
  ): Promise<{ ok: true } | FiscalFailure> => notBuilt('db:orders:delete'),
  'db:orders:duplicate': (_ask: { source_order_id: string; staff_id?: string | null }): OrderCopied =>
    notBuilt('db:orders:duplicate'),
  'db:orders:split-state': (_orderId: string): SplitState => notBuilt('db:orders:split-state'),
  'db:orders:reopen': async (
    _orderId: string,
    _staffId?: string | null,
    _paper?: PaperReference | null,
  ): Promise<Reopened> => notBuilt('db:orders:reopen'),
  'db:orders:adopt-peer': (_order: PeerOrder): { ok: true; order_id: string } | { ok: false } =>
    notBuilt('db:orders:adopt-peer'),

  'db:orders:fire-course': async (
    _orderId: string,
    _course: number,
    _options?: FireOptions,
  ): Promise<Fired> => notBuilt('db:orders:fire-course'),
  'db:orders:fire-all': async (_orderId: string, _staffId?: string | null): Promise<Fired> =>
    notBuilt('db:orders:fire-all'),
  'db:orders:resend': async (
    _orderId: string,
    _course: number | null,
    _options?: FireOptions,
  ): Promise<Resent> => notBuilt('db:orders:resend'),

  'db:order-items:list': (_orderId: string): KitchenLine[] => notBuilt('db:order-items:list'),
  'db:order-items:for-orders': (_orderIds: string[]): Record<string, KitchenLine[]> =>
    notBuilt('db:order-items:for-orders'),
  'db:order-items:add': (_line: NewLine): { id: string; vat_rate: number } => notBuilt('db:order-items:add'),
  'db:order-items:update': (_lineId: string, _patch: LinePatch): { ok: true } =>
    notBuilt('db:order-items:update'),
  'db:order-items:remove': (_lineId: string, _staffId?: string | null): { ok: true } =>
    notBuilt('db:order-items:remove'),
  'db:order-corrections:add': (_correction: Correction): { ok: boolean } =>
    notBuilt('db:order-corrections:add'),

  'hold:create': async (_cart: NewHold): Promise<HoldCreated> => notBuilt('hold:create'),
  'hold:lookup': async (_code: string): Promise<HoldFound> => notBuilt('hold:lookup'),
  'hold:consume': async (_code: string): Promise<{ ok: true }> => notBuilt('hold:consume'),
  'hold:list': (): WaitingHold[] => notBuilt('hold:list'),

  'cancellation:record': (_record?: Record<string, unknown> | null): { ok: true } =>
    notBuilt('cancellation:record'),
  'cancellation:record-ticket': (_record?: Record<string, unknown> | null): { ok: true } =>
    notBuilt('cancellation:record-ticket'),
})
