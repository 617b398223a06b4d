/*
 * Opens the encrypted database whose path and hex key come on the command line, then does one of
 * two things. With "serve" it prepares its statements, listens on a local port and prints that
 * port; each request names a piece of work in `what` and gets its result as JSON. With any other
 * mode it prints "open" and exits, so that a caller can time the opening alone.
 */
import { createServer } from 'node:http'
import { keyText, useCipher } from '@zoltpos/local-db/file/connection'
import Database from 'better-sqlite3-multiple-ciphers'

/** The least that a program needs for the same work: the encrypted file, an echo, the same rows. */
// biome-ignore-start lint/correctness/useHookAtTopLevel: no component in sight.
const [mode, file, key] = process.argv.slice(2) as [string, string, string]
const db = new Database(file)
useCipher(db)
// biome-ignore-end lint/correctness/useHookAtTopLevel: as above.
db.key(keyText(Buffer.from(key, 'hex')))
db.pragma('journal_mode = WAL')
// In WAL mode this syncs the log at each commit, so the writes below include the wait for the
// disk.
db.pragma('synchronous = FULL')
// Reads from the file itself, so "open" isn't printed before the key has proved to fit.
db.prepare('SELECT count(*) FROM sqlite_master').get()

if (mode === 'serve') {
  const line = db.prepare(
    "INSERT INTO order_items (id, order_id, product_id, product_name, qty, unit_price, vat_rate) VALUES (?, ?, 'p1', 'Article', 1, 3, 10)",
  )
  const total = db.prepare("UPDATE orders SET total = total + 3, updated_at = datetime('now') WHERE id = ?")
  const receipt = db.prepare(
    "INSERT INTO receipts (id, order_id, receipt_number, total, payment_method) VALUES (?, ?, ?, 3, 'cash')",
  )
  const payment = db.prepare(
    "INSERT INTO receipt_payments (id, receipt_id, media, amount) VALUES (?, ?, 'cash', 3)",
  )
  const products = db.prepare('SELECT * FROM products')
  // Each write is one transaction: its statements share a single commit, and either all of them
  // hold or none.
  const work: Record<string, (call: { id: string; order: string; number: number }) => unknown> = {
    line: db.transaction(({ id, order }) => {
      line.run(id, order)
      total.run(order)
    }),
    receipt: db.transaction(({ id, order, number }) => {
      receipt.run(id, order, number)
      payment.run(`${id}p`, id)
      total.run(order)
    }),
    products: () => products.all(),
  }
  const server = createServer(async (request, reply) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const call = JSON.parse(Buffer.concat(chunks).toString())
    const result = work[call.what]!(call)
    reply.end(JSON.stringify({ ok: true, result }))
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  server.listen(0, '127.0.0.1', () => console.log((server.address() as { port: number }).port))
} else {
  console.log('open')
  process.exit(0)
}
