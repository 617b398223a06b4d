import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

const LARGE_ANSWER = 4_000_000
const MUCH_MEMORY = 170 * 2 ** 20

let collect: (() => void) | undefined

/**
 * A catalogue of 20,000 products leaves 40 MB behind each time it is listed, and the runtime lets several of them pile
 * up before it clears them away. A till has little memory, and its browser needs most of it.
 */
export function clearAfter(answerLength: number) {
  if (answerLength < LARGE_ANSWER || process.memoryUsage.rss() < MUCH_MEMORY) return
  if (!collect) {
    setFlagsFromString('--expose-gc')
    collect = runInNewContext('gc') as () => void
  }
  collect()
}
