/*
 * Starts two printers, a card terminal and a page that shows them, and answers an object that ties
 * them to a till. The caller first gets the address and the certificate, then runs connect to
 * write the devices into the till's settings through its channels. show opens the page in a
 * browser window, and close ends all that was started, the fiscal printer it was handed included.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import type { PrinterConfig } from '@zoltpos/till/printer'
import { findBrowser } from '../../backend/shell/browser'
import { throwAwayAuthority } from '../certificates'
import type { FiscalPrinter } from './fiscal/demo'
import { serveDevices } from './page'
import { startPrinter } from './printer'
import { startViva } from './viva'

type Invoke = (channel: string, args: unknown[]) => Promise<unknown>

/** The printers and the card terminal of the demo shop, with a page that shows them. */
export async function startDemoDevices(fiscal?: FiscalPrinter) {
  // The terminal's certificate comes from this authority, whose own certificate goes back to the
  // caller below.
  const authority = throwAwayAuthority('ZoltPOS demo devices')
  const [till, kitchen] = await Promise.all([startPrinter(), startPrinter()])
  const terminal = await startViva({ authority })
  const printers = [
    { name: 'Receipt printer', device: till },
    { name: 'Kitchen printer', device: kitchen },
  ]
  const page = await serveDevices({ printers, terminal, fiscal })

  // Stays null when show was not called or found no browser, and close allows for that.
  let window: ChildProcess | null = null
  const configOf = ({ address }: { address: string }, dedicated: boolean): PrinterConfig => ({
    type: 'escpos',
    escpos: { interface: 'tcp', address, model: 'EPSON', width: 42, dedicated },
  })
  return {
    url: page.url,
    authority: authority.certificate,
    /** They stand elsewhere after every start; a printer that somebody chose stays. Only one till keeps its line to them. */
    async connect(invoke: Invoke, isFirst = true) {
      if (fiscal) await invoke('fdm:config:set', [{ it: fiscal.config }])
      for (const [key, value] of Object.entries({ enabled: '1', host: '127.0.0.1', port: terminal.port })) {
        await invoke('db:settings:set', [`viva.${key}`, String(value)])
      }
      // An unset value counts as empty. An earlier local address or the type none is replaced;
      // another printer ends the method here, so its stations stay as they are too.
      const chosen = String((await invoke('db:settings:get', ['printer.config'])) ?? '')
      if (chosen && !/tcp:\/\/127\.0\.0\.1:|"type":"none"/.test(chosen)) return
      await invoke('printer:save-config', [configOf(till, isFirst)])
      const station = (target: string, name: string, device: { address: string }) => ({
        id: `demo-${target}`,
        name,
        target,
        config: configOf(device, isFirst),
      })
      // There are two devices for three jobs: the bar prints on the same one as the receipts.
      await invoke('printer:stations:save', [
        [station('kitchen', 'Kitchen printer', kitchen), station('bar', 'Receipt printer', till)],
      ])
    },
    /** Before the till's own window, which then stands in front. */
    show(profileDir: string) {
      // On Linux a window needs X11 or Wayland; without either, the devices run on unseen.
      const hasScreen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
      const browser = hasScreen && findBrowser()
      if (!browser) return
      // Chromium refuses to start as root with its sandbox on. Windows has no getuid, hence the
      // optional call.
      const root = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
      window = spawn(
        browser,
        [
          `--app=${page.url}`,
          `--user-data-dir=${profileDir}`,
          '--window-size=1340,900',
          '--no-first-run',
          ...root,
        ],
        { stdio: 'ignore' },
      )
    },
    close() {
      // The window goes first, as it shows a page that is about to close.
      window?.kill()
      return Promise.all([page.close(), till.close(), kitchen.close(), terminal.close(), fiscal?.close()])
    },
  }
}
