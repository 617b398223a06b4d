/*
 * Draws a blocking message straight into the page when the clock or the time zone of the device is
 * wrong, and takes it away again. The overlay's element id tells whether it is shown, and the
 * function that releases the keyboard is kept beside it, so showing and hiding have to go in
 * pairs. The texts are held here in four languages, and both buttons only call the actions they
 * were given.
 */
import { listenForKeys } from './keys'

export interface ClockProblem {
  reason: 'timezone' | 'clock'
  timeZone?: string
  skewSeconds?: number
}

/**
 * {tz} and {s} are filled in with a plain replace, which changes the first match only, so a
 * sentence can hold its mark just once.
 */
const CLOCK_TEXT = {
  fr: {
    title: 'Vente impossible : heure incorrecte',
    timezone:
      "La tablette est sur le fuseau {tz}. Le FDM belge exige Europe/Bruxelles. Rien n'a été envoyé au FDM.",
    clock: "L'horloge de la tablette a {s} secondes d'écart avec le serveur. Rien n'a été envoyé au FDM.",
    open: 'Ouvrir les réglages de date et heure',
    check: 'Vérifier à nouveau',
  },
  en: {
    title: 'Sale blocked: wrong time',
    timezone:
      'This tablet is set to the {tz} time zone. The Belgian FDM requires Europe/Brussels. Nothing was sent to the FDM.',
    clock: 'The tablet clock is {s} seconds off from the server. Nothing was sent to the FDM.',
    open: 'Open date and time settings',
    check: 'Check again',
  },
  it: {
    title: 'Vendita bloccata: ora errata',
    timezone:
      "Il tablet è sul fuso {tz}. L'FDM belga richiede Europe/Bruxelles. Nulla è stato inviato all'FDM.",
    clock:
      "L'orologio del tablet ha {s} secondi di scarto rispetto al server. Nulla è stato inviato all'FDM.",
    open: 'Apri le impostazioni di data e ora',
    check: 'Controlla di nuovo',
  },
  nl: {
    title: 'Verkoop geblokkeerd: verkeerde tijd',
    timezone:
      'De tablet staat op tijdzone {tz}. De Belgische FDM vereist Europe/Brussel. Er is niets naar de FDM verzonden.',
    clock: 'De klok van de tablet wijkt {s} seconden af van de server. Er is niets naar de FDM verzonden.',
    open: 'Datum- en tijdinstellingen openen',
    check: 'Opnieuw controleren',
  },
}

function texts(language: unknown) {
  // Only the first two letters count: 'nl-BE' gives nl. A missing language becomes an empty text
  // and, like 'de', ends at French.
  const code = String(language ?? '').slice(0, 2)
  return code in CLOCK_TEXT ? CLOCK_TEXT[code as keyof typeof CLOCK_TEXT] : CLOCK_TEXT.fr
}

export const clockTitle = (language: unknown) => texts(language).title

const ID = 'zuvo-clock-block'

/**
 * Set while the overlay is shown. There is one for the module, so only one overlay can be up at a
 * time.
 */
let releaseKeys: (() => void) | undefined

/**
 * Does nothing when no overlay is shown, so it may be called without asking first.
 */
export function hideClockOverlay(page: Document) {
  page.getElementById(ID)?.remove()
  releaseKeys?.()
  releaseKeys = undefined
}

/**
 * Covers the whole screen while the device would refuse every sale. It is drawn without the interface, which may
 * not be there yet.
 */
export function showClockOverlay(
  page: Document,
  problem: ClockProblem,
  language: unknown,
  actions: { openSettings: () => void; checkAgain: () => void },
) {
  // A second call keeps the overlay that is there, with its text and actions. Going on would
  // replace releaseKeys and leave the first listener without a way to stop; a changed problem
  // needs hideClockOverlay first.
  if (page.getElementById(ID)) return
  const text = texts(language)
  const overlay = page.createElement('div')
  overlay.id = ID
  overlay.role = 'alertdialog'
  overlay.ariaLabel = text.title
  // Lets the div take the focus from code without becoming a stop for the Tab key.
  overlay.tabIndex = -1
  overlay.style.cssText =
    'position:fixed;inset:0;z-index:2147483647;display:flex;align-items:center;justify-content:center;' +
    'padding:24px;background:#0e1420;color:#eef1f6;font:500 17px/1.5 Inter,system-ui,sans-serif'
  const column = page.createElement('div')
  column.style.cssText = 'display:flex;flex-direction:column;gap:14px;max-width:520px;width:100%'
  // The content is set as text, so a time zone name put into the sentence can't be read as markup.
  const add = (tag: string, content: string, style: string) => {
    const element = column.appendChild(page.createElement(tag))
    element.textContent = content
    element.style.cssText = style
    return element
  }
  add('h1', text.title, 'font-size:28px;line-height:1.25;font-weight:700')
  // The sentence gives the size of the gap and not its direction: -90 reads as 90 seconds. An
  // unknown zone is shown as a question mark, an unknown gap as 0.
  const reason =
    problem.reason === 'timezone'
      ? text.timezone.replace('{tz}', problem.timeZone || '?')
      : text.clock.replace('{s}', String(Math.abs(problem.skewSeconds ?? 0)))
  add('p', reason, 'margin-bottom:10px;color:#b6bfcd')
  const button = 'min-height:56px;width:100%;border-radius:12px;font-weight:600;'
  add('button', text.open, `${button}background:#f4b740;color:#2a1a02`).onclick = actions.openSettings
  add('button', text.check, `${button}background:#222b3b;color:#eef1f6`).onclick = actions.checkAgain
  overlay.append(column)
  page.body.append(overlay)
  // Only works once the overlay is in the page, hence after the append.
  overlay.focus()
  // The function that stops the listening is kept for hideClockOverlay; without it the keys would
  // stay taken after the overlay is gone.
  releaseKeys = listenForKeys(() => false, { level: Number.MAX_SAFE_INTEGER, covers: true })
}
