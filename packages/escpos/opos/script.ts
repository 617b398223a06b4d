import { psText } from './powershell'

/** A script that can't say what went wrong with a device says it with its result code. */
const CHECKS = `function Check($result, $name) {
  if ($result -is [int] -and $result -ne 0) {
    $text = "$name=$result"
    if ($result -eq 114) { try { $text += " ext=$($o.ResultCodeExtended)" } catch {} }
    throw $text
  }
}
function CheckState($name) {
  $code = 0
  try { $code = $o.ResultCode } catch {}
  Check $code $name
}`

export const OPENING = (
  deviceClass: string,
  device: string,
  claimMs: number,
) => `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$o = $null
${CHECKS}
try {
  $o = New-Object -ComObject ${psText(`OPOS.${deviceClass}`)}
  $opened = $o.Open(${psText(device)})
  if ($opened -ne 0) { throw "Open=$opened" }
  Check ($o.ClaimDevice(${claimMs})) 'ClaimDevice'
  $o.DeviceEnabled = $true
  CheckState 'DeviceEnabled'`

const CLOSING = `  try { $o.DeviceEnabled = $false } catch {}
  try { [void]$o.ReleaseDevice() } catch {}
  try { [void]$o.Close() } catch {}
  Write-Output 'OPOS_OK'
} catch {
  Write-Output "OPOS_ERR:$($_.Exception.Message)"
  try { [void]$o.Close() } catch {}
  exit 1
}`

/** Opens a device, does one thing with it and gives it back, so that nothing stays claimed. */
export const deviceScript = (deviceClass: string, device: string, claimMs: number, body: string) =>
  `${OPENING(deviceClass, device, claimMs)}\n${body}\n${CLOSING}\n`

/** What follows the marker on its line. */
export const marked = (output: string, marker: string): string | undefined =>
  output
    .split('\n')
    .find((line) => line.includes(marker))
    ?.split(marker)[1]
    ?.trim()
