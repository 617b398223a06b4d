// The module's own rounding. It differs from the till's on purpose: here 1.005 becomes 1.01, and the module checks it.

export const round2 = (x: number): number => Math.round((x + Number.EPSILON) * 100) / 100 + 0
export const round4 = (x: number): number => Math.round((x + Number.EPSILON) * 10_000) / 10_000 + 0

export const sumOf = <T>(items: readonly T[], amountOf: (item: T) => number): number =>
  items.reduce((sum, item) => sum + amountOf(item), 0)
