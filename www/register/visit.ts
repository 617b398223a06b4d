import { isAdminRole } from '@zoltpos/pos-core/staff-roles'
import { api } from '../shell/api'
import { useAuthStore } from '../state/auth'
import { askedSince } from './cart/bill'
import { useCartStore } from './cart/cart'
import { catalogueIndex, firstCategory, storedSortMode } from './catalogue/catalogue'
import { followCloud, refreshCatalogue, reloadExtras } from './catalogue/catalogue-loading'
import { exitSelectMode } from './catalogue/catalogue-selection'
import { followReaders } from './codes/scanner'
import { feedCustomerDisplay } from './customer-display'
import { closeDialog, dialogData } from './dialogs/open'
import { registerFlags } from './flags'
import { goHome, setNavigate } from './leaving'
import { openOrder, readOrder } from './order'
import { followOtherTills } from './peer-adoption'
import { forgetSale } from './sale'
import { resetPosScreen, usePosScreenStore } from './screen'
import { readRegisterSettings } from './settings'
import { followCoupon } from './tenders/coupons'

const screen = usePosScreenStore
const REMOVED_MS = 250

/** Closed dialogs, an empty sale memory, and the catalogue of the visit before. */
export function prepareVisit() {
  resetPosScreen()
  forgetSale()
  const { categories, products } = screen.getState()
  const activeCategory = firstCategory(categories, products)
  screen.setState({ activeCategory, sortMode: storedSortMode(activeCategory) })
}

/** Begins a visit to the register. Answers the function that ends it. */
export function enter(navigate: (path: string) => void): () => void {
  setNavigate(navigate)
  openOrder(goHome).catch(logged('open order'))
  refreshCatalogue().catch(logged('catalogue'))
  reloadExtras().catch(logged('catalogue extras'))
  readRegisterSettings().catch(logged('settings'))
  const ends = [
    feedCustomerDisplay(),
    followOtherTills(),
    followCloud(),
    // Only the order knows what its lines were when they were rung up. Before a payment it is read anyway.
    api.onCloudSyncApplied(() => askedSince() ?? void readOrder().catch(logged('order'))),
    watchRemovedLines(),
    followCoupon(),
    followReaders(),
    api.onSettingsChanged(() => void readRegisterSettings().catch(logged('settings'))),
    screen.subscribe(followView),
    useAuthStore.subscribe(({ currentStaff }) => isAdminRole(currentStaff?.role) || endEditing()),
  ]
  return () => {
    for (const end of ends) end()
    setNavigate(() => {})
    leaveOthersBill()
  }
}

/** Whoever comes back to the register has the next customer, who mustn't land on the bill of somebody who waits. */
function leaveOthersBill() {
  const { tableId, leaveOrder } = useCartStore.getState()
  const isAtTable = tableId && registerFlags().tablesHome
  if (!screen.getState().isCounterSale && !isAtTable) leaveOrder()
}

const logged = (what: string) => (error: unknown) => console.error(`[pos] ${what}:`, error)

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

/** Whoever may no longer change the catalogue goes on selling from it. */
function endEditing() {
  screen.setState({ editMode: false })
  for (const name of ['category', 'product', 'trash'] as const) closeDialog(name)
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
  if (before.editMode && !now.editMode) exitSelectMode()
  if (now.cdCash && !dialogData('payment', now) && !dialogData('receipt', now))
    screen.setState({ cdCash: null })
  // What was typed belongs to nothing that is open now, but for the keypad.
  if (now.dialogs.length > before.dialogs.length && now.entry && now.dialogs.at(-1)?.name !== 'keypad')
    screen.setState({ entry: '' })
  if (now.products !== before.products) catalogueIndex(now.products)
}
