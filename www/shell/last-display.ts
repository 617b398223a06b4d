import type { Bridge } from './bridge'

const STATE = 'customer-display:state'

/** For the customer's window: its page may be drawn after the sale was told, and then hears all of it at once. */
export function withLastDisplay(bridge: Bridge): Bridge {
  let last: object | null = null
  return {
    ...bridge,
    on(channel, heard) {
      if (channel === STATE && last) heard(last)
      return bridge.on(channel, heard)
    },
    receive(channel, args) {
      if (channel === STATE) last = { ...last, ...(args[0] as object) }
      bridge.receive(channel, args)
    },
  }
}
