import { lookup } from 'node:dns'
import type { LookupFunction } from 'node:net'

type Done = Parameters<LookupFunction>[2]

/**
 * Without internet a name takes many seconds to fail, and few are looked up at a time: a queue of them would keep the
 * till offline long after the line is back. Whoever asks for the same name meanwhile gets the same answer.
 */
export function shareLookups(find: LookupFunction): LookupFunction {
  const running = new Map<string, Done[]>()
  return (name, options, done) => {
    const key = JSON.stringify([name, options])
    const waiting = running.get(key)
    if (waiting) return void waiting.push(done)
    const all = [done]
    running.set(key, all)
    find(name, options, (...found) => {
      running.delete(key)
      for (const each of all) each(...found)
    })
  }
}

export const sharedLookup = shareLookups(lookup as LookupFunction)
