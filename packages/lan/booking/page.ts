/*
 * Builds the whole booking page as one string, with its styles, texts and script inline. Four
 * sections stand for the steps service, time, details and done; the first is visible at the start
 * and the script then shows one at a time. The containers for services, days and slots are empty
 * here, and the script fills them. The texts are used twice: escaped in the HTML, and as the
 * constant t that the script reads.
 */
import type { Language } from '@zoltpos/pos-core/languages'
import { BOOKING_SCRIPT } from './page-script'
import { BOOKING_TEXTS } from './texts'

/**
 * Turns each of the four signs into a numeric character reference, so "<" is written with its code
 * 60. It all happens in one pass, so the ampersand of a new reference isn't escaped again. An
 * apostrophe stays as it is: a value that goes into an attribute needs double quotes around it.
 */
const asHtml = (text: string) => text.replace(/[<>&"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** One page that needs nothing else: a guest's phone may have no way to the internet. */
export function renderBookingPage(title: string, lang: Language = 'en'): string {
  // The language picks the texts and also goes into the html tag unescaped, so it has to be one of
  // the known codes.
  const t = BOOKING_TEXTS[lang]
  // Only the label is escaped; name and attributes go in as written and should stay literals. The
  // names are the keys that the script posts and validateBooking reads, and the maxlength values
  // 60, 20 and 80 match the lengths at which it cuts the text.
  const field = (name: string, label: string, attributes: string) =>
    `<label>${asHtml(label)}<input name="${name}" ${attributes}></label>`
  // An inline module runs after the document is parsed, so the script finds its elements. It looks
  // them up by id, by class and by the data-to of the back buttons, so a change to those needs one
  // in the script too. In the JSON, "<" is written as a unicode escape: a text with a closing
  // script tag can't end the element early, and the script still reads the same text.
  return `<!doctype html>
<html lang="${lang}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${asHtml(`${t.title_prefix} · ${title}`)}</title>
<link rel="icon" href="data:,">
<style>${STYLE}</style>
</head>
<body>
<header><h1>${asHtml(title)}</h1><p>${asHtml(t.subtitle)}</p></header>
<main>
<section id="service">
  <h2>${asHtml(t.step_service)}</h2>
  <div id="services" class="tiles"></div>
</section>
<section id="time" hidden>
  <button type="button" class="back" data-to="service">${asHtml(t.change_service)}</button>
  <h2>${asHtml(t.step_date)}</h2>
  <div id="days"></div>
  <h3>${asHtml(t.pick_time)}</h3>
  <div id="slots" class="slots" aria-live="polite"></div>
</section>
<section id="details" hidden>
  <button type="button" class="back" data-to="time">${asHtml(t.change_time)}</button>
  <h2>${asHtml(t.step_info)}</h2>
  <p id="summary"></p>
  <form novalidate>
    ${field('customer_name', t.full_name, 'required maxlength="60" autocomplete="name"')}
    ${field('customer_phone', t.phone, 'required type="tel" maxlength="20" autocomplete="tel"')}
    ${field('customer_email', t.email_optional, 'type="email" maxlength="80" autocomplete="email"')}
    <label>${asHtml(t.notes_optional)}<textarea name="notes" rows="2" maxlength="200"></textarea></label>
    <p id="error" role="alert" hidden></p>
    <button class="confirm">${asHtml(t.confirm)}</button>
  </form>
</section>
<section id="done" hidden>
  <p class="check" aria-hidden="true">✓</p>
  <h2>${asHtml(t.confirmed_title)}</h2>
  <p id="booked"></p>
  <p class="quiet">${asHtml(t.confirmed_body)}</p>
</section>
</main>
<script type="module">const t = ${JSON.stringify(t).replace(/</g, '\\u003c')}
${BOOKING_SCRIPT}</script>
</body>
</html>`
}

/** The till's own colours, in its light and its dark form. */
const STYLE = `
:root { --ground: #f3f5f8; --card: #fff; --ink: #182131; --quiet: #5b6472; --line: #dadee6; --soft: #eaf0fd;
  --primary: #2563eb; --strong: #1d4fc4; --red: #b3222c; --green: #147a50; color-scheme: light }
@media (prefers-color-scheme: dark) {
  :root { --ground: #101319; --card: #191d24; --ink: #eceff4; --quiet: #a2a9b6; --line: #323845; --soft: #1d2a48;
    --strong: #9dbbff; --red: #ff9a9f; --green: #6fd3a5; color-scheme: dark }
}
* { box-sizing: border-box }
body { margin: 0; padding: 0 16px 32px; background: var(--ground); color: var(--ink);
  font: 16px/1.5 Inter, system-ui, sans-serif; -webkit-text-size-adjust: 100% }
header { text-align: center; padding: 28px 0 20px }
h1 { margin: 0; font-size: 26px; line-height: 1.2; overflow-wrap: anywhere }
header p { margin: 4px 0 0 }
header p, .quiet { color: var(--quiet) }
section { max-width: 480px; margin: 0 auto; padding: 20px; background: var(--card); border-radius: 16px;
  box-shadow: 0 2px 4px #18213110, 0 8px 24px #18213114 }
h2 { margin: 0 0 16px; font-size: 19px }
h3 { margin: 20px 0 12px; font-size: 16px }
button, input, textarea { font: inherit; color: inherit }
button { min-height: 48px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); cursor: pointer }
:focus-visible { outline: 3px solid var(--primary); outline-offset: 2px }
.tiles, .slots { display: grid; gap: 10px; grid-template-columns: repeat(2, minmax(0, 1fr)) }
.slots { grid-template-columns: repeat(3, minmax(0, 1fr)) }
.slots button { font-variant-numeric: tabular-nums; font-weight: 600 }
.tiles button { padding: 14px; text-align: left; overflow-wrap: anywhere }
.tiles b, .tiles small { display: block }
.tiles small { margin-top: 4px; color: var(--quiet); font-size: 14px }
.tiles > p, .slots > p { grid-column: 1 / -1; margin: 8px 0; color: var(--quiet) }
#days { display: flex; gap: 8px; margin: 0 -20px; padding: 4px 20px 8px; overflow-x: auto }
#days button { flex: none; width: 60px; padding: 8px 0; line-height: 1.25 }
#days b { display: block; font-size: 19px }
#days small { font-size: 13px }
#days [aria-pressed=true], .confirm { background: var(--primary); border-color: var(--primary); color: #fff }
.back { margin: -8px 0 8px -8px; padding: 0 8px; border: 0; color: var(--strong); background: none }
#summary { margin: 0 0 16px; padding: 12px 14px; border-radius: 10px; background: var(--soft) }
label { display: block; margin-bottom: 14px; font-size: 14px; font-weight: 500 }
input, textarea { display: block; width: 100%; min-height: 48px; margin-top: 6px; padding: 10px 12px; font-size: 16px;
  font-weight: 400; border: 1px solid var(--line); border-radius: 10px; background: var(--card) }
#error { margin: 0 0 14px; color: var(--red) }
.confirm { width: 100%; min-height: 52px; font-weight: 600 }
.confirm:disabled { opacity: .65 }
#done { text-align: center }
.check { width: 64px; height: 64px; margin: 8px auto 16px; border-radius: 50%; font-size: 32px; line-height: 64px;
  color: var(--green); background: color-mix(in srgb, var(--green) 14%, transparent) }
`
