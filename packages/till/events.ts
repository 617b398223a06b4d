import type { EventName, Told } from '@zoltpos/pos-core/channel-table'

/** Pushes to the interface; the channel table says what each event tells. */
export interface Events {
  emit<E extends EventName>(name: E, ...told: [Told<E>] extends [undefined] ? [] : [Told<E>]): void
}

export interface EventMemory extends Events {
  sent: { name: EventName; args: unknown[] }[]
}

export function memoryEvents(): EventMemory {
  const sent: EventMemory['sent'] = []
  return { sent, emit: (name, ...args) => void sent.push({ name, args }) }
}
