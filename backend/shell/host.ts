import type { SecureStorage } from '@zoltpos/local-db/vault'
import type { InputLayer } from '@zoltpos/remote-assistance/input'
import type { Profile } from './profile'

/** What the main process needs of an application shell, on the desktop and on the tablet. */
export interface Host {
  platform: NodeJS.Platform
  /** False in a development run. */
  packaged: boolean
  version: string
  locale: string
  dataDir: string
  /** Where the system's user looks for files. */
  documentsDir: string
  secureStorage: SecureStorage
  openWindow(options: WindowOptions): Promise<HostWindow>
  /** A page that nobody sees and that may film the primary screen. Null where there is nothing to film. */
  openScreenPage(page: ScreenPage): Promise<HostWindow | null>
  /** Acts in the till's own window, as somebody in front of it would; null while there is none. */
  input(): InputLayer | null
  onAllWindowsClosed(closed: () => void): void
  /** Somebody started the till once more; the command line of that start. */
  onSecondStart(heard: (args: string[]) => void): void
  displays(): Promise<Display[]>
  onDisplaysChanged(changed: () => void): void
  /** The number of the button that was pressed. */
  ask(box: MessageBox): Promise<number>
  showError(title: string, text: string): Promise<void>
  /** Shows an address in the system's own browser; false when there is none. */
  openExternal(url: string): Promise<boolean>
  /** Opens a file with the system's own program for it. What went wrong, or an empty text. */
  openPath(file: string): Promise<string>
  /** Makes the system open the till for links of this scheme. */
  registerScheme(scheme: string): Promise<void>
  /** Windows only. */
  startAtLogin(on: boolean): Promise<void>
  keepAwake(): void
  processMetrics(): Promise<ProcessMetric[]>
  /** Seconds since somebody touched the till, or null when nothing tells. */
  idleSeconds(): number | null
  beforeQuit(hook: () => void): void
  quit(): void
  exit(code: number): void
  /** Starts the till anew once it has ended. */
  relaunch(): void
}

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface Display {
  id: number
  bounds: Rect
  primary: boolean
}

export interface WindowOptions {
  url: string
  title: string
  /** Whose cookies and storage it shares; without one nothing is kept. */
  profile?: Profile
  bounds?: Rect
  fullScreen?: boolean
  /** An address that the page may not go to is handed to `refused` and stays unopened. */
  allows(url: string): boolean
  refused?(url: string): void
}

export interface ScreenPage {
  url: string
  allows(url: string): boolean
  /** The page has died, and doesn't come back. */
  gone(): void
}

export interface HostWindow {
  isOpen(): boolean
  moveTo(bounds: Rect): Promise<void>
  focus(): Promise<void>
  close(): Promise<void>
  onClosed(closed: () => void): void
}

export interface MessageBox {
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that the Enter key presses. */
  preset: number
  /** The answer when the box is closed without a choice, and where none can be shown. */
  cancel: number
}

export interface ProcessMetric {
  type: string
  memoryKb: number
  cpuPercent: number
}
