/*
 * Lets real processes compete for one folder, because a claim lives and dies with its process. In
 * each round four tills report what they got, this process is refused as well, and all four are
 * killed before the next round.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { claimFolder } from './claim'
import { bundle } from './fixtures'

test('of several tills that start at once in a folder one gets it, and a killed one leaves it free', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'zoltpos-'))
  const script = bundle('packages/local-db/file/claiming-till.ts')
  const start = () => spawn(process.execPath, [script, dir], { stdio: ['ignore', 'pipe', 'inherit'] })
  const said = async (till: ReturnType<typeof start>) => String((await once(till.stdout, 'data'))[0]).trim()
  for (let round = 0; round < 3; round++) {
    const tills = [start(), start(), start(), start()]
    const answers = await Promise.all(tills.map(said))
    expect(answers.toSorted()).toEqual(['mine', 'taken', 'taken', 'taken'])
    const holder = tills[answers.indexOf('mine')]!
    expect(claimFolder(dir)).toBeNull()
    // Listens before the kill, so that the exit can't be missed. Without waiting for it, the next
    // round could still meet the old claim.
    const gone = once(holder, 'exit')
    for (const till of tills) till.kill('SIGKILL')
    await gone
  }
  const release = claimFolder(dir)
  expect(release).not.toBeNull()
  release?.()
})
