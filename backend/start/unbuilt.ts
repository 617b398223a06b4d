import type { ChannelName } from '@zoltpos/pos-core/channel-table'
import type { Channels } from '../channels'
import type { Handler } from '../ipc/registry'

/** Channels whose owner isn't built. The compiler keeps this list complete, and free of what is built. */
export const unbuiltChannels = (): Record<Exclude<ChannelName, keyof Channels>, Handler> => ({
  'designs:get': () => null,
})
