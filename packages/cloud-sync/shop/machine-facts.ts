import { ageMs } from '@zoltpos/pos-core/age'
import type { Clock } from '@zoltpos/runtime/clock'
import { perTill } from '@zoltpos/runtime/memory'
import type { Systeminformation } from 'systeminformation'

// What a machine is made of. Some of it takes seconds to find out, and little of it ever changes.

/** The questions of each family, by the names that the reader of the system knows them by. */
export const FAMILIES = {
  hardware: ['system', 'osInfo', 'bios', 'cpu', 'graphics'],
  network: ['networkInterfaces', 'networkGatewayDefault'],
  battery: ['battery'],
  disk: ['fsSize'],
} as const

export type FactFamily = keyof typeof FAMILIES

/** A fact that can't be read is missing. */
export interface Facts {
  system?: Partial<Systeminformation.SystemData> | null
  osInfo?: Partial<Systeminformation.OsData> | null
  bios?: Partial<Systeminformation.BiosData> | null
  cpu?: Partial<Systeminformation.CpuData> | null
  graphics?: Partial<Systeminformation.GraphicsData> | null
  networkInterfaces?: Partial<Systeminformation.NetworkInterfacesData>[] | null
  networkGatewayDefault?: string | null
  battery?: Partial<Systeminformation.BatteryData> | null
  fsSize?: Partial<Systeminformation.FsSizeData>[] | null
}

export type ReadFacts = (family: FactFamily) => Promise<Facts>

const MINUTE = 60_000
const MAX_AGE_MS: Record<FactFamily, number> = {
  hardware: 24 * 60 * MINUTE,
  network: 15 * MINUTE,
  battery: 15 * MINUTE,
  disk: 30 * MINUTE,
}

interface Tier {
  at: number
  facts: Facts | null
  reading: Promise<Facts> | null
}

const tiersOf = perTill(() => new Map<FactFamily, Tier>())

/** All facts, each family read again when it is old; whoever asks meanwhile waits for the same reading. */
export async function machineFacts(till: { db: object; clock: Clock }, read: ReadFacts): Promise<Facts> {
  const tiers = tiersOf(till)
  const families = Object.keys(FAMILIES) as FactFamily[]
  const found = await Promise.all(
    families.map((family) => {
      const tier = tiers.get(family) ?? { at: 0, facts: null, reading: null }
      tiers.set(family, tier)
      if (tier.facts && ageMs(tier.at, till.clock.now()) < MAX_AGE_MS[family]) return tier.facts
      tier.reading ??= read(family)
        .catch((): Facts => ({}))
        .then((facts) => {
          Object.assign(tier, { facts, at: till.clock.now(), reading: null })
          return facts
        })
      return tier.reading
    }),
  )
  return Object.assign({}, ...found)
}
