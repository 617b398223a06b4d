/*
 * Joins the channel tables of all areas into one object for a running till, and derives from it
 * the type that describes every call. The tables are spread one after another, so if two had the
 * same key, the later one would silently replace the earlier; keep the names apart by their
 * prefixes. Most areas get the whole till, some only the parts they use, and the closures also get
 * the backup that follows a Z.
 */
import { assistanceChannels } from './assistance/channels'
import { catalogueChannels } from './catalogue/channels'
import { closureChannels } from './closures/channels'
import { cloudChannels } from './cloud/channels'
import { customerChannels } from './customers/channels'
import type { recoveryChannels, recoveryStatusChannels } from './database/channels'
import { storageChannels } from './database/channels'
import { deviceChannels } from './device/channels'
import { belgianChannels } from './fiscal/belgian-channels'
import { fiscalChannels } from './fiscal/channels'
import { kdsChannels } from './kds/channels'
import { oposChannels } from './opos/channels'
import { orderChannels } from './orders/channels'
import { peerChannels } from './peers/channels'
import { phoneChannels } from './phones/channels'
import { printingChannels } from './printing/channels'
import { receiptChannels } from './receipts/channels'
import { settingsChannels } from './settings/channels'
import { staffChannels } from './staff/channels'
import { appChannels } from './start/channels'
import type { Running } from './start/running'
import { tableChannels } from './tables/channels'
import { terminalChannels } from './terminals/channels'
import { timeclockChannels } from './timeclock/channels'
import { updateChannels } from './updates/channels'

/** Everything that the interface may ask of a running till. */
export const tillChannels = (till: Running) => ({
  ...appChannels(till),
  ...deviceChannels(till.deviceStatus, till.perf),
  ...storageChannels(till),
  ...settingsChannels(till, till.reset),
  ...fiscalChannels(till),
  ...belgianChannels(till),
  ...timeclockChannels(till),
  ...customerChannels(till),
  ...tableChannels(till),
  ...catalogueChannels(till),
  ...orderChannels(till),
  ...receiptChannels(till),
  ...staffChannels(till),
  ...closureChannels(till, () => till.backups.afterZ()),
  ...printingChannels(till),
  ...oposChannels(till),
  ...terminalChannels(till),
  ...kdsChannels(till),
  ...cloudChannels(till),
  ...updateChannels(till.updates),
  ...peerChannels(till),
  ...phoneChannels(till, till.lan),
  ...assistanceChannels(till),
})

/**
 * The two recovery tables aren't part of `tillChannels`; they are added here for their types
 * alone. A channel that is added to any of these tables shows up in this type by itself.
 */
export type Channels = ReturnType<typeof tillChannels> &
  ReturnType<typeof recoveryStatusChannels> &
  ReturnType<typeof recoveryChannels>
