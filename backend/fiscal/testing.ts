import { belgianModule } from '@zoltpos/fdm/module'
import type { FdmTill } from '@zoltpos/fdm/till'
import type { Till } from '@zoltpos/till/till'
import { expect, onTestFinished, vi } from 'vitest'
import { type DemoFdm, startFdm } from '../../tools/fdm/module'
import { openCounter } from '../receipts/testing'
import { belgianChannels } from './belgian-channels'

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

/** The same numbers at each run. */
export function randomNumbers(seed: number) {
  let state = seed
  return (limit: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}
