/*
 * Runs the printer and drawer functions of the register and turns what the main process answers
 * into an Outcome with a translated text. A null Outcome means that the user called it off.
 */
import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiConfirm } from '../../state/dialogs'
import { printerFaultText } from '../../state/fiscal-texts'
import type { Outcome } from '../../ui/notice'
import { staff } from '../sale'
import { deviceOutcome } from './outcome'

const { t } = translator

export async function reprintLast(): Promise<Outcome> {
  // The history may answer with nothing at all; the empty list then leaves last undefined, which
  // ends in the "no recent receipt" text.
  const [last] = (await api.invoke('db:receipts:history', { limit: 1 })) ?? []
  if (!last) return { ok: false, text: t('pos.special.no_recent_receipt') }
  const answer = await api.invoke('print:receipt', last.id, { duplicate: true, staffId: staff()?.id })
  return deviceOutcome(answer, t('pos.special.receipt_sent_printer'))
}

export async function openDrawer(): Promise<Outcome> {
  const answer = await api.invoke('printer:open-drawer', { staffId: staff()?.id })
  // A refusal without a reason, such as { ok: false }, also counts as a missing printer. An answer
  // with a fiscal_error is kept out of this and goes to deviceOutcome.
  const isMissing = !answer || (!answer.ok && (!answer.reason || answer.reason === 'no_printer_configured'))
  if (isMissing && !(answer && 'fiscal_error' in answer))
    return { ok: false, text: t('pos.special.no_printer_configured') }
  return deviceOutcome(answer, t('pos.special.drawer_opened'))
}

export async function resetPrinter(): Promise<Outcome | null> {
  if (!(await uiConfirm(t('pos.special.printer_reset_confirm')))) return null
  const answer = await api.invoke('printer:reset')
  if (answer?.ok) return { ok: true, text: t('pos.special.printer_reset_ok') }
  const text = answer?.reason ? printerFaultText(t, answer.reason) : t('pos.special.printer_reset_fail')
  return { ok: false, text }
}
