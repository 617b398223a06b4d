import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Media } from '@zoltpos/pos-core/payments'
import { api } from '../shell/api'
import { CallError } from '../shell/bridge'
import { translator } from '../shell/i18n/translator'
import { useConfigStore } from '../state/config'
import { holdIdle } from '../state/idle-holds'
import { cardAuthDetails, isRetryableTerminalCode } from './card-auths'

export type CardDetails = { label?: string; media?: Media }

export type CardAnswer =
  | { step: 'approved'; details: CardDetails }
  /** The customer or the cashier stopped it; no money was taken. */
  | { step: 'cancelled' }
  | { step: 'manual'; fault: string; refused: boolean }

const FAULTS = {
  NOT_CONFIGURED: 'pos.card_terminal_not_configured',
  BUSY: 'pos.viva_busy',
  UNREACHABLE: 'pos.viva_unreachable',
  OUTCOME_UNKNOWN: 'pos.viva_unknown',
  AMOUNT_MISMATCH: 'pos.viva_amount_mismatch',
  TERMINAL_ERROR: 'pos.viva_error',
  DECLINED: 'pos.card_declined',
  LESS_DUE: 'tables.less_due',
  PAID_ELSEWHERE: 'tables.charged_elsewhere',
  INTERRUPTED: 'pos.card_interrupted',
  FDM_TRAINING: 'fiscaldev.be_mode_training',
  FDM_ORDER_IS_REAL: 'fiscal_errors.FDM_ORDER_IS_REAL',
  FDM_ORDER_IS_TRAINING: 'fiscal_errors.FDM_ORDER_IS_TRAINING',
} as const

const isOn = (module: string) => useConfigStore.getState().flags.has(`module.${module}`)

/** The till hears from it; any other terminal stands by itself, and the cashier says what it did. */
export const hasTerminal = () => isOn('viva_terminal') || isOn('payment_terminal')

/** It knows meal cards, and can be stopped from the till. */
export const hasViva = () => isOn('viva_terminal')

export const chargeOnTerminal = (cents: number, orderId: string | null): Promise<CardAnswer> =>
  hear(() =>
    hasViva() ? api.invoke('viva:pay', cents, orderId) : api.invoke('payterm:pay', cents, 'debit', orderId),
  )

/** What became of a payment that a till which stopped had begun: one terminal remembers, the other can't be asked. */
export const resumeOnTerminal = (orderId: string): Promise<CardAnswer> =>
  hear(async () => {
    const answer = hasViva() ? await api.invoke('viva:resume', orderId) : null
    return answer ?? { ok: false, code: 'INTERRUPTED' }
  })

async function hear(ask: () => Promise<TerminalAnswer>): Promise<CardAnswer> {
  const release = holdIdle('payterm')
  try {
    return readAnswer(await ask())
  } catch (error) {
    const fault = error instanceof CallError ? messageOf(error) : translator.t('pos.card_interrupted')
    return { step: 'manual', fault, refused: false }
  } finally {
    release()
  }
}

interface TerminalAnswer {
  ok: boolean
  code?: string
  message?: string
  cardLabel?: string
  cardType?: string
}

function readAnswer(answer: TerminalAnswer): CardAnswer {
  if (answer.ok) return { step: 'approved', details: cardAuthDetails(answer) }
  const { code = '', message } = answer
  if (code === 'CANCELLED') return { step: 'cancelled' }
  const { t } = translator
  const fault = code in FAULTS ? t(FAULTS[code as keyof typeof FAULTS]) : message || t('pos.card_declined')
  return { step: 'manual', fault, refused: isRetryableTerminalCode(code) }
}

export const stopTerminal = () => api.invoke('viva:abort').catch(() => {})
