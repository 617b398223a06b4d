import type {
  EscPosConfig,
  OposConfig,
  PrinterConfig,
  PrinterFields,
  PrinterStation,
} from '@zoltpos/till/printer'

export const MAIN_STATION_ID = 'main'

/** A printer while it is set up. The records of the kinds it isn't stay, for whoever goes back to one. */
export type Draft = { type: PrinterConfig['type'] } & {
  [Type in keyof PrinterFields]?: Partial<PrinterFields[Type]>
}

export interface Station extends Omit<PrinterStation, 'config'> {
  config: Draft
}

/** The main printer and the stations; one of them is in the editor. */
export interface PrinterForm {
  editor: Draft
  main: Draft
  stations: Station[]
  selected: string
}

const NO_PRINTER: Draft = { type: 'none' }

export const EMPTY_FORM: PrinterForm = {
  editor: NO_PRINTER,
  main: NO_PRINTER,
  stations: [],
  selected: MAIN_STATION_ID,
}

export const ESCPOS_DEFAULTS = {
  interface: 'tcp',
  address: '',
  model: 'EPSON',
  width: 42,
  drawerPin: 2,
} satisfies EscPosConfig

export const OPOS_DEFAULTS = { deviceClass: 'POSPrinter', deviceName: '' } satisfies OposConfig

/** Everything as it stands, with what is in the editor in its place. */
export function currentPrinters({ editor, main, stations, selected }: PrinterForm) {
  if (selected === MAIN_STATION_ID) return { main: editor, stations }
  return {
    main,
    stations: stations.map((station) => (station.id === selected ? { ...station, config: editor } : station)),
  }
}

export function selectPrinter(form: PrinterForm, selected: string): PrinterForm {
  const now = currentPrinters(form)
  const editor =
    selected === MAIN_STATION_ID
      ? now.main
      : (now.stations.find(({ id }) => id === selected)?.config ?? NO_PRINTER)
  return { ...now, editor, selected }
}

export function addStation(form: PrinterForm, id: string, name: string): PrinterForm {
  const now = currentPrinters(form)
  const station: Station = { id, name, target: 'kitchen', config: NO_PRINTER }
  return { main: now.main, stations: [...now.stations, station], editor: station.config, selected: id }
}

/** What was changed on the one that goes is dropped with it. */
export const deleteStation = ({ main, stations, selected }: PrinterForm): PrinterForm => ({
  main,
  stations: stations.filter(({ id }) => id !== selected),
  editor: main,
  selected: MAIN_STATION_ID,
})

export const changeStation = (form: PrinterForm, patch: Partial<Station>): PrinterForm => ({
  ...form,
  stations: form.stations.map((station) =>
    station.id === form.selected ? { ...station, ...patch } : station,
  ),
})
