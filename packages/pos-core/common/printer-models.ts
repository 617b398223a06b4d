/** Families of receipt printers, each with commands of its own. */
export const PRINTER_MODELS = ['EPSON', 'STAR', 'TANCA', 'BROTHER', 'CUSTOM'] as const
export type PrinterModel = (typeof PRINTER_MODELS)[number]
