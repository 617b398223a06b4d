import type { ListedTable } from '@zoltpos/pos-services/tables/tables'
import { useCartStore } from '../register/cart/cart'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { oneAtATime } from '../shell/turns'
import { useAuthStore } from '../state/auth'
import { uiConfirm, uiError } from '../state/dialogs'
import { buildAdoptPeerPayload, type PeerTable, usePeerTablesStore } from '../state/peer-tables'
import { coverChargeLine, coverVatMissing } from './cover-charge'
import { closeDialog, openDialog } from './floor'
import { openBillCount } from './state'

/** Leads to the register. */
export type Go = (path: string) => void

type Opened = Pick<ListedTable, 'id' | 'name'>

const t = translator.t
const peerOf = (tableId: string) => usePeerTablesStore.getState().tables.get(tableId)
const staffId = () => useAuthStore.getState().currentStaff?.id ?? null

function openOrder(go: Go, orderId: string, table: Opened, pay = false) {
  useCartStore.getState().setOrder(orderId, table.id, table.name)
  go(pay ? '/pos?pay=1' : '/pos')
}

const failed = (error: unknown) => {
  console.error('[tables] open:', error)
  void uiError(t('tables.open_failed'))
}

/** A tap on a table: its order, another till's order, or the question for how many. */
export async function tapTable(go: Go, table: ListedTable, pay = false) {
  const peer = peerOf(table.id)
  if (table.order) {
    if (openBillCount(table, peer) > 1) await uiError(otherBills(table))
    return openOrder(go, table.order.id, table, pay)
  }
  if (peer?.occupied && peer.order_id) return adopt(go, table, peer)
  openDialog({ kind: 'guests', table })
}

/** The register lists what the table doesn't lead to; of another till's bill only that one knows. */
const otherBills = ({ name, conflict_order_ids }: ListedTable) =>
  conflict_order_ids.length > 1
    ? t('tables.conflict_open_here', { name, list: t('pos.open_orders') })
    : t('tables.conflict_open_warning', { name })

async function adopt(go: Go, table: ListedTable, peer: PeerTable) {
  if (!peer.order_id) return
  try {
    const answer = await api.adoptPeerOrder(buildAdoptPeerPayload(peer, table.id))
    if (!answer.ok) throw new Error(`order ${peer.order_id} not taken over`)
    if (answer.ended) {
      // Its till hasn't told yet, or nobody is left to tell.
      usePeerTablesStore.getState().forget(table.id)
      const since = await api.invoke('db:tables:take-over', table.id)
      return since ? openOrder(go, since, table) : openDialog({ kind: 'guests', table })
    }
    openOrder(go, peer.order_id, table)
  } catch (error) {
    failed(error)
  }
}

/** Opens a free table; null guests when nobody counted them. */
export async function openFreeTable(go: Go, table: ListedTable, guests: number | null) {
  try {
    const open = await api.invoke('db:orders:open-for-table', table.id)
    if (open?.id) {
      closeDialog()
      return openOrder(go, open.id, table)
    }
    const peer = peerOf(table.id)
    if (peer?.occupied && peer.order_id) {
      const by = peer.by || t('tables.peer_notice_someone')
      const wanted = await uiConfirm(t('tables.peer_open_adopt', { name: table.name, by }))
      closeDialog()
      return wanted ? adopt(go, table, peer) : undefined
    }
    // Another till's bill may not be on this page yet: a second one would take its place at the back office.
    const taken = await api.invoke('db:tables:take-over', table.id)
    if (taken) {
      closeDialog()
      return openOrder(go, taken, table)
    }
    const { id } = await api.createOrder({
      type: 'dine-in',
      table_id: table.id,
      staff_id: staffId(),
      price_list: 1,
      guests: guests ?? table.seats,
    })
    if (!id) throw new Error('no order')
    await addCover(id, guests)
    openOrder(go, id, table)
    closeDialog()
  } catch (error) {
    closeDialog()
    failed(error)
  }
}

/** The order stays whatever becomes of the cover. */
async function addCover(orderId: string, guests: number | null) {
  try {
    const cover = { price: await api.getSetting('coperto_price'), guests, vatRate: await coverRate() }
    const line = coverChargeLine(cover)
    if (line) {
      await api.addOrderItem({ order_id: orderId, product_name: t('tables.cover_line'), course: 0, ...line })
    } else if (coverVatMissing(cover)) {
      console.warn('[tables] cover without a rate')
      void uiError(t('tables.cover_vat_unknown', { n: guests ?? 0 }))
    }
  } catch (error) {
    console.warn('[tables] cover:', error)
    void uiError(t('tables.cover_failed'))
  }
}

async function coverRate() {
  const profile = await api.fiscalProfileGet().catch(() => null)
  const rules = profile?.country ? await api.fiscalRules(profile.country).catch(() => null) : null
  return rules?.defaultVat
}

/** A sale without a table. */
export const startCounterSale = oneAtATime(async (go: Go) => {
  try {
    const { id } = await api.createOrder({ type: 'counter', staff_id: staffId(), price_list: 1, guests: 1 })
    if (!id) throw new Error('no order')
    useCartStore.getState().setOrder(id)
    go('/pos')
  } catch (error) {
    failed(error)
  }
})
