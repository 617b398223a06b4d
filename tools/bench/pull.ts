/*
 * Times order lines on a till while it pulls changes from a back office in another process. One
 * pull before the rounds takes the first load out of the way; each round then has the office
 * change its data, starts a pull and adds lines until that pull is done.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { startTill, type TillProcess } from '../../tests/till'

const ROUNDS = 3
/** As long as a bill gets: adding to one of thousands would be measured, too. */
const LINES = 20

/** How long a cashier waits at most for an order line while 5,000 changed articles and 20,000 changed customers come
 * down; the middle round. */
export async function longestLineWhilePulling(dir: string): Promise<number> {
  const office = spawn(process.execPath, ['dist/bench/office.js'], { stdio: ['pipe', 'pipe', 'inherit'] })
  const url = String((await once(office.stdout, 'data'))[0]).trim()
  const till = await startTill(dir, { ZOLTPOS_API_URL: url, ZOLTPOS_API_BACKUP_URL: url })
  try {
    await till.call('db:settings:set', 'pos_token', 'demo-till')
    await pull(till)
    const rounds: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // The answer must be in before the pull starts, or the pull could miss the change.
      office.stdin.write('\n')
      await once(office.stdout, 'data')
      // The pull isn't awaited here: it runs while the lines are added.
      rounds.push(await longestLineDuring(till, pull(till)))
    }
    return rounds.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!
  } finally {
    office.kill()
    await till.kill()
  }
}

/**
 * Either half failing stops the bench, since lines timed without a working pull would look fast.
 */
async function pull(till: TillProcess) {
  const { ok } = await till.call('cloud:sync-now')
  const master = await till.call('cloud:sync-master')
  if (!ok || !master.ok) throw new Error('the bench could not pull from its back office')
}

async function longestLineDuring(till: TillProcess, work: Promise<unknown>): Promise<number> {
  const line = { product_id: 'p1', product_name: 'Article 1', qty: 1, unit_price: 3 }
  let isRunning = true
  const end = work.finally(() => {
    isRunning = false
  })
  let longest = 0
  while (isRunning) {
    const { id } = await till.call('db:orders:create', { type: 'counter' })
    // Starts a new order after 20 lines; creating it stays outside the timing.
    for (let count = 0; count < LINES && isRunning; count++) {
      const start = performance.now()
      await till.call('db:order-items:add', { ...line, order_id: id })
      longest = Math.max(longest, performance.now() - start)
    }
  }
  // Passes on an error of the pull.
  await end
  return longest
}
