import { belgianModule } from '@zoltpos/fdm/module'
import type { FdmTill } from '@zoltpos/fdm/till'
import { applyItConfig } from '@zoltpos/fiscal-printers/config'
import { italianPrinter } from '@zoltpos/fiscal-printers/door'
import type { Till } from '@zoltpos/till/till'
import { expect, onTestFinished, vi } from 'vitest'
import { openEpson, openK3f } from '../../tools/devices/fiscal/testing'
import { type DemoFdm, startFdm } from '../../tools/fdm/module'
import { openCounter } from '../receipts/testing'
import { belgianChannels } from './belgian-channels'
import { fiscalChannels } from './channels'

export const CASHIER = { id: 'ada', insz: '85073003328' }

/** What somebody enters when the module is installed. */
export function connectToFdm(channels: ReturnType<typeof belgianChannels>, { files, url }: DemoFdm) {
  const imported = channels['fdm:certs:import'](files)
  if (!imported.ok) throw new Error(imported.error)
  channels['fdm:config:set']({
    be: {
      url,
      vatNo: 'BE0123456749',
      estNo: '2123456791',
      posId: 'CZLT001ABCDEFG',
      employeeId: '00000000097',
      sceEnabled: true,
    },
  })
}

/** The Belgian side of a till, without the rest of its program. */
export function belgianSide(till: Till) {
  const fdm: FdmTill = { ...till, app: { version: '1.0.0', packaged: true, clockProblem: () => null } }
  const host = { documentsDir: '/nowhere', openPath: async () => '' }
  return { fdm, module: belgianModule(fdm), channels: belgianChannels({ ...till, fdm, host }) }
}

/** The small shop in Belgium, its till connected to a module over the wire. */
export async function openBelgianShop(doors: Partial<Till> = {}) {
  // The module's days are Belgium's, and a till that has others may not ask it.
  vi.stubEnv('TZ', 'Europe/Brussels')
  onTestFinished(() => void vi.unstubAllEnvs())
  const fdm = await startFdm()
  onTestFinished(() => fdm.close())
  const shop = openCounter(doors)
  const { till, run } = shop
  const { module, channels, fdm: belgian } = belgianSide(till)
  till.fiscal = { ...till.fiscal, belgian: module }
  connectToFdm(channels, fdm)
  run("UPDATE merchant_tax_profile SET country = 'BE'")
  run('UPDATE staff SET insz = ? WHERE id = ?', CASHIER.insz, CASHIER.id)
  return {
    ...shop,
    fdm,
    belgian,
    channels,
    /** Lets the till's patience end once the module has heard it. */
    async waitInVain<T>(asked: Promise<T>): Promise<T> {
      const { heard } = fdm.state
      await vi.waitFor(() => expect(fdm.state.heard).toBeGreaterThan(heard), { interval: 5 })
      await till.clock.advance(8000)
      return asked
    },
    /** The till stops once the module has signed, and before it has written the receipt. */
    async dieDuring(act: () => Promise<unknown>) {
      run("CREATE TRIGGER dead BEFORE INSERT ON receipts BEGIN SELECT RAISE(ABORT, 'no power'); END")
      await expect(act()).rejects.toThrow('no power')
      run('DROP TRIGGER dead')
    },
    /** What the module has signed: number, operation and amount. */
    signed: () =>
      fdm.log.map(({ operation, input }) =>
        [input.posFiscalTicketNo, operation, input.transaction?.transactionTotal].join(' ').trim(),
      ),
    /** The journal's ticket numbers. */
    numbers: () =>
      till.db
        .prepare<{ no: number }>('SELECT pos_ticket_no AS no FROM fdm_events ORDER BY total_counter')
        .all()
        .map(({ no }) => no),
  }
}

/** The small shop in Italy, with a fiscal printer that is set up as its settings screen does it. */
export async function openBar(protocol: 'custom_k3f' | 'epson_fp' = 'custom_k3f') {
  const counter = openCounter()
  const { till } = counter
  const silence = { now: till.clock.now, onSilence: () => void till.clock.advance(8000) }
  const k3f = await openK3f(silence)
  const printer = protocol === 'custom_k3f' ? k3f : await openEpson(silence)
  till.fiscal = { ...till.fiscal, italian: italianPrinter(till) }
  const fiscal = fiscalChannels(till)
  applyItConfig(till, { rtEnabled: true, protocol, host: `http://${printer.host}:${printer.port}/` })
  const order = (id: string, line = {}, fields = {}) => counter.order(id, [{ vat_rate: 10, ...line }], fields)
  const close = (id: string) => counter.run("UPDATE orders SET status = 'closed' WHERE id = ?", id)
  /** The next document comes out, and the printer says nothing of it until it is healed. */
  const loseAnswer = () => {
    if (protocol === 'epson_fp') return printer.fault({ reply: 'hang up', times: 1 })
    k3f.fault({ code: '3011', reply: 'none', times: 1 })
    return k3f.fault({ code: '1011', reply: 'none', after: '3011' })
  }
  return { ...counter, counter, fiscal, k3f, printer, papers: printer.papers, order, close, loseAnswer }
}

/** The same numbers at each run. */
export function randomNumbers(seed: number) {
  let state = seed
  return (limit: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}
