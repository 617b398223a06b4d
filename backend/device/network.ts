/*
 * Finds out how the machine is connected and whether it has a battery, mostly by running a tool of
 * the operating system and parsing its text. The network reader picks the tool by platform, hands
 * the output to a small parser and turns a Wi-Fi percentage into dBm. Where the tools of Windows
 * or Linux report no connection, the interfaces that Node lists decide between cable and nothing.
 * Nothing is cached here, so each call runs its commands again.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import type { Run } from '../shell/run'

export interface Network {
  type: 'wifi' | 'ethernet' | 'none'
  rssi: number | null
}

/** 0 % is -100 dBm, 100 % is -50 dBm. */
export const signalPercentToRssi = (percent: number) =>
  Math.round(Math.min(100, Math.max(0, percent)) / 2 - 100)

// "Local Area Connection" is a real one: only whole names or numbered ones are virtual.
const VIRTUAL =
  /^(lo\d*$|loopback|vethernet|docker|veth|br-|virbr|vmnet|virtualbox|utun|awdl|llw|tailscale|wg|zt)/i

/**
 * True when at least one interface that isn't virtual has an address from outside the machine. An
 * IPv6 address that starts with fe80 is link-local: an interface gives it to itself without any
 * network, so it proves nothing.
 */
export function hasActiveInterface(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]> = networkInterfaces(),
): boolean {
  return Object.entries(interfaces).some(
    ([name, addresses]) =>
      !VIRTUAL.test(name) &&
      addresses?.some(
        ({ internal, family, address }) => !internal && (family === 'IPv4' || !/^fe80/i.test(address)),
      ),
  )
}

const WLAN_STATE = /^\s*(?:state|état|etat|stato|status|estado|zustand)\s*:\s*(.*)$/i
/**
 * Anchored at the start, so "disconnected" doesn't match. The lookahead stands where \b would
 * fail: "é" is no word character in JavaScript, so there is no word boundary after "connecté" at
 * the end of a line.
 */
const WLAN_UP = /^(?:connected|connecté|connecte|connesso|verbonden|conectado|verbunden)(?!\p{L})/iu
const WLAN_SIGNAL = /^\s*(?:signal|segnale|signaal|señal|senal)\s*:\s*(\d{1,3})\s*%/i

function parseNetshWlan(output: string): { connected: boolean; signal: number | null } {
  const lines = output.split(/\r?\n/)
  const connected = lines.some((line) => WLAN_UP.test(line.match(WLAN_STATE)?.[1]?.trim() ?? ''))
  // The captured digits are still text here, so "0" is truthy and a signal of 0 % stays a number
  // instead of becoming null.
  const signal = lines.map((line) => line.match(WLAN_SIGNAL)?.[1]).find(Boolean)
  return { connected, signal: signal ? Number(signal) : null }
}

function parseNmcliDevices(output: string): { wifi: boolean; ethernet: boolean } {
  const up = { wifi: false, ethernet: false }
  for (const line of output.split('\n')) {
    const [type, state = ''] = [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 1)]
    // "connected" must begin the state: "disconnected" and "connecting" don't count, while a state
    // with a remark after the word does.
    if ((type === 'wifi' || type === 'ethernet') && state.startsWith('connected')) up[type] = true
  }
  return up
}

function parseNmcliWifi(output: string): number | null {
  const active = output
    .split('\n')
    .map((line) => line.match(/^yes:(\d+)$/)?.[1])
    .find(Boolean)
  return active ? Number(active) : null
}

const rssiOf = (percent: number | null) => (percent === null ? null : signalPercentToRssi(percent))

/**
 * Platforms differ in how far they get: Windows and Linux fall through to the interface check when
 * their tool shows no connection, macOS answers within its own branch.
 */
export async function readNetwork(run: Run, platform: NodeJS.Platform): Promise<Network> {
  // A command without an answer becomes empty text, in which the parsers find nothing.
  const ask = async (program: string, ...args: string[]) => (await run(program, args)) ?? ''
  if (platform === 'win32') {
    const { connected, signal } = parseNetshWlan(await ask('netsh', 'wlan', 'show', 'interfaces'))
    if (connected) return { type: 'wifi', rssi: rssiOf(signal) }
  }
  if (platform === 'linux') {
    const { wifi, ethernet } = parseNmcliDevices(await ask('nmcli', '-t', '-f', 'TYPE,STATE', 'device'))
    // The cable goes first, so with both up the signal is never asked for.
    if (ethernet) return { type: 'ethernet', rssi: null }
    if (wifi) {
      const signal = parseNmcliWifi(await ask('nmcli', '-t', '-f', 'ACTIVE,SIGNAL', 'dev', 'wifi'))
      return { type: 'wifi', rssi: rssiOf(signal) }
    }
  }
  if (platform === 'darwin') {
    const route = await ask('route', '-n', 'get', 'default')
    const port = route.match(/interface:\s*(\S+)/)?.[1]
    if (!port) return { type: 'none', rssi: null }
    const blocks = (await ask('networksetup', '-listallhardwareports')).split(/\n\s*\n/)
    // The blocks are separated by empty lines. For port en0 the one with "Device: en0" is taken,
    // and its "Hardware Port" line tells Wi-Fi from cable; a port without a block counts as cable.
    const block = blocks.find((text) => text.match(/Device:\s*(\S+)/)?.[1] === port) ?? ''
    return { type: /Hardware Port:\s*Wi-?Fi|AirPort/i.test(block) ? 'wifi' : 'ethernet', rssi: null }
  }
  return { type: hasActiveInterface() ? 'ethernet' : 'none', rssi: null }
}

const POWER_SUPPLIES = '/sys/class/power_supply'
const COUNT_BATTERIES = '(Get-CimInstance -ClassName Win32_Battery | Measure-Object).Count'

export async function detectBattery(run: Run, platform: NodeJS.Platform): Promise<boolean> {
  if (platform === 'linux') {
    try {
      return readdirSync(POWER_SUPPLIES).some((name) => {
        try {
          return readFileSync(`${POWER_SUPPLIES}/${name}/type`, 'utf8').trim() === 'Battery'
        } catch {
          // One supply that can't be read must not hide a battery listed after it.
          return false
        }
      })
    } catch {
      return false
    }
  }
  if (platform === 'darwin') return ((await run('pmset', ['-g', 'batt'])) ?? '').includes('InternalBattery')
  if (platform !== 'win32') return false
  const count = await run('powershell', ['-NoProfile', '-NonInteractive', '-Command', COUNT_BATTERIES])
  return Number(count?.trim() || 0) > 0
}
