/*
 * Lets a supervisor approve a sale that was stopped over its prices. It lists the blocking issues,
 * asks whether to go on, and then has a supervisor's code and PIN checked by the main process for
 * this order. The result is the grant from that check, or null if someone declines or the check
 * gives none.
 */
import type { SaleIssue, SaleRefusal } from '@zoltpos/pos-core/sale'
import { formatMoney } from '../format/money'
import { api } from '../shell/api'
import { isTextKey, translator } from '../shell/i18n/translator'
import { uiConfirm } from './dialogs'
import { useSupervisorStore } from './supervisor'

/** Asks whether to sell at a price that the catalogue refuses. Whoever says yes has to be a supervisor. */
export async function requestIntegrityOverride(
  refusal: Pick<SaleRefusal, 'issues'>,
  orderId: string,
): Promise<string | null> {
  const { t } = translator
  const message = [
    t('integrity.blocked_body'),
    '',
    ...describeIntegrityIssues(refusal.issues).map((text) => `• ${text}`),
    '',
    t('integrity.override_question'),
  ]
  if (!(await uiConfirm(message.join('\n'), t('integrity.blocked_title')))) return null

  // requireVerified answers just yes or no, so the callback leaves the grant here. A failed
  // attempt sets it back to null.
  let grant: string | null = null
  const allowed = await useSupervisorStore.getState().requireVerified('price_override', async (code, pin) => {
    const answer = await api.invoke('integrity:authorize-override', { code, pin, order_id: orderId })
    grant = answer?.ok ? answer.grant : null
    return Boolean(grant)
  })
  return allowed ? grant : null
}

/**
 * An issue without a severity counts as blocking; any other severity than 'block' is left out.
 */
const describeIntegrityIssues = (issues: SaleIssue[] = []): string[] =>
  issues.filter(({ severity }) => !severity || severity === 'block').map(describe)

function describe({ code, name, actual, expected }: SaleIssue) {
  // Amounts arrive in cents: 1250 is formatted as 12.5.
  const money = (cents: number) => formatMoney(cents / 100)
  const key = `integrity.issue.${code}`
  return translator.t(isTextKey(key) ? key : 'integrity.issue.other', {
    code,
    name: name || translator.t('integrity.unnamed'),
    actual: actual === undefined ? '—' : money(actual),
    expected: expected?.map(money).join(' / ') || '—',
  })
}
