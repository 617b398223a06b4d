/*
 * Builds the cloud answers and the scripted back office that tests run against. testCloud notes
 * each request in `asked` before `reply` answers it, and that answer's `ok` decides what
 * reachable() says until the next request.
 */
import { type CloudAnswer, type CloudDoor, type CloudRequest, noCloud } from '@zoltpos/till/cloud'
import { answerOf } from './refusals'

export const accepted = (json: unknown = {}): CloudAnswer => answerOf({ ok: true, status: 200 }, json)

export const refused = (
  status: number,
  reason = `http_${status}`,
  json: unknown = { ok: false, reason },
): CloudAnswer => ({
  ok: false,
  status,
  reason,
  json,
})

export const unreachable = refused(0, 'network_error')

export interface TestCloud extends CloudDoor {
  asked: CloudRequest[]
  /** Set it to answer differently from now on. */
  reply: (ask: CloudRequest) => CloudAnswer | Promise<CloudAnswer>
}

/** A back office that answers as the test says. */
export function testCloud(reply: TestCloud['reply'] = () => accepted()): TestCloud {
  let isThere = false
  const cloud: TestCloud = {
    ...noCloud,
    reachable: async () => isThere,
    token: () => 'till-token',
    online: () => true,
    base: () => 'https://cloud.test',
    asked: [],
    reply,
    async request(ask) {
      cloud.asked.push(ask)
      // `reply` is looked up on the object at each request, so a test may replace it between two
      // requests.
      const answer = await cloud.reply(ask)
      isThere = answer.ok
      return answer
    },
  }
  return cloud
}
