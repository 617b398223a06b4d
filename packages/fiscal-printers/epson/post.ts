/*
 * Posts one XML body over a connection of its own and resolves with status and text once the
 * answer was read to its end. A time-out, a failed connection and an answer that breaks off reject
 * with an RtError.
 */
import { request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'
import { text } from 'node:stream/consumers'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import type { Clock } from '@zoltpos/runtime/clock'
import { rtNetworkError, rtTimeoutError } from './errors'

interface Letter {
  body: string
  headers: Record<string, string>
  timeoutMs: number
  /** From here on the printer may do what it was told, whether it answers or not. */
  onSent(): void
}

export async function postXml(
  url: string,
  { body, headers, timeoutMs, onSent }: Letter,
  clock: Clock,
): Promise<{ status: number; body: string }> {
  const send = /^https:/i.test(url) ? secureRequest : plainRequest
  // Replaced once the request exists; the finally below also runs when send itself throws.
  let stopTimer = () => {}
  try {
    return await new Promise((resolve, reject) => {
      // A connection that is kept could be a dead one.
      const asked = send(url, { method: 'POST', headers, agent: false })
      stopTimer = clock.after(timeoutMs, () => {
        // Rejects before destroying: the first rejection settles the promise, so an error event
        // that follows from the destroy can't take the place of the time-out.
        reject(rtTimeoutError(timeoutMs))
        asked.destroy()
      })
      asked.on('socket', (socket) => socket.on('connect', onSent))
      asked.on('error', reject)
      asked.on('response', (answer) => {
        text(answer).then((said) => {
          if (answer.complete) resolve({ status: answer.statusCode ?? 0, body: said })
          else reject(new Error('answer broken off'))
        }, reject)
      })
      asked.end(body)
    })
  } catch (error) {
    throw error instanceof RtError ? error : rtNetworkError(error)
  } finally {
    stopTimer()
  }
}
