/*
 * Runs single operations on OPOS devices by building a PowerShell script for each call and reading
 * the marked lines it prints. oposExec looks up the operation and hands its script lines to
 * deviceScript; runOnce runs the script and turns its output into a result. detectDevices runs a
 * fixed script instead, which lists device names from the registry. Outside Windows neither of
 * them starts a process.
 */
import { type Fields, isRecord } from '@zoltpos/pos-core/fields'
import type { Programs } from '../program'
import { psText, runPowerShell } from './powershell'
import { deviceScript, marked } from './script'

type OposResult = { ok: true; data?: Fields } | { ok: false; message: string }

interface Arguments {
  line1?: string
  line2?: string
  cycles?: number
  timeoutMs?: number
  amount?: number
}

/**
 * Leaves room beyond the claim: ten seconds for claiming and the scale's usual eight for reading
 * make eighteen.
 */
const RUN_MS = 25_000
const CLAIM_MS = 10_000
const DETECT_MS = 15_000

/** Numbers stand in a script as they are, so nothing but a number may come out. */
function whole(value: unknown, atLeast: number, otherwise = 0): number {
  // With atLeast 1000 and otherwise 8000, a missing value gives 8000, but "9000; calc" is no
  // number and gives 1000. "2.99" is cut to 2.
  const number = Math.trunc(Number(value ?? otherwise))
  // The check also stops Infinity and numbers so large that they would be written like 1e+21.
  return Number.isSafeInteger(number) ? Math.max(atLeast, number) : atLeast
}

const dispense = ({ amount }: Arguments) =>
  `  Check ($o.DispenseChange(${whole(amount, 0)})) 'DispenseChange'`

const displayAt = (row: number, text: string) => `$o.DisplayTextAt(${row}, 0, ${psText(text)}, 0)`

/** What the interface may do with the shop's devices. */
const OPERATIONS: Record<string, { deviceClass: string; body(args: Arguments): string }> = {
  'drawer:open': { deviceClass: 'CashDrawer', body: () => "  Check ($o.OpenDrawer()) 'OpenDrawer'" },
  'display:text': {
    deviceClass: 'LineDisplay',
    // Only the first line decides whether the call succeeds. Clearing and the second line may fail
    // unnoticed, and an empty second line isn't sent at all.
    body: ({ line1, line2 }) => `  try { [void]$o.ClearText() } catch {}
  Check (${displayAt(0, String(line1 ?? ''))}) 'DisplayTextAt'
${line2 ? `  try { [void]${displayAt(1, String(line2))} } catch {}` : ''}`,
  },
  'tone:beep': {
    deviceClass: 'ToneIndicator',
    // The settings share one try: a device that refuses them is still asked to sound. Missing,
    // zero or negative cycles become 1.
    body: ({
      cycles,
    }) => `  try { $o.Tone1Pitch = 2000; $o.Tone1Volume = 80; $o.Tone1Duration = 200 } catch {}
  Check ($o.Sound(${whole(cycles, 1, 1)}, 0)) 'Sound'`,
  },
  'scale:read': {
    deviceClass: 'Scale',
    // The weight variable must exist before [ref] can point to it. A unit that can't be read is
    // reported as 0.
    body: ({ timeoutMs }) => `  $weight = 0
  Check ($o.ReadWeight([ref]$weight, ${whole(timeoutMs, 1000, 8000)})) 'ReadWeight'
  $unit = 0
  try { $unit = $o.WeightUnit } catch {}
  Write-Output ('OPOS_DATA:' + (@{ weight = $weight; unit = $unit } | ConvertTo-Json -Compress))`,
  },
  'coin:dispense': { deviceClass: 'CoinDispenser', body: dispense },
  'changer:dispense': { deviceClass: 'CashChanger', body: dispense },
  'bill:dispense': { deviceClass: 'BillDispenser', body: dispense },
}

export async function oposExec(
  programs: Programs,
  deviceOf: (deviceClass: string) => string,
  operation: string,
  args: Arguments & { device?: string } = {},
): Promise<OposResult> {
  // A plain lookup would also find inherited names such as toString, which have no body to call.
  const known = Object.hasOwn(OPERATIONS, operation) ? OPERATIONS[operation] : undefined
  if (!known) return { ok: false, message: `Opération OPOS inconnue: ${operation}` }
  const device = args.device || deviceOf(known.deviceClass)
  return runOnce(programs, deviceScript(known.deviceClass, device, CLAIM_MS, known.body(args)))
}

async function runOnce(programs: Programs, script: string): Promise<OposResult> {
  if (programs.platform !== 'win32') {
    return { ok: false, message: 'OPOS disponible uniquement sous Windows' }
  }
  const { output, error } = await runPowerShell(programs, script, { limitMs: RUN_MS })
  // The script's own message comes before the process error, as it says more: "ClaimDevice=106"
  // rather than "exit 1".
  const failure = marked(output, 'OPOS_ERR:')
  if (failure !== undefined) return { ok: false, message: failure || 'OPOS échec' }
  if (error !== null) return { ok: false, message: error || 'OPOS injoignable' }
  const data = parsed(marked(output, 'OPOS_DATA:'))
  // Looked at before OPOS_OK, because a scale's output holds both and the weight would be lost.
  if (isRecord(data)) return { ok: true, data }
  if (output.includes('OPOS_OK')) return { ok: true }
  return { ok: false, message: output.trim() || 'Réponse OPOS vide' }
}

/**
 * Missing and broken JSON both give undefined, so callers need only one check of the result.
 */
export function parsed(json: string | undefined): unknown {
  try {
    return json === undefined ? undefined : JSON.parse(json)
  } catch {
    return undefined
  }
}

const DETECTION = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$found = @{}
foreach ($root in 'HKLM:\\SOFTWARE\\WOW6432Node\\OLEforRetail\\ServiceOPOS', 'HKLM:\\SOFTWARE\\OLEforRetail\\ServiceOPOS') {
  if (-not (Test-Path $root)) { continue }
  foreach ($class in Get-ChildItem $root) {
    $names = @(Get-ChildItem $class.PSPath | ForEach-Object { $_.PSChildName })
    if ($names.Count -gt 0) { $found[$class.PSChildName] = $names }
  }
}
Write-Output ($found | ConvertTo-Json -Compress)
`

/** The devices that Windows knows, by their class. */
export async function detectDevices(programs: Programs): Promise<Record<string, string[]>> {
  if (programs.platform !== 'win32') return {}
  const { output, error } = await runPowerShell(programs, DETECTION, { limitMs: DETECT_MS })
  const found = error === null ? parsed(output) : null
  if (!isRecord(found)) return {}
  // A class may come with a list, a bare value or null: "USB" becomes ["USB"], and null becomes an
  // empty list.
  const names = (value: unknown) => (Array.isArray(value) ? value : value == null ? [] : [value]).map(String)
  return Object.fromEntries(Object.entries(found).map(([name, value]) => [name, names(value)]))
}
