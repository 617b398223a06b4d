import { type CatalogPrices, pricesOf } from '@zoltpos/pos-core/catalog'
import { toThousandths } from '@zoltpos/pos-core/refund-quantities'
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { handRests } from '../../ui/resting-hand'
import { askedSince } from '../cart/bill'
import { applyCatalogToCart } from '../cart/repricing'
import { dialogData } from '../dialogs/open'
import { tell } from '../message'
import { type Combo, type Product, usePosScreenStore } from '../screen'
import { firstCategory, UNCATEGORIZED } from './catalogue'

const screen = usePosScreenStore

/** The back office's name for the catalogue that is on screen; null once somebody knows that it changed. */
let revision: string | null = null

let isVisited = false

/** Whether this visit has read the catalogue. That of the visit before says nothing of what an order was rung up at. */
let isOfVisit = false

// Between two visits, too: whoever rings something up as soon as the page opens would do so at a price that has ended.
api.onCloudSyncApplied(() => {
  revision = null
  if (isVisited || !screen.getState().catalogReady) return
  isOfVisit = false
  reloadCatalog({ unasked: true }).catch((error) => console.error('[pos] catalogue:', error))
})

const currentRevision = async () => (await api.getSetting('cloud.master_rev').catch(() => null)) ?? ''

let readings = 0

/** Until the guest has a receipt. */
const isPaying = () =>
  askedSince() !== null || screen.getState().closingTicket || dialogData('receipt') !== undefined

/** What comes by itself changes no total that a guest is paying. */
async function guestHasPaid() {
  while (isPaying()) {
    await new Promise<void>((changed) => {
      const stop = screen.subscribe(() => {
        stop()
        changed()
      })
    })
  }
}

/** Nor does it move anything under a hand that works. */
async function newsMayCome() {
  do {
    await guestHasPaid()
    await handRests()
  } while (isPaying())
}

/** The same goods in the same places, at the prices that they have in `next`. */
function atPricesOf<Goods extends CatalogPrices & { id: string; placedAt?: CatalogPrices }>(
  next: readonly Goods[],
  shown: Goods[],
) {
  const byId = new Map(next.map((goods) => [goods.id, goods]))
  return shown.map((goods) => ({
    ...goods,
    ...pricesOf(byId.get(goods.id) ?? goods),
    placedAt: goods.placedAt ?? pricesOf(goods),
  }))
}

/** A rush may last for an hour: nobody rings anything up at a price that has ended. */
function takePrices(products: readonly Product[], combos: readonly Combo[]) {
  const shown = screen.getState()
  const priced = atPricesOf(products, shown.products)
  if (isOfVisit) applyCatalogToCart(priced)
  screen.setState({ products: priced, combos: atPricesOf(combos, shown.combos) })
}

interface Reading {
  unasked?: boolean
  /** The article that somebody has just corrected here. */
  corrected?: string
}

/** Reads the catalogue. The cart follows its prices. */
export async function reloadCatalog({ unasked = false, corrected }: Reading = {}): Promise<void> {
  const own = ++readings
  const read = await currentRevision()
  const [categories, products, combos] = await Promise.all([
    api.getCategories(),
    api.getProducts(),
    // They stand above the articles, and would push them away from under a finger if they came later.
    api.listCombos().catch(() => screen.getState().combos),
  ])
  if (unasked && isVisited && screen.getState().catalogReady) {
    await guestHasPaid()
    if (own === readings) takePrices(products, combos)
    await newsMayCome()
  }
  // Somebody has changed an article meanwhile, and sees it.
  if (unasked && own !== readings) return
  if (isOfVisit) applyCatalogToCart(products, corrected)
  isOfVisit = true
  revision = read
  const { activeCategory } = screen.getState()
  const known = activeCategory === UNCATEGORIZED || categories.some(({ id }) => id === activeCategory)
  screen.setState({
    categories,
    products,
    combos,
    catalogReady: true,
    catOrder: null,
    dragOrder: null,
    activeCategory: known ? activeCategory : firstCategory(categories, products),
  })
}

/**
 * For a visit. Twenty thousand articles are only read again when they have changed; to ask for a list also has the till
 * look for changes in the back office, and `followCloud` hears of them.
 */
export async function refreshCatalogue(): Promise<void> {
  const known = screen.getState().catalogReady && (await currentRevision()) === revision
  if (!known) return reloadCatalog({ unasked: true })
  isOfVisit = true
  await api.getCategories()
}

/** What else there is to sell, and how much of it. */
export async function reloadExtras(): Promise<void> {
  const [additions, inventory, promotions] = await Promise.all([
    api.listAdditions().catch(() => null),
    api.getInventory().catch(() => null),
    api.listPromotions().catch(() => null),
  ])
  screen.setState({
    ...(Array.isArray(additions) && { additionsCatalog: additions }),
    ...(Array.isArray(promotions) && { promotions }),
    ...(Array.isArray(inventory) && {
      stock: new Map(inventory.map((row) => [row.product_id, toThousandths(row.qty)])),
      stockMin: new Map(inventory.map((row) => [row.product_id, row.min_qty ?? 0])),
    }),
  })
}

const OFFLINE = /network|fetch|timeout|offline|abort|econn|enotfound|http_0$|http_5\d\d$/i
const NOT_LINKED = /no_token|http_401|http_403|not_activated/i

/** The cashier asks the back office for its catalogue. */
export async function syncCloudMaster(): Promise<void> {
  if (screen.getState().syncing) return
  screen.setState({ syncing: true })
  try {
    const answer = await api.syncMaster()
    if (!answer.ok) throw new Error(answer.reason)
    await reloadCatalog()
    const done = 'skipped' in answer && answer.skipped
    const { t } = translator
    tell('ok', done ? t('pos.sync_already_uptodate') : t('pos.sync_updated', { count: answer.applied }), 2500)
  } catch (error) {
    const text = error instanceof Error ? error.message : ''
    const kind = OFFLINE.test(text) ? 'offline' : NOT_LINKED.test(text) ? 'not_activated' : 'other'
    const reason = translator.t(`pos.sync_reason.${kind}`)
    tell('err', translator.t('pos.sync_failed', { reason }), 2500)
  } finally {
    screen.setState({ syncing: false })
  }
}

const SYNC_MS = 20_000

/** Takes over what the back office sends, until the answered function is called. */
export function followCloud() {
  isVisited = true
  isOfVisit = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const idle = () => screen.setState({ catalogSyncing: false })
  const ends = [
    api.onCloudSyncApplied(() => {
      clearTimeout(timer)
      idle()
      Promise.all([reloadCatalog({ unasked: true }), newsMayCome().then(reloadExtras)]).catch((error) =>
        console.error('[pos] catalogue:', error),
      )
    }),
    api.onCloudSyncProgress(({ done, total }) => {
      clearTimeout(timer)
      if (!(total > 0 && done < total)) return
      screen.setState({ catalogSyncing: true })
      timer = setTimeout(idle, SYNC_MS)
    }),
  ]
  return () => {
    clearTimeout(timer)
    isVisited = false
    for (const end of ends) end()
  }
}
