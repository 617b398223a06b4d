import { catalogueChannels } from '../../backend/catalogue/channels'
import { openShop } from '../../backend/orders/testing'
import { shell } from '../shell/testing'
import { useAuthStore } from '../state/auth'
import { useConfigStore } from '../state/config'
import { EMPTY_CART_STATE, useCartStore } from './cart/cart'
import { reloadCatalog } from './catalogue/catalogue-loading'
import { type Product, usePosScreenStore } from './screen'
import { enter, prepareVisit } from './visit'

/** The names of the dialogs that are open. */
export const openDialogs = () => usePosScreenStore.getState().dialogs.map(({ name }) => name)

/** A register before a real shop: its orders are in a database, as the main process keeps them. */
export async function openRegister({ modules = [] as string[], role = 'manager' } = {}) {
  shell.reset()
  localStorage.setItem('sound_enabled', '0')
  const shop = openShop()
  const channels = { ...shop.orders, ...catalogueChannels(shop.till) }
  Object.assign(shell.answers, channels)
  useAuthStore.setState({ currentStaff: { id: 'ada', name: 'Ada', role }, isAuthenticated: true })
  useConfigStore.setState({ flags: new Set(modules.map((module) => `module.${module}`)) })
  useCartStore.setState({ ...EMPTY_CART_STATE, left: [] })
  prepareVisit()
  await reloadCatalog()

  const visited: string[] = []
  const product = (id: string): Product => {
    const found = usePosScreenStore.getState().products.find((one) => one.id === id)
    if (!found) throw new Error(`no product ${id}`)
    return found
  }
  return {
    ...shop,
    visited,
    product,
    enter: () => enter((path) => visited.push(path)),
    /** A table's order, opened as the floor plan does. */
    openTable(table: string) {
      const { id } = shop.orders['db:orders:create']({ type: 'dine-in', table_id: table })
      useCartStore.getState().setOrder(id, table, table)
      return id
    },
    /** What the order has, as "2 Pizza 10". */
    stored: (orderId: string) =>
      shop.orders['db:orders:get'](orderId).items.map(
        (line) => `${line.qty} ${line.product_name} ${line.unit_price}`,
      ),
    cart: () =>
      useCartStore.getState().items.map((line) => `${line.qty} ${line.product_name} ${line.unit_price}`),
    /** The main process takes its time with a channel; the answered function lets it go on. */
    slow(channel: keyof typeof channels) {
      const answer = channels[channel] as (...args: unknown[]) => unknown
      let go = () => {}
      const gone = new Promise<void>((done) => {
        go = done
      })
      shell.answers[channel] = async (...args: unknown[]) => {
        await gone
        return answer(...args)
      }
      return () => {
        shell.answers[channel] = answer
        go()
      }
    },
  }
}
