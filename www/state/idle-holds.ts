import { create } from 'zustand'

/** Reasons why the screensaver must not come, by a key of their own, with the time they began. */
export const useIdleHoldStore = create<{ holds: ReadonlyMap<string, number> }>(() => ({ holds: new Map() }))

let taken = 0

/** Keeps the screensaver away until the answered function is called. */
export function holdIdle(name: string) {
  const key = `${name}#${++taken}`
  change((holds) => holds.set(key, Date.now()))
  return () => change((holds) => holds.delete(key))
}

export const anyIdleHold = () => useIdleHoldStore.getState().holds.size > 0

export const hasPaymentTerminalHold = (holds: ReadonlyMap<string, number>) =>
  [...holds.keys()].some((key) => key.startsWith('payterm#'))

const MONEY = /^(payterm|card|receipt)#/

/** A guest's money is on its way, and stands on no bill yet. */
export const isTakingMoney = () =>
  [...useIdleHoldStore.getState().holds.keys()].some((key) => MONEY.test(key))

function change(step: (holds: Map<string, number>) => unknown) {
  const holds = new Map(useIdleHoldStore.getState().holds)
  step(holds)
  useIdleHoldStore.setState({ holds })
}
