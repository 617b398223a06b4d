/*
 * Checks the French sentences built from the codes and messages of fiscal and printer refusals.
 * Codes with a text of their own use it, and for some the end of the message adds a detail;
 * otherwise the message itself is cleaned up or translated. The language is set once before the
 * tests, because the tested functions share the translator that is switched here.
 */
import { beforeAll, expect, test } from 'vitest'
import { translator } from '../shell/i18n/translator'
import { fiscalRefusalText, formatFiscalError, printerFaultText } from './fiscal-texts'

beforeAll(() => translator.changeLanguage('fr').then())

/**
 * Splits after a full stop, exclamation or question mark followed by a space and keeps the last
 * sentence, so the general text before the detail may change freely.
 */
const endOf = (text: string) => text.split(/(?<=[.!?]) /).at(-1)

test('an incomplete configuration names its fields, in the order of the message', () => {
  const text = (message: string) => formatFiscalError('FDM_CONFIG_INCOMPLETE', message)
  expect(endOf(text('Configuration incomplète : url, vatNo'))).toBe(
    'À corriger : adresse HTTPS du FDM, n° de TVA.',
  )
  // 'password' is not among the fields that have a name, so no detail is added and the text equals
  // the one for an empty message.
  expect(text('Configuration incomplète : password')).toBe(text(''))
})

test('a VAT rate that does not exist names its article', () => {
  const message = 'Taux de TVA inexistant en Belgique : 7 % · Soup'
  expect(formatFiscalError('BE_VAT_RATE_INVALID', message)).toMatch(/Article : Soup \(7 %\)\.$/)
})

test('what has no text of its own speaks for itself', () => {
  expect(formatFiscalError('E99', '  plus de mémoire ')).toBe('plus de mémoire')
  expect(formatFiscalError('E99', '  ')).toBe("Erreur de l'imprimante fiscale.")
})

test('a wrong clock and a dead line are said in words', () => {
  expect(formatFiscalError(undefined, 'clock_clock')).toMatch(/^L'heure de cette caisse/)
  const refused = {
    reason: 'fdm_refused',
    code: 'TRANSACTION_UPLOAD_FAILED',
    message: 'FDM request timed out after 8000ms',
  }
  // This code has no text of its own, so the message decides. The timeout is put into words within
  // a sentence here, and as a whole sentence below.
  expect(fiscalRefusalText(refused, 'sale')).toMatch(/: le module ne répond pas\. Vérifiez/)
  expect(formatFiscalError(refused.code, refused.message)).toMatch(
    /^Le module fiscal \(FDM\) ne répond pas\..*\.$/,
  )
})

test('a refusal says what was refused, and by whom', () => {
  const refused = { reason: 'fdm_refused', message: 'module plein...' }
  // The message's closing dots are dropped because the sentence goes on after it, and a missing
  // code is shown as UNDEFINED_ERROR.
  expect(fiscalRefusalText(refused, 'order')).toMatch(
    / : module plein \(code UNDEFINED_ERROR\)\. Rien n'a été envoyé/,
  )
  expect(fiscalRefusalText({ reason: 'rt_refused', code: 'E99', message: '' }, 'slice')).toBe(
    'Part bloquée par le serveur fiscal : Erreur',
  )
})

// The rows take different ways to the text: a refusal by the module, one by the printer, a VAT
// code whose own text is passed over once money is paid, and a code that keeps its own text.
test.each([
  { reason: 'fdm_refused', code: 'FDM_LOCKED', message: 'verrouillé' },
  { reason: 'rt_refused', code: 'E99', message: '' },
  { code: 'BE_VAT_RATE_INVALID', message: 'Taux invalide: 7 % · Soupe' },
  { code: 'OUTCOME_UNKNOWN' },
])('no refusal denies what a card has paid: %j', (refused) => {
  const text = fiscalRefusalText(refused, 'sale', '12,00 €')
  expect(text).toContain("12,00 € sont déjà payés et restent sur l'addition")
  expect(text).not.toMatch(/(rien|pas)( n'a)? été (signé ni )?encaissé/i)
})

test('a print failure', () => {
  const t = translator.t
  expect(printerFaultText(t, 'paper_end')).toMatch(/^Plus de papier/)
  expect(printerFaultText(t, 'E7', 'head hot')).toBe('E7 — head hot')
  expect(printerFaultText(t, null)).toBe(t('pos.receipt.printer_unavailable'))
})
