/*
 * Lists this device's external IPv4 addresses with their prefix lengths, and turns addresses into
 * numbers and back for subnet arithmetic.
 */
import { networkInterfaces } from 'node:os'

export interface LanAddress {
  address: string
  /** Length of the subnet's prefix in bits. */
  prefix: number
}

/** This device's addresses on its local networks. */
export const lanIPv4s = (): LanAddress[] =>
  Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(
      ({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'),
    )
    .map(({ address, netmask }) => ({ address, prefix: maskToPrefix(netmask || '255.255.255.0') }))

const maskToPrefix = (mask: string): number => ipToInt(mask).toString(2).replaceAll('0', '').length

export const ipToInt = (ip: string): number =>
  ip.split('.').reduce((sum, part) => sum * 256 + (Number(part) || 0), 0)

export const intToIp = (value: number): string =>
  [24, 16, 8, 0].map((shift) => (value >>> shift) & 255).join('.')
