/*
 * Produces signing answers in the shape that the real module gives, without any device. Each call
 * to sign takes the next numbers from counters held in memory, hashes a few fields of the event
 * into a signature, and for sales derives a short signature, a verification address and the VAT
 * breakdown from there. Nothing is stored, so a new instance starts counting again from its start
 * counter. The status is fixed apart from its clock time.
 */
import { createHash } from 'node:crypto'
import { isoStamp } from '@zoltpos/pos-core/time'
import type { DeviceLog } from '@zoltpos/runtime/device-log'
import type { EventInput, FdmClient, FdmStatus, SignResult } from '../event'
import { vatCalcOf } from '../lines/vat-calc'
import { type Operation, rulesOf } from '../operations'

const FDM_ID = 'SIM01000001'
const VERSION = 'fake-fdm-1.0.0'
const VERIFY_AT = 'https://verify.fdm-simulator.example/'

/** Signs in place of the module while a shop tries the Belgian flow out. Its tickets say that they are worth nothing. */
export class FakeFdmClient implements FdmClient {
  private totalCounter: number
  /**
   * One count per event label, while the total runs across all of them.
   */
  private readonly eventCounters = new Map<string, number>()

  constructor(
    private readonly log: DeviceLog,
    private readonly now: () => number = Date.now,
    { startCounter = 0 } = {},
  ) {
    this.totalCounter = startCounter
  }

  async status(): Promise<FdmStatus> {
    return {
      device: {
        fdmId: FDM_ID,
        fdmSwVersion: VERSION,
        fdmDateTime: isoStamp(this.now()),
        bufferCapacityUsed: 0.01,
      },
      initialized: true,
      informations: [],
      warnings: [],
      errors: [],
    }
  }

  async sign(operation: Operation, input: EventInput, isTraining = false): Promise<SignResult> {
    const { field, label } = rulesOf(operation)
    // Training events share the label 'T' whatever their operation, and so share one counter.
    const eventLabel = isTraining ? 'T' : label
    // The counters move before anything could be awaited, so overlapping calls can't get the same
    // number. From a start of 0, two training events get 1/1 and 2/2, and a first event under
    // another label then gets 1/3. Sending the same event twice isn't recognised as a duplicate:
    // it gets new numbers.
    const totalCounter = ++this.totalCounter
    const eventCounter = (this.eventCounters.get(eventLabel) ?? 0) + 1
    this.eventCounters.set(eventLabel, eventCounter)
    this.log.info(`fake ${field}`, { isTraining, ticketNo: input.posFiscalTicketNo })

    // The total counter is part of the text, so the same ticket signed again gets a different
    // signature.
    const signed = [input.posId, input.posFiscalTicketNo, totalCounter, eventLabel].join('|')
    const digitalSignature = createHash('sha256').update(signed).digest('base64')
    const isSale = operation === 'SALE'
    const shortSignature = isSale ? computeShortSignature(digitalSignature) : null
    // For anything but a sale the short signature is null, and the && passes that null on as the
    // verification address. The buffer figure grows with the total, 2,500 events giving 0.025, and
    // stays at 0.99 from 99,000 on.
    return {
      posId: input.posId,
      posFiscalTicketNo: input.posFiscalTicketNo,
      posDateTime: input.posDateTime,
      terminalId: input.terminalId,
      deviceId: input.deviceId,
      eventOperation: operation,
      fdmRef: { fdmId: FDM_ID, fdmDateTime: isoStamp(this.now()), eventLabel, eventCounter, totalCounter },
      fdmSwVersion: VERSION,
      digitalSignature,
      shortSignature,
      verificationUrl: shortSignature && `${VERIFY_AT}?s=${shortSignature.slice(0, 12)}`,
      vatCalc: isSale ? vatCalcOf(input.transaction?.transactionLines ?? []) : [],
      bufferCapacityUsed: Math.min(0.99, totalCounter / 100_000),
      warnings: [],
      informations: [],
      footer: [
        'FDM SIMULATEUR — DOCUMENT NON OFFICIEL',
        `${FDM_ID} ${eventLabel} ${eventCounter}/${totalCounter}`,
      ],
    }
  }
}

/**
 * Hashes the decoded 32 bytes, not the base64 text, and gives 40 hex digits, of which the
 * verification address uses the first 12.
 */
const computeShortSignature = (base64: string): string =>
  createHash('sha1').update(Buffer.from(base64, 'base64')).digest('hex')
