/**
 * Describes a failure of the Italian fiscal printer as one error class with a till-side code, a
 * kind, a retry flag and whatever the printer itself reported. The code drives the rest: unless
 * the caller decides otherwise it settles whether a retry makes sense, and it selects the French
 * message for the staff.
 */
type Kind = 'network' | 'timeout' | 'device' | 'fiscal' | 'unknown'

interface Options {
  code?: string
  kind?: Kind
  retryable?: boolean
  /** The printer's own words. */
  printerCode?: string
  printerStatus?: string
  /**
   * Carried along as given; neither the retry flag nor the message depends on it.
   */
  raw?: string
  cause?: unknown
}

/** The Italian fiscal printer refused, could not be reached, or the till refused to ask it. */
export class RtError extends Error {
  override name = 'RtError'
  code: string
  kind: Kind
  /** The same operation may succeed later. */
  retryable: boolean
  printerCode?: string
  printerStatus?: string
  raw?: string

  constructor(message: string, options: Options = {}) {
    // The options are left out when there is no cause, because `{ cause: undefined }` would still
    // create the property.
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = options.code ?? 'UNKNOWN_ERROR'
    this.kind = options.kind ?? 'unknown'
    // Needs `this.code` set before it. An explicit false wins over the list, and a kind of
    // 'network' without a code gives UNKNOWN_ERROR, hence no retry.
    this.retryable = options.retryable ?? isRetryableCode(this.code)
    this.printerCode = options.printerCode
    this.printerStatus = options.printerStatus
    this.raw = options.raw
  }

  get frMessage() {
    return frMessageForCode(this.code)
  }
}

/**
 * Conditions that can pass or that staff can clear, such as paper or an open cover. A code that
 * isn't listed counts as final.
 */
const RETRYABLE = ['PAPER_OUT', 'COVER_OPEN', 'PRINTER_NOT_READY', 'OFFLINE', 'NETWORK_ERROR', 'TIMEOUT']

export const isRetryableCode = (code: string) => RETRYABLE.includes(code)

const MESSAGES: Record<string, string | undefined> = {
  PAPER_OUT: "Plus de papier dans l'imprimante RT. Rechargez puis réessayez.",
  COVER_OPEN: "Le capot de l'imprimante RT est ouvert. Fermez-le puis réessayez.",
  PRINTER_NOT_READY: "L'imprimante RT n'est pas prête. Réessayez dans un instant.",
  OFFLINE: "L'imprimante RT est hors ligne (réseau / alimentation).",
  COMMAND_ERROR: 'Commande RT invalide (erreur de protocole).',
  FISCAL_ERROR: 'Erreur fiscale signalée par le RT — intervention requise.',
  DAY_NOT_OPEN: "La journée fiscale n'est pas ouverte sur le RT.",
  FISCAL_MEMORY_FULL: 'La mémoire fiscale du RT est pleine — intervention requise.',
  UNAUTHORIZED: "Accès non autorisé à l'imprimante RT (jeton invalide).",
  NETWORK_ERROR: 'Erreur réseau lors de la communication avec le RT. Réessayez.',
  TIMEOUT: 'Délai dépassé en contactant le RT. Réessayez.',
  UNKNOWN_ERROR: 'Erreur RT non identifiée.',
}

/**
 * An unlisted code appears in the fallback sentence, so the reader still sees which one it was.
 */
export const frMessageForCode = (code: string) => MESSAGES[code] ?? `Erreur RT (${code}).`
