import { lun } from '@zoltpos/escpos/k3f/frames'
import type { Exec } from '@zoltpos/escpos/k3f/link'
import { ageMs } from '@zoltpos/pos-core/age'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { pad2 } from '@zoltpos/pos-core/time'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

/** The VAT rate of each department that has one, in their order. */
export type VatTable = Map<number, number>

/** After these nothing more can be asked over the same connection. */
const lostLine = (error: unknown) =>
  error instanceof RtError && (error.code === 'REPLY_TIMEOUT' || error.code === 'CONNECTION_CLOSED')

/** What the printer itself holds; null when it doesn't say. */
export async function readVatTable(exec: Exec): Promise<{ table: VatTable | null; isWhole: boolean }> {
  const table: VatTable = new Map()
  const answer = () => (table.size > 0 ? table : null)
  try {
    for (let department = 1; department <= 11; department++) {
      const reply = await exec(`12130000${pad2(department)}`).catch((error) => {
        if (lostLine(error)) throw error
        return ''
      })
      enter(table, department, /^1213(\d{4})/.exec(reply)?.[1])
    }
    if (table.size === 0) await readFirstFive(exec, table)
    return { table: answer(), isWhole: true }
  } catch {
    return { table: answer(), isWhole: false }
  }
}

async function readFirstFive(exec: Exec, table: VatTable) {
  const [, rates = ''] = /^7012(\d{20})/.exec(await exec('7012')) ?? []
  for (let department = 1; department <= 5; department++) {
    enter(table, department, rates.slice(4 * department - 4, 4 * department))
  }
}

function enter(table: VatTable, department: number, hundredths: string | undefined) {
  const rate = Number(hundredths ?? 0) / 100
  if (rate > 0) table.set(department, rate)
}

const VAT_CACHE_TTL_MS = 10 * 60_000

/** Reading a table takes a dozen exchanges, and it changes with the law. */
const keptTables = perTill(() => new Map<string, { table: VatTable; readAt: number }>())

export async function cachedVatTable(
  exec: Exec,
  key: string,
  till: Pick<Till, 'db' | 'clock'>,
): Promise<VatTable | null> {
  const tables = keptTables(till)
  const kept = tables.get(key)
  const now = till.clock.now()
  if (kept && ageMs(kept.readAt, now) < VAT_CACHE_TTL_MS) return kept.table
  const { table, isWhole } = await readVatTable(exec)
  // An older table is still the printer's own; half a one refuses what it lacks, and the next sale reads it again.
  if (!isWhole) return kept?.table ?? table
  if (table) tables.set(key, { table, readAt: now })
  return table
}

/** Firmware differs in what the last field means: the rate, or the department that has it. */
export async function programDepartment(exec: Exec, department: number, rate: number) {
  const name = `REPARTO ${department}`.slice(0, 16)
  const command = `7009${pad2(department)}${lun(name)}00000`
  if (Number.isInteger(rate) && rate >= 0 && rate <= 99) {
    try {
      await exec(command + pad2(rate))
      return
    } catch (error) {
      if (lostLine(error)) throw error
    }
  }
  await exec(command + pad2(department))
}
