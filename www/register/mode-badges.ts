/*
 * Gathers the active register modes into a list, in a fixed order: refund, vidange, loyalty.
 */
import { useMemo } from 'react'
import { useRegisterFlags } from './flags'
import { usePosScreenStore } from './screen'

/** Modes that change what a tap does, for the status bar. */
export function useModeBadges() {
  const { loyaltyOn } = useRegisterFlags()
  const refund = usePosScreenStore((state) => state.refundMode)
  const vidange = usePosScreenStore((state) => state.vidangeMode)
  // A customer must be chosen; then either the loyalty flag or a card of their own is enough.
  const loyalty = usePosScreenStore(
    ({ orderMeta: { customer } }) => customer !== null && (loyaltyOn || Boolean(customer.loyalty_card)),
  )
  // The array stays the same object until one of the three changes.
  return useMemo(
    () => [
      ...(refund ? ['refund' as const] : []),
      ...(vidange ? ['vidange' as const] : []),
      ...(loyalty ? ['loyalty' as const] : []),
    ],
    [refund, vidange, loyalty],
  )
}
