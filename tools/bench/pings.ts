import { createInterface } from 'node:readline'

/**
 * Asks a till for its version again and again, and prints the longest it had to wait whenever a line comes in. In a
 * process of its own: whoever reads a long list is busy himself.
 */
const [base, token] = process.argv.slice(2) as [string, string]
const body = JSON.stringify({ token, channel: 'app:version', args: [] })
let longest = 0

createInterface({ input: process.stdin }).on('line', () => {
  console.log(longest)
  longest = 0
})
for (;;) {
  const start = performance.now()
  await (await fetch(`${base}/invoke`, { method: 'POST', body })).text()
  longest = Math.max(longest, performance.now() - start)
}
