import type { EventName } from '@zoltpos/pos-core/channel-table'

/** Pushes to the interface; the channel table says which windows get what. */
export interface Events {
  emit(name: EventName, ...args: unknown[]): void
}

export interface EventMemory extends Events {
  sent: { name: EventName; args: unknown[] }[]
}

export function memoryEvents(): EventMemory {
  const sent: EventMemory['sent'] = []
  return { sent, emit: (name, ...args) => void sent.push({ name, args }) }
}
