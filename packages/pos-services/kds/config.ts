import type { KdsStation } from './ticket'

export interface KdsPrinter {
  interface: 'tcp' | 'usb' | 'serial' | 'printer'
  address: string
  width: 32 | 42 | 48
  dedicated: boolean
}

export interface KdsConfig {
  stations: KdsStation[]
  auto_print: boolean
  printer: KdsPrinter | null
  sound: { enabled: boolean; volume: number }
}
