/*
 * Keeps a PowerShell script running for one OPOS device and hands on the events it prints.
 * LISTENED tells which properties to read for each class; listenerScript writes them into event
 * handlers that print JSON behind a mark. startListener starts the script, picks out the marked
 * lines and parses them, and its caller ends it all with the returned Stop.
 */
import type { ReaderEvent } from '@zoltpos/pos-core/events'
import { fieldsOf, isRecord, textOf } from '@zoltpos/pos-core/fields'
import type { Stop } from '@zoltpos/runtime/clock'
import type { Programs } from '../program'
import { parsed } from './devices'
import { psArguments } from './powershell'
import { OPENING } from './script'

interface Listened {
  /** What a data event tells; a class without any reports its state only. */
  data?: string[]
  /**
   * A property read at each status update, next to the arguments of the event.
   */
  state?: string
  /**
   * Switched on before data events are enabled, each in a try of its own, so a driver that lacks
   * one is still listened to.
   */
  atStart?: string[]
}

/** The devices that speak up by themselves. */
export const LISTENED: Record<string, Listened> = {
  Scanner: { data: ['ScanDataLabel', 'ScanData', 'ScanDataType'], atStart: ['DecodeData'] },
  MSR: {
    data: ['Track1Data', 'Track2Data', 'AccountNumber', 'ExpirationDate', 'Surname', 'FirstName'],
    atStart: ['DecodeData', 'ParseDecodeData'],
  },
  POSKeyboard: { data: ['POSKeyData', 'POSKeyEventType'] },
  SignatureCapture: { data: ['TotalPoints', 'RawData'] },
  MICR: { data: ['RawData', 'AccountNumber', 'BankNumber', 'TransitNumber'] },
  CheckScanner: { data: ['ImageFormat', 'DocumentHeight', 'DocumentWidth'] },
  RFIDScanner: { data: ['TagCount', 'CurrentTagID', 'CurrentTagUserData'] },
  Keylock: { state: 'KeyPosition' },
  CashAcceptor: { state: 'DepositStatus' },
  BillAcceptor: { state: 'DepositStatus' },
}

const CLAIM_MS = 10_000
const EVENT = 'OPOS_EVT:'

/**
 * Compressed, so that an event stays on one line; the output is read line by line, and JSON spread
 * over several wouldn't parse.
 */
const report = (deviceClass: string, kind: string, data: string) =>
  `    Write-Host ('${EVENT}' + (@{ class = '${deviceClass}'; kind = '${kind}'; data = ${data} } | ConvertTo-Json -Compress -Depth 4))`

function listenerScript(deviceClass: string, device: string): string {
  // The class must be a key of LISTENED, or this throws.
  const { data, state, atStart = [] } = LISTENED[deviceClass]!
  const read = (name: string) => `    try { $data['${name}'] = $o.${name} } catch {}`
  // The handler gets the device through MessageData, as it doesn't share the script's variables.
  // An OPOS control turns DataEventEnabled off with each data event, so it is turned on again once
  // the properties are read; otherwise only the first scan would arrive.
  const onData = data
    ? `  [void](Register-ObjectEvent -InputObject $o -EventName DataEvent -Action {
    $o = $Event.MessageData
    $data = @{}
${data.map(read).join('\n')}
${report(deviceClass, 'data', '$data')}
    $o.DataEventEnabled = $true
  } -MessageData $o)`
    : ''
  // Forms is loaded for DoEvents: COM events reach a single-threaded apartment through window
  // messages, which the loop at the end has to pump.
  return `Add-Type -AssemblyName System.Windows.Forms
${OPENING(deviceClass, device, CLAIM_MS)}
${atStart.map((name) => `  try { $o.${name} = $true } catch {}`).join('\n')}
${onData}
  [void](Register-ObjectEvent -InputObject $o -EventName StatusUpdateEvent -Action {
    $o = $Event.MessageData
    $data = @{ status = $Event.SourceArgs }
${state ? read(state) : ''}
${report(deviceClass, 'status', '$data')}
  } -MessageData $o)
  try { $o.DataEventEnabled = $true } catch {}
  Write-Output 'OPOS_READY'
  while ($true) { [System.Windows.Forms.Application]::DoEvents(); Start-Sleep -Milliseconds 50 }
} catch {
  Write-Output "OPOS_ERR:$($_.Exception.Message)"
  exit 1
}
`
}

/** Hands on what the device reports until it is stopped. */
export const startListener = (
  { listen }: Programs,
  deviceClass: string,
  device: string,
  forward: (event: ReaderEvent) => void,
): Stop =>
  listen('powershell.exe', ['-STA', ...psArguments(listenerScript(deviceClass, device))], (line) => {
    const event = line.startsWith(EVENT) ? parsed(line.slice(EVENT.length)) : undefined
    if (isRecord(event)) forward({ class: deviceClass, kind: textOf(event.kind), data: fieldsOf(event.data) })
  })
