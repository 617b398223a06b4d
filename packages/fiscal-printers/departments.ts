const BY_RATE: Record<number, number | undefined> = { 22: 1, 10: 3, 5: 5, 4: 7, 0: 9 }
const EXEMPT = 99

/** Where a rate goes on a printer that doesn't tell its own departments. */
export const departmentForVatRate = (rate: number): number => BY_RATE[rate] ?? EXEMPT
