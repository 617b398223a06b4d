/*
 * Gathers what is known of this machine into one flat record and posts it to the back office. The
 * facts come from a cache that reads them again by age, the speed fields from the last completed
 * test, and the rest from the operating system at that moment. A source that fails should cost
 * only its own fields; if gathering fails as a whole, a warning is logged and nothing is sent.
 */
import { getServers } from 'node:dns'
import { arch, freemem, hostname, platform, release, totalmem, uptime } from 'node:os'
import { textOf } from '@zoltpos/pos-core/fields'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { utcStamp } from '@zoltpos/pos-core/time'
import type { Till } from '@zoltpos/till/till'
import { type Facts, machineFacts, type ReadFacts } from './machine-facts'
import { speedTest } from './speed-test'

interface Device {
  /** The till's own version. */
  version: string
  read: ReadFacts
  /** How far the fiscal module is set up. */
  fiscalState(): object
}

/** Tells the back office what this device runs on. It is a snapshot: one that gets lost is not sent again. */
export async function sendTelemetry(
  till: Pick<Till, 'db' | 'settings' | 'cloud' | 'clock' | 'log'>,
  { version, read, fiscalState }: Device,
) {
  if (!till.cloud.token()) return
  let body: object
  try {
    // A family that can't be read comes back without its facts instead of throwing, so the record
    // is then built from what is left.
    const facts = await machineFacts(till, read)
    const failure = till.settings.json('update.last_failure') ?? undefined
    body = {
      ...telemetryRecord(facts, till.clock.now()),
      app_version: version,
      ...speedFields(till),
      fiscal_state: orNothing(fiscalState),
      update_failure: failure,
    }
  } catch (error) {
    till.log.warn('[telemetry] gather failed:', messageOf(error))
    return
  }
  const answer = await till.cloud.request({
    method: 'POST',
    path: '/api/pos/telemetry',
    body,
    timeoutMs: 15_000,
    background: true,
  })
  // Only a failure with status 0 is logged; a refusal with an HTTP status, such as 404, passes
  // silently.
  if (!answer.ok && answer.status === 0) till.log.warn('[telemetry] send failed:', answer.reason)
}

/**
 * Turns a throw into undefined, so that a failing fiscal module or DNS lookup doesn't take the
 * whole record down with it.
 */
function orNothing<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

/**
 * Doesn't wait for a measurement: speedTest answers with the last completed one and may start the
 * next behind it. Until the first is done, all four fields are undefined, and a later telemetry
 * carries the result.
 */
function speedFields(till: Parameters<typeof speedTest>[0]) {
  const last = speedTest(till)
  return {
    speedtest_ping_ms: last?.ping_ms,
    speedtest_down_mbps: last?.down_mbps,
    speedtest_up_mbps: last?.up_mbps,
    speedtest_at: last?.at,
  }
}

const upTo = (length: number, value: unknown) => textOf(value).slice(0, length)
const unlessEmpty = <T>(list: T[]) => (list.length > 0 ? list : undefined)
/**
 * A sum of 0 means that no disk gave a size, which is reported as unknown rather than as a full or
 * empty disk.
 */
const orAbsent = (count: number) => count || undefined

/**
 * Shapes the facts into the fields that are sent, and copes with any of them missing. Platform,
 * release, architecture and host name fall back to node:os, also when the fact is an empty string.
 * Battery fields are filled only when there is a battery, and the one default gateway is repeated
 * on each interface. The time now serves just for boot_time: with an uptime of 600 seconds, that
 * is now minus 600,000 ms.
 */
export function telemetryRecord(facts: Facts, now: number) {
  const { system, osInfo, bios, cpu, graphics, battery } = facts
  // Loopback and interfaces without an IPv4 address drop out of both local_ips and
  // network_interfaces.
  const interfaces = (facts.networkInterfaces ?? []).filter(({ internal, ip4 }) => !internal && ip4)
  // /snap and /dev/loop count only at the start of the name, overlay and squashfs anywhere in it.
  // The totals use the same filtered list.
  const disks = (facts.fsSize ?? []).filter(
    ({ fs }) => fs && !/^\/(snap|dev\/loop)|overlay|squashfs/.test(fs),
  )
  // A disk that lacks the figure counts as 0, so a total may cover only some of the disks.
  const space = (name: 'size' | 'available') => disks.reduce((sum, disk) => sum + (disk[name] ?? 0), 0)
  return {
    local_ips: interfaces.map(({ ip4 }) => ip4),
    network_interfaces: interfaces.map(({ iface, type, mac, ip4, ip4subnet, virtual }) => ({
      iface: iface || '?',
      type: type || 'unknown',
      mac: mac ?? '',
      ip4,
      ip4subnet: ip4subnet ?? '',
      gateway: facts.networkGatewayDefault ?? '',
      virtual: virtual === true,
    })),
    default_gateway: facts.networkGatewayDefault || undefined,
    dns_servers: orNothing(getServers) ?? [],
    os_name: osInfo?.platform || platform(),
    os_version: osInfo?.release || release(),
    os_arch: osInfo?.arch || arch(),
    os_edition: upTo(120, osInfo?.distro),
    os_distro: upTo(120, osInfo?.distro),
    os_kernel: upTo(60, osInfo?.kernel),
    os_codename: upTo(60, osInfo?.codename),
    hostname: upTo(120, osInfo?.hostname || hostname()),
    system_manufacturer: upTo(80, system?.manufacturer),
    system_model: upTo(120, system?.model),
    system_serial: upTo(120, system?.serial),
    bios_vendor: upTo(80, bios?.vendor),
    bios_version: upTo(60, bios?.version),
    bios_release_date: upTo(40, bios?.releaseDate),
    cpu_model: upTo(120, `${cpu?.manufacturer ?? ''} ${cpu?.brand ?? ''}`.trim()),
    total_mem_bytes: totalmem(),
    free_mem_bytes: freemem(),
    gpu_info: unlessEmpty(
      (graphics?.controllers ?? []).map(({ vendor, model, vram, driverVersion }) => ({
        vendor,
        model,
        vram: vram ?? undefined,
        driver: driverVersion ?? '',
      })),
    ),
    displays: unlessEmpty(
      (graphics?.displays ?? []).map(({ vendor, model, main, resolutionX, resolutionY }) => ({
        resolution: resolutionX && resolutionY ? `${resolutionX}x${resolutionY}` : undefined,
        primary: main === true,
        vendor,
        model,
      })),
    ),
    free_disk_bytes: orAbsent(space('available')),
    total_disk_bytes: orAbsent(space('size')),
    disks: unlessEmpty(
      disks.map(({ fs, type, mount, size = 0, used = 0, available = 0, use }) => ({
        fs: upTo(80, fs),
        type: upTo(24, type),
        mount: upTo(80, mount),
        size,
        used,
        available,
        use_percent: Number.isFinite(use) ? Math.round(use!) : undefined,
      })),
    ),
    battery_percent: battery?.hasBattery ? (battery.percent ?? undefined) : undefined,
    battery_charging: battery?.hasBattery ? battery.isCharging === true : undefined,
    uptime_seconds: Math.floor(uptime()),
    boot_time: utcStamp(now - uptime() * 1000),
  }
}
