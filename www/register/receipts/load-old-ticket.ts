/*
 * Takes a past ticket into an empty register and tells the caller what was paid on it or why it
 * was refused. Reopening needs a supervisor and may ask for the fiscal papers first; duplicating
 * makes a new order on the server. Both then go through `takeUp`, and only after that is the
 * action logged.
 */
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { formatFiscalError, isFiscalErrorCode } from '../../state/fiscal-texts'
import { promptRtReference, type RtReference } from '../../state/rt-reference'
import { requireSupervisorAlways } from '../../state/supervisor'
import { useCartStore } from '../cart/cart'
import { takeUp } from '../leaving'
import { staff } from '../sale'

export type LoadMode = 'reopen' | 'duplicate'

interface OldTicket {
  id: string
  order_id: string
  receipt_number: number
}

type Reopened = Extract<Answer<'db:orders:reopen'>, { ok: true }>
type Refused = Extract<Answer<'db:orders:reopen'>, { ok: false }>

/** `text` says what the reason alone doesn't. */
type Loaded = { ok: true; paid?: Reopened['paid'] } | { ok: false; reason: string; text?: string }

const cart = () => useCartStore.getState()
const refused = (reason: string) => ({ ok: false, reason }) as const

/**
 * Brings the order of a past receipt into the register: the order itself, whose receipts are void from then on, or a
 * copy of it as a new sale.
 */
export async function loadOldTicket(mode: LoadMode, ticket: OldTicket): Promise<Loaded> {
  // Checked before the supervisor is asked and before the server changes anything.
  if (cart().items.length) return refused('cart_not_empty')
  if (mode === 'reopen' && !(await requireSupervisorAlways('ticket_reopen'))) return refused('cancelled')
  const staff_id = staff()?.id
  let orderId = ticket.order_id
  let paid: Reopened['paid']
  if (mode === 'reopen') {
    const answer = await reopen(ticket)
    if (!answer.ok) return answer
    paid = answer.paid
  } else {
    const copy = await api.invoke('db:orders:duplicate', { source_order_id: orderId, staff_id })
    if (!copy.ok) return copy
    // From here on the copy is meant, for taking up as well as for the log.
    orderId = copy.id
  }
  await takeUp(orderId)
  const action = `ticket.${mode}`
  const details = { receipt_number: ticket.receipt_number, order_id: orderId }
  // Not awaited: a log entry that fails goes to the console, and the ticket is loaded all the
  // same.
  void api
    .logActivity({ staffId: staff_id, action, entity: 'receipt', entityId: ticket.id, details })
    .catch((error) => console.error('[pos]', error))
  return { ok: true, paid }
}

async function reopen({ order_id }: OldTicket): Promise<Loaded> {
  const papers: (RtReference & { receipt_id?: string })[] = []
  // Sends the same list on each call, and it grows by one paper per round: none at first, then
  // that of receipt a, then those of a and b.
  const ask = () => api.invoke('db:orders:reopen', order_id, staff()?.id, papers)
  let answer = await ask()
  // Each part of a split bill has a paper of its own.
  while (!answer.ok && answer.reason === 'rt_ref_required') {
    const reference = await askForPaper(answer)
    // Giving up on one paper drops the whole reopening.
    if (!reference) return refused('cancelled')
    papers.push({ receipt_id: answer.receipt_id, ...reference })
    answer = await ask()
  }
  if (answer.ok) return answer
  const { reason, code, message } = answer
  // A known fiscal code comes before the reason, even when that is `rt_refused`.
  if (isFiscalErrorCode(code)) return { ...refused(reason), text: formatFiscalError(code) }
  if (reason !== 'rt_refused') return refused(reason || 'failed')
  // The text goes into a longer sentence, so its own full stop is cut: "no paper." becomes "no
  // paper".
  const why = formatFiscalError(code, message).replace(/\.$/, '')
  return { ...refused(reason), text: translator.t('pos.rt_ref.refused', { reason: why }) }
}

async function askForPaper({ need, known, receipt_id }: Refused) {
  const { t } = translator
  // The number only makes the title clearer, so a failed lookup leaves it out and the question is
  // still asked.
  const receipt = receipt_id ? await api.invoke('db:receipts:get', receipt_id).catch(() => null) : null
  return promptRtReference(need, known, {
    title: t('pos.rt_ref.title') + (receipt ? ` · #${receipt.receipt_number}` : ''),
    zMsg: t('pos.rt_ref.z'),
    docMsg: t('pos.rt_ref.doc'),
  })
}
