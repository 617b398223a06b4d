/*
 * Checks the plain functions behind the settings screens, without drawing any component. Form
 * values are turned into what is saved, and answers of devices into the outcome that is shown. The
 * printer test chains its calls, each taking the form that the one before returned; the other
 * tests stand alone.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { shell } from '../shell/testing'
import {
  BELGIAN,
  belgianInput,
  fdmReachedOutcome,
  fdmTestFailureText,
  ITALIAN,
  italianFrom,
  italianInput,
  rtTestOutcome,
} from './fiscal/fiscal-form'
import { pendingKinds } from './pending-kinds'
import { printerSummary } from './printers/families'
import {
  addStation,
  changeStation,
  currentPrinters,
  deleteStation,
  EMPTY_FORM,
  MAIN_STATION_ID,
  selectPrinter,
} from './printers/printer-form'

// The expected texts below are English, so the language is fixed before the first test.
beforeAll(() => translator.changeLanguage('en'))
beforeEach(() => shell.reset())

test('what is changed on one printer is still there after another was set up', () => {
  const bar = { type: 'escpos', escpos: { interface: 'usb', address: '/dev/usb/lp0' } } as const
  // The editor holds the settings of the selected printer only. Adding 'a' has to put the K3F back
  // into main before the editor is emptied for the new station, and adding 'b' does the same for
  // 'a', which was never configured and so ends as 'none'.
  let form = addStation({ ...EMPTY_FORM, editor: { type: 'k3f', k3f: { host: '10.0.0.9' } } }, 'a', 'New')
  form = changeStation(form, { name: 'Kitchen' })
  form = { ...addStation(form, 'b', 'Bar'), editor: bar }
  expect(currentPrinters(form)).toMatchObject({
    main: { type: 'k3f' },
    stations: [
      { id: 'a', name: 'Kitchen', config: { type: 'none' } },
      { id: 'b', name: 'Bar', config: bar },
    ],
  })
  // Selecting 'a' first returns the ESC/POS settings to 'b'. Deleting it then selects the main
  // station again, whose K3F comes back into the editor.
  const without = deleteStation(selectPrinter(form, 'a'))
  expect(without).toMatchObject({
    selected: MAIN_STATION_ID,
    editor: { type: 'k3f' },
    stations: [{ config: bar }],
  })
  // The last entry is the untouched main printer of the empty form, which is summed up as a dash.
  expect(
    [without.editor, ...without.stations.map(({ config }) => config), EMPTY_FORM.main].map(printerSummary),
  ).toEqual(['K3F · 10.0.0.9', 'ESC/POS · /dev/usb/lp0', '—'])
})

test('a fiscal printer that is off is shown as a test, and a simulator stays one', () => {
  // The stored mode is 'production', yet with rtEnabled false the form must show testOnly. The
  // spaces around the host are there to be trimmed on the way back.
  const told = { rtEnabled: false, protocol: 'epson_fp', mode: 'production', host: ' 10.0.0.5 ', port: '80' }
  const it = italianFrom({ ...told, deviceName: '', hasToken: false } as Parameters<typeof italianFrom>[0])
  expect(it).toMatchObject({ protocol: 'epson_fp', testOnly: true })
  expect(italianInput({ ...it, rtEnabled: true, testOnly: false })).toMatchObject({
    mode: 'production',
    host: '10.0.0.5',
  })
  // The simulator protocol decides the mode by itself, even with testOnly false.
  expect(italianInput({ ...ITALIAN, protocol: 'simulator', testOnly: false }).mode).toBe('simulator')
})

// The hour is capped at 12, so 99 gives 12; an empty field counts as 0 and 7 passes unchanged.
test.each([
  ['99', 12],
  ['', 0],
  ['7', 7],
])('a day that changes at "%s" changes at %i', (dayChangeHour, hour) => {
  const input = belgianInput({ ...BELGIAN, dayChangeHour }, { password: ' ', sharedSecret: ' ' })
  // A password may be made of spaces, a shared secret not.
  expect(input).toMatchObject({ dayChangeHour: hour, password: ' ' })
  // A blank secret has to be absent from the input, not present as an empty text.
  expect(input).not.toHaveProperty('sharedSecret')
})

test('a module that answers and signs nothing yet is reachable, and says what it lacks', () => {
  const answer = { initialized: false, fdmId: 'FDM02', lacks: 'Clock not set' }
  expect(fdmReachedOutcome(translator.t, answer)).toEqual({
    ok: false,
    text: expect.stringMatching(/^Black box reachable — FDM02 \(not initialized\)\. .+ initialized it/),
    detail: 'Technical detail: Clock not set',
  })
})

// A message is followed by its code in brackets, and a timeout gets a translated sentence. An
// empty answer leaves the first sentence alone, which is why the expected text is trimmed.
test.each([
  [{ reason: 'refused', message: 'No such POS', code: 'UNKNOWN_POS' }, 'No such POS (UNKNOWN_POS)'],
  [{ reason: 'timeout' }, 'The FDM did not answer in time. Try again; if it persists, check the network.'],
  [{}, ''],
])('a test of the module that ends with %o', (answer, text) =>
  expect(fdmTestFailureText(translator.t, answer)).toBe(`FDM connection failed. ${text}`.trim()),
)

// The device's own words appear as the detail of a success, while failures are put in translated
// words. No answer at all counts as unreachable.
test.each([
  [
    { ok: true, message: 'K3F · pronta', simulated: false },
    { text: 'Fiscal printer reachable', detail: 'K3F · pronta' },
  ],
  [
    { ok: false, message: 'K3F connect failed: refused' },
    { text: expect.stringContaining("doesn't answer") },
  ],
  [
    { ok: false, message: 'Plus de papier', code: 'PAPER_OUT' },
    { text: expect.stringContaining('out of paper') },
  ],
  [null, { text: 'Fiscal printer unreachable' }],
])('a test of the fiscal printer speaks the language of the interface: %j', (answer, outcome) =>
  expect(rtTestOutcome(translator.t, answer as never)).toMatchObject(outcome),
)

test('kinds that the reset has no name for are added up in the last line', () => {
  // Spoons and forks have no name of their own, so 1 + 1 gives 'other' 2. The zero, the text under
  // emails and the total add nothing: the lines sum to 7, not 9.
  const record = { total: 9, receipts: 2, spoons: 1, forks: 1, voids: 0, emails: 'x', unfinished: 3 }
  expect(pendingKinds(record)).toEqual([
    { kind: 'receipts', count: 2 },
    { kind: 'unfinished', count: 3 },
    { kind: 'other', count: 2 },
  ])
  expect(pendingKinds({ total: 3 })).toEqual([])
})
