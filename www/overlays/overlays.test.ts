/*
 * Checks the functions that turn data into the words of the overlays, without drawing anything.
 * They are compared with English texts, so the language is set before the first test. The import
 * of the shell's testing module stands first, so it is evaluated ahead of the modules under test.
 */
import '../shell/testing'
import { beforeAll, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { fiscalMessageText, mergeFdmMessages } from '../state/fiscal-messages'
import { updateErrorKey } from '../state/updates'
import { decimalText } from './app-dialog-host'
import { peerLabel } from './peer-update-prompt'
import { downloadLine } from './update-overlay'

const { t } = translator
beforeAll(() => translator.changeLanguage('en'))

test.each([
  ['12,5', '12.5'],
  ['1a2', '12'],
  ['-3', '3'],
])('a numeric answer of "%s" is "%s"', (typed, kept) => expect(decimalText(typed)).toBe(kept))

// Sizes count in 1024s: one byte short of a megabyte still reads as 1024 KB, and 1,000,000 bytes a
// second are 977 KB. Part of a second shows as 1 s, while minutes are rounded: 89 s is 1 min, 90 s
// is 2.
test.each([
  [{}, '—'],
  [{ received: 1_048_575, total: 52_428_800 }, '1024 KB / 50.0 MB'],
  [{ received: 1_572_864, speedBps: 1_000_000, etaSec: 0.4 }, '1.5 MB · 977 KB/s · 1 s'],
  [{ etaSec: 89 }, '— · 1 min'],
  [{ etaSec: 90 }, '— · 2 min'],
])('a download with %o reads "%s"', (known, line) =>
  expect(downloadLine({ phase: 'downloading', ...known }, t)).toBe(line),
)

// 'toString' is a property that every plain object inherits, so a careless lookup by key would
// find something for it.
test('a failure that nobody knows is still a failure', () =>
  expect([updateErrorKey('sha256_mismatch'), updateErrorKey('toString'), updateErrorKey(undefined)]).toEqual([
    'update.install_err.sha256_mismatch',
    'update.install_failed',
    'update.install_failed',
  ]))

// A name of blanks counts as no name.
test.each([
  [{ register_name: ' Bar ', register_number: 2 }, 'Bar (n°2)'],
  [{ register_name: 'Bar' }, 'Bar'],
  [{ register_number: 3 }, 'Till no.3'],
  [{ register_name: ' ' }, '10.0.0.7:4000'],
  [{ url: 'no address' }, 'no address'],
])('a till with %o is called "%s"', (peer, label) =>
  expect(peerLabel({ url: 'http://10.0.0.7:4000/x', ...peer }, t)).toBe(label),
)

test('a fiscal message is listed once, and again with another text', () => {
  const full = { code: 'M1', message: 'full' }
  const later = { code: 'M1', message: 'almost full' }
  expect(mergeFdmMessages([full], [full, later])).toEqual([full, later])
})

// A code without a text of its own falls back on the message sent along; a known one ignores that
// message and fills in its params.
test.each([
  [{ code: 'M1', message: 'Mémoire pleine' }, 'Mémoire pleine'],
  [{ code: 'ZOLT_NEW', message: 'Nouveau' }, 'Nouveau'],
  [
    {
      code: 'ZOLT_TERMINAL_DAY_Z',
      message: 'x',
      params: { reportNo: 4, date: '2027-05-04', printed: false },
    },
    'Z report no. 4 signed for 04/05/2027: sales of the terminals on that day. Printing failed: reprint it from the list of reports.',
  ],
])('the fiscal message %o reads "%s"', (message, text) => expect(fiscalMessageText(message, t)).toBe(text))
