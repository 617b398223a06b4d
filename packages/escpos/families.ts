import type { PrinterConfig } from '@zoltpos/till/printer'
import { noPrinter, type PrinterAdapter, type PrinterTools } from './adapter'
import { escposPrinter } from './escpos-printer'
import { k3fPrinter } from './k3f/k3f-printer'
import { oposPrinter } from './opos/opos-printer'

interface Family<Config> {
  adapter(config: Config, tools: PrinterTools): PrinterAdapter
  /** Names the printer in the log. */
  address(config: Config): string | undefined
  /** Somebody chose a printer; otherwise the shop's fiscal printer may stand in. */
  isSet(config: Config): boolean
}

/** Every kind of printer; the compiler finds the one that is forgotten here. */
const FAMILIES = {
  none: { adapter: () => noPrinter, address: () => undefined, isSet: () => false },
  escpos: {
    adapter: ({ escpos }, tools) => (escpos ? escposPrinter(escpos, tools) : noPrinter),
    address: ({ escpos }) => escpos?.address,
    isSet: ({ escpos }) => Boolean(escpos),
  },
  opos: {
    adapter: ({ opos }, tools) => (opos ? oposPrinter(opos, tools) : noPrinter),
    address: ({ opos }) => opos?.deviceName,
    isSet: ({ opos }) => Boolean(opos),
  },
  k3f: {
    adapter: ({ k3f }, tools) => (k3f ? k3fPrinter(k3f, tools) : noPrinter),
    address: ({ k3f }) => k3f && `k3f://${k3f.host}`,
    isSet: () => true,
  },
} satisfies { [Type in PrinterConfig['type']]: Family<Extract<PrinterConfig, { type: Type }>> }

/** What is stored may name a family that this version doesn't know: it prints nowhere, and nothing takes its place. */
const unknown: Family<PrinterConfig> = { ...FAMILIES.none, isSet: ({ type }) => Boolean(type) }

const familyOf = ({ type }: PrinterConfig): Family<PrinterConfig> =>
  Object.hasOwn(FAMILIES, type) ? (FAMILIES[type] as Family<PrinterConfig>) : unknown

export const makeAdapterFor = (config: PrinterConfig, tools: PrinterTools): PrinterAdapter =>
  familyOf(config).adapter(config, tools)

export const addressOf = (config: PrinterConfig): string => familyOf(config).address(config) || '—'

export const isSet = (config: PrinterConfig): boolean => familyOf(config).isSet(config)
