/*
 * Keeps the main printer, the stations and the draft in the editor as one form, and hands it out
 * together with the actions on it. The stored printers are loaded first, and `busy` stays at
 * 'load' until they are in. Edits touch the form alone; `currentPrinters` folds the draft into its
 * place when another printer is selected or a save runs. Save, test, drawer, scan and detect run
 * through `during`, which keeps `busy` and the outcome line in step, while `remove` and `saveAll`
 * report their errors themselves.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { PrinterConfig } from '@zoltpos/till/printer'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'
import type { TextKey } from '../../shell/i18n/keys'
import { PRINTER_FAULTS, printerFaultText } from '../../state/fiscal-texts'
import { newUuid } from '../../state/uuid'
import type { Outcome } from '../../ui/notice'
import {
  addStation,
  changeStation,
  currentPrinters,
  type Draft,
  deleteStation,
  EMPTY_FORM,
  MAIN_STATION_ID,
  type PrinterForm,
  type Station,
  selectPrinter,
} from './printer-form'

type Action = 'load' | 'save' | 'test' | 'drawer' | 'scan' | 'detect'

export type PrinterDesk = ReturnType<typeof usePrinters>

/** The printers while somebody sets them up. Nothing is stored before a save. */
export function usePrinters() {
  const { t } = useTranslation()
  const [form, setForm] = useState<PrinterForm>(EMPTY_FORM)
  const [busy, setBusy] = useState<Action | null>('load')
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  const [found, setFound] = useState<{ ip: string; port: number; name?: string }[]>([])
  const [detected, setDetected] = useState<string[]>([])

  // Until then a save would store that there is no printer.
  useEffect(() => {
    void load().then((found) => {
      setForm(found)
      setBusy(null)
    })
  }, [])

  /** One at a time; what it throws is shown. */
  async function during(action: Action, act: () => Promise<Outcome | null>) {
    setBusy(action)
    setOutcome(null)
    try {
      setOutcome(await act())
    } catch (error) {
      setOutcome({ ok: false, text: messageOf(error) })
    }
    setBusy(null)
  }
  /** Another printer comes into the editor. */
  function turnTo(next: PrinterForm) {
    setForm(next)
    setOutcome(null)
  }

  const isMain = form.selected === MAIN_STATION_ID
  const printed = (answer: PrinterAnswer, done: TextKey, failed: TextKey): Outcome =>
    answer?.ok ? { ok: true, text: t(done) } : { ok: false, text: failureText(answer) || t(failed) }

  return {
    ...form,
    isMain,
    busy,
    outcome,
    found,
    detected,
    edit: (editor: Draft) => setForm({ ...form, editor }),
    select: (id: string) => turnTo(selectPrinter(form, id)),
    add: () => turnTo(addStation(form, newUuid(), t('printer.station_default_name'))),
    changeStation: (patch: Partial<Station>) => setForm(changeStation(form, patch)),
    remove() {
      const next = deleteStation(form)
      turnTo(next)
      // A removal is stored at once, without a save. The whole remaining list is sent, so changes
      // already folded into other stations are stored with it.
      void saveStations(next.stations).catch((error) => setOutcome({ ok: false, text: messageOf(error) }))
    },
    save: () =>
      during('save', async () => {
        const { main, stations } = currentPrinters(form)
        setForm({ ...form, main, stations })
        // Only the side in the editor is written. With a station selected that is the full list of
        // stations, and the main printer's stored config is left alone.
        await (isMain ? saveMain(main) : saveStations(stations))
        return { ok: true, text: t('printer.saved') }
      }),
    /** For a host with a save button of its own. Answers whether all of it is stored. */
    async saveAll(locked: readonly string[]) {
      const { main, stations } = currentPrinters(form)
      setOutcome(null)
      try {
        // The main printer goes first: if that fails, the stations aren't tried. If the stations
        // fail, the answer is false although the main printer is already stored.
        await saveMain(main)
        if (!locked.includes('stations')) await saveStations(stations)
        return true
      } catch (error) {
        setOutcome({ ok: false, text: messageOf(error) })
        return false
      }
    },
    test: () =>
      during('test', async () => {
        // The main printer's test takes no config, so the draft has to be stored before it. A
        // station's draft is passed along with the call and needs no save.
        if (isMain) await saveMain(form.editor)
        const station = form.stations.find(({ id }) => id === form.selected)
        const answer = isMain
          ? await api.invoke('printer:test')
          : await api.invoke('printer:station:test', form.editor as PrinterConfig, station?.name)
        // With a mistyped address the answer is 'offline': the former config is stored again,
        // while the editor keeps the typed one for correction. A fault such as another entry of
        // PRINTER_FAULTS proves that the printer is there, so the draft stays stored and becomes
        // `main`.
        if (isMain) {
          // A typing error that was only tried must not take the till's printer away.
          if (isFound(answer)) setForm((now) => ({ ...now, main: form.editor }))
          else await saveMain(form.main)
        }
        return printed(answer, 'printer.test_ok', 'printer.test_fail')
      }),
    openDrawer: () =>
      during('drawer', async () =>
        printed(await api.invoke('printer:open-drawer'), 'printer.drawer_ok', 'printer.drawer_fail'),
      ),
    scan: () =>
      during('scan', async () => {
        // Emptied first, so that a scan that fails doesn't leave the former results on screen.
        setFound([])
        const printers = (await api.invoke('printer:scan', { port: 9100 }))?.printers ?? []
        setFound(printers)
        return printers.length > 0 ? null : { ok: false, text: t('printer.scan_none') }
      }),
    detect: () =>
      during('detect', async () => {
        // The lists of names are joined into one: { a: ['x'], b: ['y', 'z'] } becomes ['x', 'y',
        // 'z'], and null becomes [].
        const names = Object.values((await api.invoke('opos:detect')) ?? {}).flat()
        setDetected(names)
        return names.length > 0 ? null : { ok: false, text: t('printer.opos_none') }
      }),
  }

  function failureText(answer: PrinterAnswer) {
    const reason = answer?.reason
    const known = [...PRINTER_FAULTS, 'no_printer_configured']
    // A known reason gets a translated text; otherwise the message comes before the bare reason.
    // With neither, `printed` falls back to the general text of the action.
    if (reason && (known.includes(reason) || answer.message === 'bad_tcp_address'))
      return printerFaultText(t, reason, answer.message)
    return answer?.message || reason
  }
}

/** It may be out of paper or busy: whoever names a fault of its own is there. */
const isFound = (answer: PrinterAnswer) =>
  answer?.ok ||
  answer?.answered ||
  PRINTER_FAULTS.some((fault) => fault === answer?.reason && fault !== 'offline')

type PrinterAnswer = { ok: boolean; reason?: string; message?: string; answered?: true } | null

const saveMain = (config: Draft) => api.invoke('printer:save-config', config as PrinterConfig)
const saveStations = (stations: Station[]) =>
  api.invoke('printer:stations:save', stations as Parameters<typeof api.invoke<'printer:stations:save'>>[1])

async function load(): Promise<PrinterForm> {
  // Each call has its own catch, so a failure of one doesn't lose the other's answer and `busy` is
  // still released.
  const [config, stations] = await Promise.all([
    api.invoke('printer:get-config').catch(() => null),
    api.invoke('printer:stations:get').catch(() => null),
  ])
  const main: Draft = config?.type ? config : EMPTY_FORM.main
  return { ...EMPTY_FORM, editor: main, main, stations: Array.isArray(stations) ? [...stations] : [] }
}
