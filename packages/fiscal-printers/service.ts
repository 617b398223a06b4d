/*
 * Picks one printer client from the till's settings and puts sales, refunds, voids and questions
 * through it. Both itService and settlePrinter read the settings anew through printerOf. The
 * signing methods pass what the client answers through one check, so a caller gets either an ok
 * result or an RtError. Questions skip that check and hand back the client's own answer, which
 * testRtLink fills with a message and testRt extends for display.
 */
import type { Errand } from '@zoltpos/local-db/errands'
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { deviceLog } from '@zoltpos/runtime/device-log'
import type { Till } from '@zoltpos/till/till'
import type { RtClient, RtSale, RtSignResult } from './client'
import { type ItConfig, type RtProtocol, readItConfig } from './config'
import { epsonClient } from './epson/client'
import { k3fClient } from './k3f/client'
import { oposRtClient } from './opos'
import { fakeRtClient } from './simulator'

export type RtTill = Pick<Till, 'db' | 'settings' | 'clock' | 'log' | 'events' | 'peers'>

const LOCAL = '127.0.0.1'

/**
 * With satisfies, a protocol that has no entry here fails to compile.
 */
const CLIENTS = {
  // The default host stands in for undefined only; a null or an empty string would be passed on.
  epson_fp: ({ host = LOCAL, token, ...config }, till) =>
    epsonClient({ ...config, host, authorization: token }, till),
  custom_k3f: ({ host = LOCAL, ...config }, till) => k3fClient({ ...config, host }, till),
  opos: oposRtClient,
  simulator: (_config, till) => fakeRtClient(till),
} satisfies Record<RtProtocol, (config: ItConfig, till: RtTill) => RtClient>

type Question = 'testConnection' | 'status' | 'printXReport' | 'printZReport' | 'openDrawer'

export interface Signed {
  result: RtSignResult
  simulated: boolean
}

/** The printer as the settings name it now: made anew for each operation, so a change needs no restart. */
function printerOf(till: RtTill) {
  const config = readItConfig(till.settings)
  const { rtEnabled, mode } = config
  // Simulator mode and a disabled printer both override the configured protocol: rtEnabled false
  // with 'epson_fp' still gives 'simulator'.
  const protocol = !rtEnabled || mode === 'simulator' ? 'simulator' : config.protocol
  const client: RtClient = CLIENTS[protocol](config, till)
  return { config, protocol, client }
}

/** Finds out what can be found out about documents whose end nobody saw. */
export const settlePrinter = async (till: RtTill) => printerOf(till).client.settle?.()

export function itService(till: RtTill) {
  const { config, protocol, client } = printerOf(till)
  const { rtEnabled, mode, host, port } = config
  const log = deviceLog('rt', till)
  log.info('ItalianFiscalService init', { rtEnabled, mode, protocol, host, port })

  // A result that isn't ok becomes an exception here, with the raw answer kept on it for whoever
  // handles the error.
  function signed(name: string, result: RtSignResult): Signed {
    if (!result.ok) {
      throw new RtError(`RT ${name} returned a non-ok result`, {
        code: 'FISCAL_ERROR',
        kind: 'fiscal',
        raw: result.raw,
      })
    }
    const { fiscalReceiptNumber, zRepNumber } = result
    log.info(`${name} ← ok`, { fiscalReceiptNumber, zRepNumber })
    // Judged by the client really used, so a sale signed while the printer is disabled counts as
    // simulated too.
    return { result, simulated: protocol === 'simulator' }
  }

  return {
    ask<Q extends Question>(question: Q): ReturnType<RtClient[Q]> {
      log.info(`${question}()`)
      return client[question]() as ReturnType<RtClient[Q]>
    },
    async signSale(sale: RtSale, errand: Errand, isRefund = false): Promise<Signed> {
      log.info('signSale →', { items: sale.items.length, payments: sale.payments.length, isRefund })
      return signed('signSale', await client.signSale(sale, errand, isRefund))
    },
    async signVoid(sale: RtSale, errand: Errand): Promise<Signed> {
      // Checked before anything is sent: printVoid relies on this code to know that the printer
      // has voided nothing.
      if (!client.signVoid) {
        throw new RtError('Annullo non supportato da questo protocollo RT', {
          code: 'VOID_UNSUPPORTED',
          kind: 'fiscal',
        })
      }
      log.info('signVoid →', { refundRef: sale.refundRef })
      return signed('signVoid', await client.signVoid(sale, errand))
    },
  }
}

/** Whether the printer can be reached. */
export async function testRtLink(till: RtTill) {
  const { ok, message, ...failure } = await itService(till).ask('testConnection')
  // An empty message is replaced as well as an absent one.
  return { ok, ...failure, message: message || (ok ? 'RT joignable' : 'RT injoignable') }
}

/** The same with what was tested, for the settings screen. */
export async function testRt(till: RtTill) {
  const { protocol, mode } = readItConfig(till.settings)
  try {
    return { protocol, mode, simulated: mode === 'simulator', ...(await testRtLink(till)) }
  } catch (error) {
    return { ok: false, message: messageOf(error) }
  }
}
