import type { ChannelName } from '@zoltpos/pos-core/channel-table'
import type { Channels } from '../channels'
import type { Handler } from '../ipc/registry'

/**
 * Channels whose owner isn't built. A question that a till without it can answer truthfully gets that answer;
 * whoever asks for the rest is told. The compiler keeps this list complete, and free of what is built.
 */
export function unbuiltChannels(): Record<string, Handler> {
  const later = null

  const channels: Record<Exclude<ChannelName, keyof Channels>, Handler | null> = {
    'designs:get': () => null,
    'receipt:email': later,
  }
  return Object.fromEntries(
    Object.entries(channels).map(([name, closed]) => [
      name,
      closed ??
        (() => {
          throw notBuilt(name)
        }),
    ]),
  )
}

const notBuilt = (name: string) => new Error(`not built: ${name}`)
