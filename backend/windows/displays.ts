/*
 * Chooses the guest's screen and, on Windows, finds out whether a second monitor is merely
 * mirrored and can be extended. Mirroring shows as two or more monitors but fewer than two usable
 * screens.
 */
import type { Display, Rect } from '../shell/host'
import type { Run } from '../shell/run'

const sameViewport = (a: Rect, b: Rect) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/** The screen that faces the guest: right of the till's own when there is one there, then the leftmost. */
export function pickCustomerDisplay(displays: Display[]): Display | null {
  const primary = displays.find((display) => display.primary)
  if (!primary) return null
  const others = displays.filter(
    (display) => !display.primary && !sameViewport(display.bounds, primary.bounds),
  )
  // With the till at 0 and 1280 wide the edge is 1280: a screen at 1280 beats one at -1280, which
  // is taken only when nothing lies to the right.
  const edge = primary.bounds.x + primary.bounds.width
  const right = others.filter((display) => display.bounds.x >= edge)
  const candidates = right.length > 0 ? right : others
  return candidates.sort((a, b) => a.bounds.x - b.bounds.x || a.id - b.id)[0] ?? null
}

export const looksMirrored = (monitors: number, usable: number) => monitors >= 2 && usable < 2

const COMMAND_LIMIT_MS = 15_000
const COUNT_MONITORS =
  '(Get-CimInstance -Namespace root\\wmi -ClassName WmiMonitorBasicDisplayParams -ErrorAction Stop | Measure-Object).Count'

export async function countPhysicalMonitors(run: Run, platform: NodeJS.Platform): Promise<number> {
  if (platform !== 'win32') return 0
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', COUNT_MONITORS]
  // A command that gave null becomes NaN here and so counts as 0, which never looks mirrored.
  const count = Number((await run('powershell', args, { limitMs: COMMAND_LIMIT_MS }))?.trim())
  return Number.isInteger(count) && count > 0 ? count : 0
}

export async function switchToExtend(run: Run, platform: NodeJS.Platform): Promise<boolean> {
  if (platform !== 'win32') return false
  const { env } = process
  // Windows redirects a 32-bit process from `System32` to the 32-bit folder; `Sysnative` leads to
  // the real one.
  const is32On64 = Boolean(env.PROCESSOR_ARCHITEW6432)
  const system = `${env.SystemRoot || 'C:\\Windows'}\\${is32On64 ? 'Sysnative' : 'System32'}`
  return (await run(`${system}\\DisplaySwitch.exe`, ['/extend'], { limitMs: COMMAND_LIMIT_MS })) !== null
}
