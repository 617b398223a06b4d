import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { applyItConfig } from '@zoltpos/fiscal-printers/config'
import { errandsOf } from '@zoltpos/local-db/errands'
import { handClock } from '@zoltpos/runtime/clock'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openK3f } from '../../tools/devices/fiscal/testing'
import { openCounter } from '../receipts/testing'
import { mortalProcesses } from './mortal-process'
import { startMortalTill } from './mortal-till'

let mortal: ReturnType<typeof mortalProcesses>
const fileOf = (name: string) => join(mortal.folder, `${name}.db`)

beforeAll(() => {
  mortal = mortalProcesses('italian')
  const counter = openCounter()
  for (const order of ['o1', 'o2']) counter.order(order, [{ vat_rate: 10 }])
  counter.saveAs(fileOf('base'))
})
afterAll(() => mortal.close())

async function newShop(name: string) {
  const file = fileOf(name)
  copyFileSync(fileOf('base'), file)
  const printer = await openK3f({ now: handClock().now })
  const { till, close } = startMortalTill('italian', file)
  applyItConfig(till, { rtEnabled: true, protocol: 'custom_k3f', host: `${printer.host}:${printer.port}` })
  close()
  return { file, printer }
}

/** How many commands the printer hears for one sale. */
async function lengthOfSale() {
  const { file, printer } = await newShop('alive')
  const till = startMortalTill('italian', file)
  expect(await till.pay('o1')).toMatchObject({ fiscal_status: 'success' })
  till.close()
  return printer.commands.length
}

test.each(['o1', 'o2'])(
  'wherever a till dies while it prints, each sale has one paper and one receipt after %s is paid',
  async (next) => {
    const die = async (at: number) => {
      const { file, printer } = await newShop(`${next}-${at}`)
      const paying = mortal.actAndDie('sale', file)
      printer.onChange(() => printer.commands.length === at && paying.child.kill('SIGKILL'))
      await paying.signal
      const { till, pay, close } = startMortalTill('italian', file)
      for (const order of [next, 'o1', 'o2']) await pay(order)
      await vi.waitFor(() => expect(errandsOf(till.db, 'sale')).toEqual([]))
      const receipts = till.db
        .prepare("SELECT order_id, json_extract(rt_ref, '$.doc') AS doc FROM receipts ORDER BY doc")
        .all()
      close()
      expect(receipts.map(({ order_id }) => order_id).sort()).toEqual(['o1', 'o2'])
      expect(receipts.map(({ doc }) => doc)).toEqual(
        printer.papers.filter(({ kind }) => kind === 'sale').map(({ number }) => number),
      )
    }
    const waiting = Array.from({ length: await lengthOfSale() }, (_, at) => at + 1)
    while (waiting.length > 0) await Promise.all(waiting.splice(0, 4).map(die))
  },
)
