/*
 * Gives two different fiscal printers one shape, so that a page can show their papers and offer
 * their troubles as buttons without knowing the protocol. startFiscalPrinter picks the model by
 * name, and its opener starts the device, passes the papers and listeners through and translates
 * each labelled trouble into a fault or a switch of that device.
 */
import { startEpson } from './epson'
import { startK3f } from './k3f'
import type { Paper } from './paper'

const NAMES = ['k3f', 'epson'] as const
type FiscalName = (typeof NAMES)[number]

/**
 * Narrows any word, such as one from a command line, to a name that startFiscalPrinter takes.
 */
export const isFiscalPrinter = (name: string): name is FiscalName => NAMES.some((known) => known === name)

/** A fiscal printer that somebody can look at, and play tricks with. */
export interface FiscalPrinter {
  name: string
  papers: Paper[]
  /** What its pole shows to the guest; null without one. */
  display(): string[] | null
  /**
   * By the label that somebody reads. Some hit one coming request or command, others switch a
   * state that lasts until they are called again.
   */
  troubles: Record<string, () => void>
  /** Called on everything that somebody would see. */
  onChange(heard: () => void): void
  /** What the till must know of it. */
  config: { rtEnabled: true; protocol: string; host: string }
  close(): Promise<void>
}

const BUSY_MS = 4000

/** The one of the demo shop; its file keeps what was printed between two runs. */
export const startFiscalPrinter = (name: FiscalName, file: string): Promise<FiscalPrinter> =>
  name === 'k3f' ? openK3f(file) : openEpson(file)

const configOf = (protocol: string, { host, port }: { host: string; port: number }) =>
  ({ rtEnabled: true, protocol, host: `${host}:${port}` }) as const

async function openK3f(file: string): Promise<FiscalPrinter> {
  const printer = await startK3f({ file })
  const { device, state, papers, onChange, close } = printer
  // Queues its troubles at once, each for a single use unless it brings its own count. Lost, then
  // silent needs two: the answer to 3011 is lost, then the one to the 1011 that follows it.
  const once = (...troubles: Parameters<typeof printer.fault>[0][]) => {
    for (const trouble of troubles) printer.fault({ times: 1, ...trouble })
  }
  return {
    name: 'Custom K3F',
    papers,
    onChange,
    close,
    config: configOf('custom_k3f', printer),
    // Read at each call, because the device puts a new array in this field when the text changes.
    display: () => device.display,
    troubles: {
      'Answers late': () => once({ code: '3003', delayMs: BUSY_MS }),
      'Refuses a payment': () => once({ code: '3007', refuse: '05' }),
      'Talks to the tax office': () => once({ code: '3301', refuse: '213' }),
      'Last answer lost': () => once({ code: '3011', reply: 'none' }),
      'Lost, then silent': () =>
        once({ code: '3011', reply: 'none' }, { code: '1011', reply: 'none', after: '3011' }),
      'Line breaks at the end': () => once({ code: '3011', deaf: true }),
      'Byte by byte': () => {
        // A switch: it holds until it is pressed again.
        state.singleBytes = !state.singleBytes
      },
      'No paper': () => {
        // While this is set, the device refuses what needs paper, but queries still get an answer.
        device.paperOut = !device.paperOut
      },
    },
  }
}

async function openEpson(file: string): Promise<FiscalPrinter> {
  const printer = await startEpson({ file })
  const { papers, onChange, close } = printer
  // Answers a function instead of acting, so the faults are queued when a trouble is called and
  // not while the table is built.
  const once = (trouble: Parameters<typeof printer.fault>[0]) => () =>
    void printer.fault({ times: 1, ...trouble })
  return {
    name: 'Epson FP',
    papers,
    onChange,
    close,
    config: configOf('epson_fp', printer),
    display: () => null,
    troubles: {
      'Answers late': once({ delayMs: BUSY_MS }),
      'No paper': once({ refuse: { code: 'EPTR_REC_EMPTY', status: 'paper end' } }),
      'Answer lost': once({ reply: 'none' }),
      'Line breaks': once({ reply: 'hang up' }),
      'Half an answer': once({ reply: 'half' }),
    },
  }
}
