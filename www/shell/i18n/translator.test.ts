/*
 * Checks the translator with its real dictionaries: which language it starts in, where a missing
 * text comes from, and how plurals and names come out. The module detects its language and loads
 * texts while it is being imported. So `start` puts the browser's languages and the remembered one
 * in place first and imports afterwards, and a test gets its translator only from there.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const stored = new Map<string, string>()

beforeEach(() => {
  // Without this, a later import would answer with the translator of an earlier test, already set
  // to that test's language.
  vi.resetModules()
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})
afterEach(() => vi.unstubAllGlobals())

async function start(browserLanguages: string[], remembered?: string) {
  vi.stubGlobal('navigator', { languages: browserLanguages })
  if (remembered) stored.set('zoltpos-lang', remembered)
  return (await import('./translator.ts')).translator
}

// The remembered language wins over the browser's, but only if there is a dictionary for it: a
// remembered 'de' is passed over, and 'en-GB' gives 'en'.
test.each([
  { browser: ['de-DE'], remembered: undefined, language: 'fr' },
  { browser: ['it-IT'], remembered: 'nl', language: 'nl' },
  { browser: ['de', 'nl-BE', 'en'], remembered: undefined, language: 'nl' },
  { browser: ['en-GB'], remembered: 'de', language: 'en' },
])('browser $browser, remembered $remembered: $language', async ({ browser, remembered, language }) => {
  const translator = await start(browser, remembered)
  expect(translator.resolvedLanguage).toBe(language)
})

test('a chosen language is kept for the next start', async () => {
  const translator = await start(['fr'])
  // This loads the dictionary before it switches; the switch then writes the choice to storage
  // through the language detector.
  await translator.changeLanguage('it')
  expect(translator.t('login.cashier_code_label')).toBe('CODICE CASSIERE')
  expect(stored.get('zoltpos-lang')).toBe('it')
})

test('a text missing in Dutch is shown in French, one missing there too in Italian', async () => {
  const translator = await start(['nl'])
  translator.addResource('fr', 'translation', 'only.french', 'Bonjour')
  // The same key in both languages shows that French is asked before Italian.
  translator.addResource('it', 'translation', 'only.french', 'Buongiorno')
  translator.addResource('it', 'translation', 'only.italian', 'Buongiorno')
  // Invented keys are not in `TextKey`, so the type has to be widened.
  const lookUp = translator.t as (key: string) => string
  expect(lookUp('only.french')).toBe('Bonjour')
  expect(lookUp('only.italian')).toBe('Buongiorno')
})

// French counts 0 as singular, English as plural.
test.each([
  ['fr', 0, 'Vous avez 0 notification non lue'],
  ['fr', 3, 'Vous avez 3 notifications non lues'],
  ['it', 1, 'Hai 1 notifica non letta'],
  ['it', 4, 'Hai 4 notifiche non lette'],
  ['en', 0, 'You have 0 unread notifications'],
  ['nl', 1, 'Je hebt 1 ongelezen melding'],
] as const)('unread notices in %s for %i', async (language, count, text) => {
  const translator = await start([language])
  expect(translator.t('login.notif_unread', { count })).toBe(text)
})

test('a plural pair serves every count, a French million included', async () => {
  const translator = await start(['fr'])
  const title = (count: number) => translator.t('bridge.title', { count })
  expect(title(1)).toBe("Une caisse n'est pas à jour")
  expect(title(2)).toBe('2 caisses ne sont pas à jour')
  // French plural rules put a million in the form `many`, which `withPlurals` fills with the text
  // of `title_other`.
  expect(title(1_000_000)).toBe('1000000 caisses ne sont pas à jour')
})

test('names are shown as typed, whatever signs they hold', async () => {
  const translator = await start(['en'])
  expect(translator.t('login.notif_greeting', { name: 'Jo & <Al> $t(common.ok) {{x}}' })).toContain(
    'Jo & <Al> $t(common.ok) {{x}}',
  )
})

// The marked lines are checked by the type checker alone: it complains if one of them does
// compile. At run time an unknown key comes back as itself, or as the default text given with it.
test('a key that no dictionary holds does not compile, nor does half a plural', async () => {
  const { t } = await start(['en'])
  // @ts-expect-error
  expect(t('unknown.key')).toBe('unknown.key')
  // @ts-expect-error
  expect(t('unknown.key', 'A default text')).toBe('A default text')
  // @ts-expect-error
  t('bridge.title_one')
  // @ts-expect-error
  t('supervisor.act.payment')
})
