import { api } from '../shell/api'
import { useCartStore } from './cart'
import { catalogueIndex, firstCategory, storedSortMode } from './catalogue'
import { feedCustomerDisplay } from './customer-display'
import { setNavigate } from './leaving'
import { openOrder } from './order'
import { followOtherTills } from './peer-adoption'
import { reloadCatalog, reloadExtras } from './repricing'
import { forgetSale, sale } from './sale'
import { resetPosScreen, usePosScreenStore } from './screen'
import { readRegisterSettings } from './settings'

const screen = usePosScreenStore
const SYNC_MS = 20_000
const REMOVED_MS = 250
/** How long the catalogue may take before the till shows the one that it has. */
const PATIENCE_MS = 300

/** Closed dialogs, an empty sale memory, and the catalogue of the visit before. */
export function prepareVisit() {
  resetPosScreen()
  forgetSale()
  sale.lastLocalEdit = 0
  const { categories, products } = screen.getState()
  const activeCategory = firstCategory(categories, products)
  screen.setState({ activeCategory, sortMode: storedSortMode(activeCategory) })
}

/** Begins a visit to the register. Answers the function that ends it. */
export function enter(navigate: (path: string) => void): () => void {
  setNavigate(navigate)
  openOrder().catch(logged('open order'))
  loadCatalogue().catch(logged('catalogue'))
  reloadExtras().catch(logged('catalogue extras'))
  readRegisterSettings().catch(logged('settings'))
  const ends = [
    feedCustomerDisplay(),
    followOtherTills(),
    followCloud(),
    watchRemovedLines(),
    screen.subscribe(followView),
  ]
  return () => {
    for (const end of ends) end()
    setNavigate(() => {})
  }
}

const logged = (what: string) => (error: unknown) => console.error(`[pos] ${what}:`, error)

/** The main process asks the back office first; asked a second time, it answers with what the till has. */
async function loadCatalogue() {
  const fresh = reloadCatalog()
  if (screen.getState().catalogReady) return fresh
  const slow = new Promise<'slow'>((done) => setTimeout(done, PATIENCE_MS, 'slow'))
  if ((await Promise.race([fresh, slow])) === 'slow') await reloadCatalog()
  return fresh
}

function followCloud() {
  let timer: ReturnType<typeof setTimeout> | undefined
  const idle = () => screen.setState({ catalogSyncing: false })
  const ends = [
    api.onCloudSyncApplied(() => {
      clearTimeout(timer)
      idle()
      void reloadCatalog().catch(logged('catalogue'))
      void reloadExtras().catch(logged('catalogue extras'))
    }),
    api.onCloudSyncProgress(({ done, total }: { done: number; total: number }) => {
      clearTimeout(timer)
      if (!(total > 0 && done < total)) return
      screen.setState({ catalogSyncing: true })
      timer = setTimeout(idle, SYNC_MS)
    }),
  ]
  return () => {
    clearTimeout(timer)
    for (const end of ends) end()
  }
}

/** What was taken off the order, shortly after its last change. */
function watchRemovedLines() {
  let timer: ReturnType<typeof setTimeout> | undefined
  const read = async () => {
    const { orderId, items } = useCartStore.getState()
    if (!orderId) return screen.setState({ removedLines: [] })
    const lines = await api.orderRemovedLines(orderId)
    const now = useCartStore.getState()
    if (now.orderId === orderId && now.items === items)
      screen.setState({ removedLines: Array.isArray(lines) ? lines : [] })
  }
  const soon = () => {
    clearTimeout(timer)
    timer = setTimeout(() => read().catch(logged('removed lines')), REMOVED_MS)
  }
  soon()
  const end = useCartStore.subscribe((cart, before) => {
    if (cart.items !== before.items || cart.orderId !== before.orderId) soon()
  })
  return () => {
    clearTimeout(timer)
    end()
  }
}

/** What belongs to a view of the catalogue ends with it. */
function followView(now: ReturnType<typeof screen.getState>, before: typeof now) {
  if (now.activeCategory !== before.activeCategory)
    screen.setState({
      sortMode: storedSortMode(now.activeCategory),
      sortMenuOpen: false,
      dragOrder: null,
    })
  if (now.editMode !== before.editMode) screen.setState({ catOrder: null })
  if (now.cdCash && !now.showPayment && !now.paidReceipt) screen.setState({ cdCash: null })
  if (now.products !== before.products) catalogueIndex(now.products)
}
