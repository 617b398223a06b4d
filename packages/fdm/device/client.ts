/*
 * Talks GraphQL over HTTP POST to the module, for its status and for signing events. status and
 * sign choose the query, post adds the headers and sends it, and read turns the answer into data
 * or an error. The kind of error matters to callers: a refusal by the module is kept apart from a
 * timeout or a network failure, after which nobody knows what the module did. Nothing is sent a
 * second time here.
 */
import { createHash } from 'node:crypto'
import { fieldsOf, recordsOf } from '@zoltpos/pos-core/fields'
import {
  FdmError,
  fdmErrorFromGraphql,
  fdmNetworkError,
  fdmTimeoutError,
} from '@zoltpos/pos-core/fiscal-belgium/fdm-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import type { Clock } from '@zoltpos/runtime/clock'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import { type ClientTls, httpPost } from '@zoltpos/runtime/http-post'
import type { EventInput, FdmClient, FdmStatus, Language, SignResult } from '../event'
import { type Operation, operationName, rulesOf } from '../operations'

export type FdmAuth =
  | { kind: 'basic'; username: string; password: string }
  | { kind: 'fdm'; sharedSecret: string }
  | { kind: 'bearer'; token: string }
  | { kind: 'none' }

export interface ClientConfig {
  fdmUrl: string
  auth: FdmAuth
  timeoutMs: number
  language: Language
  tls?: ClientTls
}

/**
 * The fields asked for on each message, shared by the informations, warnings and errors, so that
 * the three lists have the same shape.
 */
const MESSAGE = '{message locations {line column} extensions {category code data {name value} showPos}}'
const STATUS = `query Status($language:Language!) {status(language: $language) {device {fdmId fdmSwVersion fdmDateTime bufferCapacityUsed} initialized informations ${MESSAGE} warnings ${MESSAGE} errors ${MESSAGE} }}`
const OF_A_SALE =
  'shortSignature verificationUrl vatCalc {label rate taxableAmount vatAmount totalAmount outOfScope} '

/**
 * Builds the mutation from the operation's rules, which give the field to call and the type of its
 * input. The values travel as variables, never inside the query text. A SALE also asks for the
 * short signature, the verification URL and the VAT calculation.
 */
function signQuery(operation: Operation): string {
  const { field, input } = rulesOf(operation)
  const selection = `posId posFiscalTicketNo posDateTime terminalId deviceId eventOperation fdmRef {fdmId fdmDateTime eventLabel eventCounter totalCounter} fdmSwVersion digitalSignature ${
    operation === 'SALE' ? OF_A_SALE : ''
  }bufferCapacityUsed warnings ${MESSAGE} informations ${MESSAGE} footer`
  return `mutation ${operationName(operation)}($data:${input}! $isTraining:Boolean!) {${field}(data: $data isTraining: $isTraining) {${selection} }}`
}

/** The fiscal data module in the shop. Every failure is an `FdmError` whose kind says whether it may have signed. */
export class GraphqlFdmClient implements FdmClient {
  constructor(
    private readonly config: ClientConfig,
    private readonly log: DeviceLog,
    private readonly clock: Clock,
  ) {}

  async status(language: Language = this.config.language): Promise<FdmStatus> {
    const { status } = await this.post(STATUS, 'Status', { language })
    return status as FdmStatus
  }

  async sign(operation: Operation, input: EventInput, isTraining: boolean): Promise<SignResult> {
    const name = operationName(operation)
    const data = await this.post(signQuery(operation), name, { data: input, isTraining })
    // GraphQL files the answer under the name of the field that was called, so the same rule that
    // built the query finds the result.
    const result = data[rulesOf(operation).field]
    // Without its place in the module's count an event can't be filed.
    if (!fieldsOf(result).fdmRef)
      throw new FdmError(`FDM returned no result for ${name}`, { code: 'INTERNAL_ERROR' })
    return result as SignResult
  }

  private async post(query: string, operationName: string, variables: Record<string, unknown>) {
    const { fdmUrl, language, timeoutMs, tls } = this.config
    // Fails before any request goes out, so an event can't have been signed.
    if (!fdmUrl) throw new FdmError('FDM configuration incomplete: url', { code: 'FDM_CONFIG_INCOMPLETE' })
    // Serialised once. The fdm digest is taken over this very string, so building the body again
    // after the header could make the two differ.
    const body = JSON.stringify({ query, operationName, variables })
    // Can throw for basic over plain HTTP; that too happens before anything is sent.
    const authorization = this.authorization(body)
    const headers = {
      'Content-Type': 'application/json',
      'Accept-Language': language.toLowerCase(),
      ...(authorization && { Authorization: authorization }),
    }
    // Of the variables, only the ticket number and the training flag reach the log, not the whole
    // event. A status query has neither.
    const { data, isTraining } = variables
    const ticketNo = fieldsOf(data).posFiscalTicketNo
    this.log.info(`→ ${operationName}`, { url: fdmUrl, ticketNo, isTraining })
    // The catch covers the request alone. Refusals thrown by read come later and so aren't turned
    // into network errors.
    const answer = await httpPost(fdmUrl, body, headers, { clock: this.clock, timeoutMs, tls }).catch(
      (error) => {
        // Kept apart from other failures because the request may have arrived, and its answer
        // merely be late.
        if (error?.name === 'TimeoutError') {
          this.log.error(`✗ ${operationName} timeout`, { timeoutMs })
          throw fdmTimeoutError(timeoutMs, error)
        }
        this.log.error(`✗ ${operationName} network error`, { message: messageOf(error) })
        throw fdmNetworkError(error)
      },
    )
    return this.read(operationName, answer)
  }

  /**
   * The order decides the error: GraphQL errors first, then the HTTP status, then missing data. A
   * 500 that carries errors is thus a refusal, while a 502 without any becomes a network error
   * with TRANSACTION_UPLOAD_FAILED.
   */
  private read(operationName: string, { status, text }: { status: number; text: string }) {
    const { errors, data } = fieldsOf(parsed(text))
    const refusals = recordsOf(errors)
    // Also with a bad status: the module itself has spoken, so it has not signed.
    if (refusals?.length) {
      const error = fdmErrorFromGraphql(refusals)
      const { code, subcode, field } = error
      this.log.error(`✗ ${operationName} refused`, { code, subcode, field })
      throw error
    }
    if (status < 200 || status > 299) {
      this.log.error(`✗ ${operationName} HTTP ${status}`)
      const code = status === 401 || status === 403 ? 'UNAUTHORIZED' : 'TRANSACTION_UPLOAD_FAILED'
      throw new FdmError(`FDM returned HTTP ${status}`, { kind: 'network', code })
    }
    if (!data) {
      this.log.error(`✗ ${operationName} empty data`)
      throw new FdmError(`FDM returned no data for ${operationName}`, { code: 'INTERNAL_ERROR' })
    }
    this.log.info(`← ${operationName} ok`)
    return fieldsOf(data)
  }

  private authorization(body: string): string | null {
    const { auth, fdmUrl } = this.config
    switch (auth.kind) {
      case 'basic':
        // Basic only encodes the password and doesn't encrypt it, so over plain HTTP anyone on the
        // network could read it. The scheme is matched in either case.
        if (!/^https:\/\//i.test(fdmUrl)) {
          throw new FdmError(
            "Authentification basique refusée sur HTTP : utilisez HTTPS ou l'authentification FDM.",
            { code: 'FDM_INSECURE_AUTH' },
          )
        }
        return `Basic ${Buffer.from(`${auth.username}:${auth.password}`).toString('base64')}`
      case 'fdm':
        // Uses the till's clock, the one that also times the request.
        return fdmAuthHeader(auth.sharedSecret, body, this.clock.now())
      case 'bearer':
        return `Bearer ${auth.token}`
      case 'none':
        return null
    }
  }
}

/**
 * A body that isn't JSON, such as a proxy's HTML page, gives null instead of a SyntaxError, so
 * read can go on to judge the HTTP status.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Proves that the till knows the secret without sending it. */
function fdmAuthHeader(secret: string, body: string, now: number): string {
  // One instant serves both the digest and the stamp in the header; two readings of the clock
  // could fall in different seconds.
  const at = new Date(now)
  const digest = createHash('sha256').update(`POST${at.toUTCString()}${secret}${body}`).digest('base64')
  // Keeps the digits down to the second: 2027-01-04T10:20:30.123Z becomes 20270104102030, followed
  // by a dot and the digest.
  return `FDM ${at.toISOString().replace(/\D/g, '').slice(0, 14)}.${digest}`
}
