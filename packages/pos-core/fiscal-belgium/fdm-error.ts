/**
 * Turns what goes wrong with the Belgian fiscal module into one error class that carries a code, a
 * kind, a retry flag and the module's own complaints. GraphQL answers first have their gaps
 * filled, then the first entry gives the error its message and code; network failures and timeouts
 * get a fixed code instead. From the finished error comes either one technical line with the
 * fields concerned or a French sentence looked up by code.
 */
type Kind = 'graphql' | 'network' | 'timeout' | 'unknown'

/** One entry of a GraphQL answer's `errors`, completed with the module's defaults. */
interface FdmErrorItem {
  message: string
  locations: unknown
  extensions: {
    category: string
    code: string
    /**
     * Named values; the entries SUBCODE and INPUT_FIELD_NAME are looked up here by name.
     */
    data: { name: string; value: string }[] | null
    /** "MANDATORY": the till must show the message. */
    showPos: string
  }
}

interface Options {
  code?: string
  kind?: Kind
  warnings?: unknown[]
  items?: FdmErrorItem[]
  /**
   * Left out, it follows from the code; given, it wins, even when false.
   */
  retryable?: boolean
  cause?: unknown
}

/** The Belgian module refused, could not be reached, or the till refused to ask it. */
export class FdmError extends Error {
  override name = 'FdmError'
  code: string
  /** After "network" and "timeout" the module may have signed all the same. */
  kind: Kind
  retryable: boolean
  /**
   * Order counts: the first item supplies `subcode` and `field`, and fdmErrorDetail puts it at the
   * head of its line.
   */
  items: FdmErrorItem[]
  warnings: unknown[]

  constructor(message: string, options: Options = {}) {
    // Passing `{ cause: undefined }` would still give the error a `cause` property of its own, so
    // the options are left out altogether.
    super(message, options.cause === undefined ? undefined : { cause: options.cause })
    this.code = options.code ?? 'UNDEFINED_ERROR'
    this.kind = options.kind ?? 'unknown'
    // Reads `this.code`, so the code must be set first. The kind plays no part: kind 'timeout'
    // without a code or a flag is not retryable.
    this.retryable = options.retryable ?? isRetryableCode(this.code)
    this.items = options.items ?? []
    this.warnings = options.warnings ?? []
  }

  get subcode() {
    return named(this.items[0], 'SUBCODE')
  }

  get field() {
    return named(this.items[0], 'INPUT_FIELD_NAME')
  }

  /**
   * Looks at all items, unlike `subcode` and `field`: one mandatory message further down the list
   * is enough.
   */
  get mandatoryDisplay() {
    return this.items.some((item) => item.extensions.showPos === 'MANDATORY')
  }

  get frMessage() {
    return frMessageForCode(this.code)
  }
}

/**
 * Gives the value of the first entry with that name, and undefined when there is no item, no data
 * or no such entry.
 */
const named = (item: FdmErrorItem | undefined, name: string) =>
  item?.extensions.data?.find((entry) => entry.name === name)?.value

export const isRetryableCode = (code: string) =>
  code === 'RTC_SYNC_FAILED' || code === 'TRANSACTION_UPLOAD_FAILED'

type Loose = { [Field in keyof FdmErrorItem]?: FdmErrorItem[Field] | null }
/**
 * An entry as it arrives: its fields, and those of its extensions, may be missing, and a field of
 * the entry itself may also be null.
 */
type LooseItem = Omit<Loose, 'extensions'> & { extensions?: Partial<FdmErrorItem['extensions']> | null }

/**
 * Null and missing values both get the default, but an empty string is kept. Each item therefore
 * has `extensions`, which the getters read without a check.
 */
function parseGraphqlErrors(errors: readonly LooseItem[]): FdmErrorItem[] {
  return errors.map(({ message, locations, extensions }) => ({
    message: message ?? '',
    locations: locations ?? null,
    extensions: {
      category: extensions?.category ?? 'OTHER',
      code: extensions?.code ?? 'UNDEFINED_ERROR',
      data: extensions?.data ?? null,
      showPos: extensions?.showPos ?? 'OPTIONAL',
    },
  }))
}

export function fdmErrorFromGraphql(errors: readonly LooseItem[]) {
  const items = parseGraphqlErrors(errors)
  // `||` rather than `??`, so that an empty message is replaced too. With an empty list the code
  // is undefined here and the constructor makes it UNDEFINED_ERROR.
  return new FdmError(items[0]?.message || 'GraphQL error', {
    code: items[0]?.extensions.code,
    kind: 'graphql',
    items,
  })
}

/**
 * The cause's text goes into the message and the cause itself stays attached, so the low-level
 * error isn't lost.
 */
export const fdmNetworkError = (cause: unknown) =>
  new FdmError(`Network error contacting FDM: ${textOf(cause)}`, {
    code: 'TRANSACTION_UPLOAD_FAILED',
    kind: 'network',
    retryable: true,
    cause,
  })

export const fdmTimeoutError = (ms: number, cause?: unknown) =>
  new FdmError(`FDM request timed out after ${ms}ms`, {
    code: 'TRANSACTION_UPLOAD_FAILED',
    kind: 'timeout',
    retryable: true,
    cause,
  })

/**
 * Null and undefined become 'FDM error'; other values that are not an Error are turned into a
 * string.
 */
const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? 'FDM error'))

/** One line for any error, with the input field that the module complained about. */
export function fdmErrorDetail(error: unknown): string {
  // The base is the bare message, without its place, and the later items are compared with it.
  // 'Bad value' at vatNo followed by a bare 'Bad value' gives only 'Bad value [vatNo]', whereas
  // the same message at posId differs through its suffix and is kept.
  const base = textOf(error)
  if (!(error instanceof FdmError)) return base
  const further = error.items
    .slice(1)
    .map((item) => withPlace(item.message, item))
    .filter((text) => text && text !== base)
  return [withPlace(base, error.items[0]), ...further].join(' ; ')
}

/**
 * Field and subcode are each optional: both give 'Bad value [vatNo · V12]', one gives '[vatNo]',
 * and without either the text stays as it is.
 */
function withPlace(text: string, item: FdmErrorItem | undefined) {
  const place = [named(item, 'INPUT_FIELD_NAME'), named(item, 'SUBCODE')].filter(Boolean).join(' · ')
  return place ? `${text} [${place}]` : text
}

/**
 * A code without an entry is shown in the sentence itself, so it can still be reported.
 */
export const frMessageForCode = (code: string) => FRENCH[code] ?? `Erreur FDM (${code}).`

/**
 * The two texts that end in "Réessayez" belong to the two codes of isRetryableCode; keep them in
 * step.
 */
const FRENCH: Record<string, string | undefined> = {
  CLIENT_CERT_NEAR_EXPIRATION: 'Le certificat client expire bientôt.',
  CLIENT_CERT_EXPIRED: 'Le certificat client a expiré.',
  RTC_SYNC_FAILED: "Échec de synchronisation de l'horloge (RTC). Réessayez.",
  UPDATE_URLS_FAILED: 'Échec de mise à jour des URLs du FDM.',
  UPDATE_TRUST_CERT_FAILED: 'Échec de mise à jour du certificat de confiance.',
  UPDATE_TASK_LIST_FAILED: 'Échec de mise à jour de la liste des tâches.',
  TASK_FEEDBACK_FAILED: 'Échec du retour de tâche.',
  NOP_FAILED: 'Échec de la commande NOP.',
  BUFFER_NEAR_FULL: 'La mémoire tampon du FDM est presque pleine.',
  SERVER_CERT_RESOLVE_FAILED: 'Impossible de résoudre le certificat serveur.',
  TRANSACTION_UPLOAD_FAILED: "Échec de l'envoi de la transaction. Réessayez.",
  INITIALIZATION_FAILED: "Échec de l'initialisation du FDM.",
  RTC_NOT_INITIALIZED: "L'horloge (RTC) du FDM n'est pas initialisée.",
  CORRUPT_RECORD_ENCOUNTERED: 'Enregistrement corrompu détecté.',
  UPDATE_PARAMS_FAILED: 'Échec de mise à jour des paramètres.',
  UPDATE_CLIENT_CERT_FAILED: 'Échec de mise à jour du certificat client.',
  UPDATE_VAT_RATES_FAILED: 'Échec de mise à jour des taux de TVA.',
  UPDATE_POS_ALLOWLIST_FAILED: 'Échec de mise à jour de la liste blanche des caisses.',
  DUPLICATE_REQUEST: 'Requête en double détectée par le FDM.',
  BUFFER_FULL: 'La mémoire tampon du FDM est pleine — intervention requise.',
  FDM_LOCKED: 'Le FDM est verrouillé — intervention requise.',
  UNAUTHORIZED: 'Accès non autorisé au FDM (jeton ou caisse invalide).',
  INVALID_REQUEST: 'Requête invalide envoyée au FDM.',
  INTERNAL_ERROR: 'Erreur interne du FDM.',
  UNDEFINED_ERROR: 'Erreur non définie du FDM.',
  UNDEFINED_OTHER: 'Autre erreur non définie.',
  FDM_NOT_OPERATIONAL: "Le FDM n'est pas opérationnel — intervention requise.",
  UNKNOWN_POS: 'Caisse inconnue du FDM.',
  UPDATE_POS_VATNO:
    'Le numéro de TVA de la caisse ne correspond pas à celui du SPF Finances : mettez-le à jour.',
  UPDATE_POS_ESTNO:
    "Le numéro d'établissement de la caisse ne correspond pas à celui du SPF Finances : mettez-le à jour.",
  TOO_MANY_MEMORY_ERRORS: "Trop d'erreurs mémoire dans le FDM — intervention requise.",
}
