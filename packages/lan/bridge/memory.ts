import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import type { ReleaseSignature } from '@zoltpos/updates/release'
import type { Updates } from '@zoltpos/updates/updates'
import type { Lan } from '../lan'
import type { ServedFile } from '../web/routes'

/** A till that reaches the internet helps those of its shop that don't: with the catalogue and with new versions. */
export type BridgeTill = Till & { lan: Lan; updates: Updates }

export interface LatestRelease {
  version: string
  /** None when there is no installer that can be fetched safely. */
  file: { url: string; size: number | null; sha256: string | null; signed: ReleaseSignature | null } | null
}

export interface Installer extends ServedFile {
  version: string
  signed: ReleaseSignature | null
}

export const bridgeMemory = perTill(() => ({
  latest: null as LatestRelease | null,
  /** The last one downloaded. */
  installer: null as Installer | null,
  /** What other tills may fetch now. */
  published: null as Installer | null,
  /** Till → revision of the catalogue that it got from here: it can't say so itself. */
  sent: new Map<string, string>(),
  /** The cashier is asked once, not every 30 s. */
  asked: false,
  receiving: false,
}))
