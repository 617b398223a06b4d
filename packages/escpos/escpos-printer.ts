/*
 * Turns tickets and raw bytes into jobs for an ESC/POS printer and passes on how they went. A job
 * is first composed as bytes, then goes through the shared `network` or is written to a local
 * port, depending on `config.interface`. Failures on the way are caught and become answers with a
 * reason, so callers look at `ok` instead of catching.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { EscPosConfig, PrintAnswer } from '@zoltpos/till/printer'
import type { PrinterFamily } from './adapter'
import { commandsOf } from './commands'
import { portAnswers, writeToPort } from './local-ports'
import { probeEscPosTcp } from './tcp'
import { rawBytes, ticketBytes } from './ticket'

const RESET = Uint8Array.of(0x1b, 0x40)

/** A receipt printer that takes ESC/POS, on the network or on this device. */
export const escposPrinter: PrinterFamily<EscPosConfig> = (config, tools) => {
  const { network, log, logo } = tools
  const { address } = config
  const isOnNetwork = config.interface === 'tcp'

  // The job is a function, not finished bytes, so that an error while composing it ends in the
  // same `catch` as one while sending.
  async function print(job: () => Uint8Array | Promise<Uint8Array>): Promise<PrintAnswer> {
    try {
      const bytes = await job()
      if (!isOnNetwork) {
        await writeToPort(config, bytes, tools)
        // A finished write to a local port doesn't tell whether anything was printed, hence
        // `unconfirmed`.
        return { ok: true, unconfirmed: true }
      }
      const result = await network.sendTicket(address, bytes)
      // Passed on as it is: it may carry `begun`, which tells that part of the ticket came out.
      if (!result.ok) return result
      if (result.nearEnd) log.warn('[printer] rouleau presque terminé')
      return result.printed === 'unconfirmed' ? { ok: true, unconfirmed: true } : { ok: true }
    } catch (error) {
      return refusal(error, 'print_failed')
    }
  }

  return {
    printReceipt: (lines) => print(() => ticketBytes(lines, config, logo)),
    printRaw: (bytes) => print(() => rawBytes(bytes, config)),
    reset: () => print(() => rawBytes(RESET, config)),
    async openDrawer() {
      try {
        // Composed inside the `try` because `commandsOf` throws on an unknown model, which then
        // reads as `drawer_failed`.
        const kick = rawBytes(Uint8Array.from(commandsOf(config.model).drawer(config.drawerPin)), config)
        // The kick goes by `sendRaw`, not `sendTicket`, so it isn't held up by a ticket that waits
        // for another till.
        await (isOnNetwork ? network.sendRaw(address, kick) : writeToPort(config, kick, tools))
        return { ok: true }
      } catch (error) {
        return refusal(error, 'drawer_failed')
      }
    },
    async status() {
      try {
        // With a dedicated line the last known fault is the answer. Probing would open a second
        // connection, which a printer with room for one caller may not accept.
        if (isOnNetwork && network.isDedicated(address)) {
          const fault = network.statusOf(address)?.fault ?? null
          return fault ? { ok: false, reason: fault, message: fault } : { ok: true, message: 'OK' }
        }
        const answers = await (isOnNetwork ? probeEscPosTcp(address) : portAnswers(config, tools))
        if (answers) return { ok: true, message: 'OK' }
        const why = isOnNetwork ? ' (aucune carte réseau ne la joint)' : ''
        return { ok: false, reason: 'offline', message: `Imprimante hors ligne${why}` }
      } catch (error) {
        return { ok: false, reason: 'init_failed', message: messageOf(error) }
      }
    },
  }
}

function refusal(error: unknown, reason: string): PrintAnswer {
  // This one message outranks the caller's reason, so a timeout reads the same for a ticket and
  // for the drawer.
  const message = messageOf(error)
  return { ok: false, reason: message === 'print_timeout' ? 'timeout' : reason, message }
}
