import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Log } from './log'

type Answering = (request: IncomingMessage, reply: ServerResponse) => unknown

/** A request that fails gets an answer of its own; none ends the process. */
export const guarded =
  (log: Log, answer: Answering) => async (request: IncomingMessage, reply: ServerResponse) => {
    try {
      await answer(request, reply)
    } catch (error) {
      log.error(`[http] ${request.method}`, error)
      if (reply.headersSent) reply.destroy()
      else reply.writeHead(500).end()
    }
  }

/** Path and query that were asked for; null when they make no address. */
export function addressOf({ url }: IncomingMessage): URL | null {
  const address = `http://till${url}`
  return url?.startsWith('/') && URL.canParse(address) ? new URL(address) : null
}

/** No device has more to say to a question. */
export const LONGEST_ANSWER = 1024 * 1024

const SHORT_BODY = 64 * 1024

/** Sees the beginning of a long body, and may end it there. */
type GoesOn = (beginning: string) => boolean

export const bodyOf = async (message: IncomingMessage, mostBytes: number, goesOn?: GoesOn): Promise<string> =>
  (await bytesOf(message, mostBytes, goesOn)).toString('utf8')

/** The body. A longer one costs its sender the line: what comes next on it would be read as a request. */
export async function bytesOf(message: IncomingMessage, mostBytes: number, goesOn?: GoesOn): Promise<Buffer> {
  const tooLong = () => {
    message.socket.destroy()
    return new Error('message too long')
  }
  if (Number(message.headers['content-length']) > mostBytes) throw tooLong()
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of message as AsyncIterable<Buffer>) {
    length += chunk.length
    if (length > mostBytes) throw tooLong()
    chunks.push(chunk)
    const isLong = length > SHORT_BODY && length - chunk.length <= SHORT_BODY
    if (isLong && goesOn && !goesOn(Buffer.concat(chunks).toString('utf8'))) throw tooLong()
  }
  return Buffer.concat(chunks)
}
