/** What a tile says about its stock. */
export function stockLevel(quantity: number | null | undefined, minimum: unknown): 'sold_out' | 'low' | null {
  if (quantity == null || Number.isNaN(quantity)) return null
  if (quantity <= 0) return 'sold_out'
  const least = Number(minimum) || 0
  return least > 0 && quantity <= least ? 'low' : null
}
