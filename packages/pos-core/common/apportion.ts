const MILLION = 1_000_000

/**
 * Turns weights that already add up to about the target into whole cents that add up to exactly the target.
 * What is missing goes to the largest rest, then the larger value, then the earlier position.
 */
export function allocateCents(weights: readonly number[], target: number): number[] {
  const sign = target < 0 ? -1 : 1
  // Counted in millionths of a cent, so that equal rests are equal and the tie-break decides.
  const items = weights.map((weight, at) => {
    const value = Math.round(weight * sign * MILLION)
    const cents = Math.floor(value / MILLION)
    return { at, value, cents, rest: value - cents * MILLION }
  })
  const missing = Math.round(target) * sign - items.reduce((sum, item) => sum + item.cents, 0)
  const step = Math.sign(missing)
  const rounds = Math.floor(Math.abs(missing) / items.length)
  const extra = Math.abs(missing) - rounds * items.length

  const shares = weights.map(() => 0)
  items
    .sort((a, b) => step * (b.rest - a.rest) || step * (b.value - a.value) || a.at - b.at)
    .forEach((item, turn) => {
      shares[item.at] = (item.cents + step * (rounds + (turn < extra ? 1 : 0))) * sign + 0
    })
  return shares
}

/** Shares an amount over the positive weights, never more than a weight itself. */
export function spreadCents(weights: readonly number[], amount: number): number[] {
  const counted = weights.map((weight) => Math.max(0, weight))
  const sum = counted.reduce((total, weight) => total + weight, 0)
  const spread = Math.min(amount, sum)
  if (!(spread > 0)) return weights.map(() => 0)

  const shares = counted.map((weight) => Math.floor((spread * weight) / sum))
  const missing = spread - shares.reduce((total, share) => total + share, 0)
  counted
    .map((weight, at) => ({ at, weight, rest: (spread * weight) % sum }))
    .filter((item) => item.weight > 0)
    .sort((a, b) => b.rest - a.rest || a.at - b.at)
    .slice(0, missing)
    .forEach(({ at }) => {
      shares[at]! += 1
    })
  return shares
}
