import { api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'
import { uiConfirm } from '../../state/dialogs'
import { formatFiscalError } from '../../state/fiscal-texts'
import { requireSupervisor } from '../../state/supervisor'
import type { Outcome } from '../../ui/notice'
import type { TerminalChoice } from '../cash/missing-terminals-dialog'
import { openDialog } from '../dialogs/open'
import { staff } from '../sale'

const { t } = translator

/** The interim report, or the end of the day. Nothing when somebody thought better of it. */
export async function closeDay(type: 'x' | 'z'): Promise<Outcome | null> {
  if (!(await requireSupervisor(`close_${type}`))) return null
  if (type === 'z' && !(await uiConfirm(t('pos.special.closure_z_confirm')))) return null
  const missing = await askAboutTerminals()
  if (missing === 'cancel') return null

  const answer = await api.invoke('closure:do', {
    type,
    manual: true,
    staffId: staff()?.id,
    allowMissingTerminals: missing === 'force',
  })
  if (!answer.ok) {
    const { code, message, reason } = answer
    const text = code || message ? formatFiscalError(code, message) : reason || t('pos.special.print_fail')
    return { ok: false, text }
  }
  if (type === 'z' && answer.fdm) void offerEstablishmentReport(answer.fdm.bookingDate)
  return answer.print_failed
    ? { ok: false, text: t(`pos.special.closure_${type}_done_print_failed`) }
    : { ok: true, text: t(`pos.special.closure_${type}_ok`) }
}

/** "force" when the report goes without the terminals that can't be reached. */
async function askAboutTerminals(): Promise<'none' | 'force' | 'cancel'> {
  for (;;) {
    // Who can't say closes all the same: the main process looks once more, and refuses.
    const answer = await api.invoke('fdm:terminals:check').catch(() => null)
    const terminals = answer?.main ? answer.terminals.filter(({ status }) => status === 'missing') : []
    if (!terminals.length) return 'none'
    const choice = await new Promise<TerminalChoice>((onChoice) =>
      openDialog('missingTerminals', { terminals, onChoice }),
    )
    if (choice !== 'retry') return choice
  }
}

async function offerEstablishmentReport(date: string) {
  if (await uiConfirm(t('pos.special.est_after_z'))) openDialog('establishmentReport', { date })
}
