/** Runs in the guest's browser, after `t` with the page's texts. What comes from the till is only ever set as text. */
export const BOOKING_SCRIPT = `
const byId = (id) => document.getElementById(id)
const pad = (number) => String(number).padStart(2, '0')
const isoDate = (day) => [day.getFullYear(), pad(day.getMonth() + 1), pad(day.getDate())].join('-')
const price = ({ price }) => '€' + Number(price || 0).toFixed(2)
const chosen = { service: null, date: isoDate(new Date()), slot: null }

function show(id) {
  for (const card of document.querySelectorAll('section')) card.hidden = card.id !== id
  scrollTo(0, 0)
}

function element(tag, text) {
  const made = document.createElement(tag)
  made.textContent = text
  return made
}

function button(press, ...content) {
  const made = element('button', '')
  made.type = 'button'
  made.append(...content)
  made.onclick = press
  return made
}

const writtenOut = (slot) =>
  new Date(slot.replace(' ', 'T')).toLocaleDateString(t.locale, { weekday: 'long', day: 'numeric', month: 'long' })
const when = () => writtenOut(chosen.slot) + ' ' + t.at + ' ' + chosen.slot.slice(11, 16)

async function listServices() {
  const services = await fetch('/api/services').then((answer) => answer.json()).catch(() => [])
  const tiles = services.map((service) =>
    button(
      () => {
        chosen.service = service
        show('time')
        void listSlots()
      },
      element('b', service.name),
      element('small', service.duration_minutes + ' min · ' + price(service)),
    ),
  )
  byId('services').replaceChildren(...(tiles.length ? tiles : [element('p', t.no_services)]))
}

function listDays() {
  const today = new Date()
  const days = Array.from({ length: 14 }, (_, at) => {
    const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() + at)
    const month = day.toLocaleDateString(t.locale, { month: 'short' }).replace('.', '')
    const pill = button(() => {
      chosen.date = isoDate(day)
      for (const other of days) other.setAttribute('aria-pressed', String(other === pill))
      void listSlots()
    }, element('b', day.getDate()), element('small', month))
    pill.setAttribute('aria-pressed', String(at === 0))
    return pill
  })
  byId('days').replaceChildren(...days)
}

let asked = 0
async function listSlots() {
  const turn = ++asked
  chosen.slot = null
  byId('slots').replaceChildren()
  const query = new URLSearchParams({ date: chosen.date, serviceId: chosen.service.id })
  const slots = await fetch('/api/availability?' + query).then((answer) => answer.json()).catch(() => null)
  // Another day may have been chosen meanwhile.
  if (turn !== asked) return
  const times = (slots || []).map((slot) =>
    button(() => {
      chosen.slot = slot
      byId('summary').replaceChildren(
        element('b', chosen.service.name),
        element('br', ''),
        when() + ' · ' + price(chosen.service),
      )
      show('details')
    }, slot.slice(11, 16)),
  )
  byId('slots').replaceChildren(...(times.length ? times : [element('p', slots ? t.no_slots : t.connection_error)]))
}

const form = document.querySelector('form')
const confirmButton = document.querySelector('.confirm')

function complain(text) {
  byId('error').textContent = text
  byId('error').hidden = !text
}

form.onsubmit = async (event) => {
  event.preventDefault()
  const typed = Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, value.trim()]))
  if (!typed.customer_name || !typed.customer_phone) return complain(t.name_phone_required)
  complain('')
  confirmButton.disabled = true
  confirmButton.textContent = t.sending
  const filled = Object.fromEntries(Object.entries(typed).filter(([, value]) => value))
  try {
    const answer = await fetch('/api/book', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ service_id: chosen.service.id, start_at: chosen.slot, ...filled }),
    })
    const { ok, reason } = await answer.json()
    if (ok) {
      byId('booked').textContent = chosen.service.name + ' · ' + when()
      show('done')
    } else complain(t.errors[reason] || t.generic_error)
  } catch {
    complain(t.connection_error)
  }
  confirmButton.disabled = false
  confirmButton.textContent = t.confirm
}

for (const back of document.querySelectorAll('.back')) {
  back.onclick = () => {
    show(back.dataset.to)
    // A time that was taken meanwhile is gone from the list.
    if (back.dataset.to === 'time') void listSlots()
  }
}
listDays()
void listServices()
`
