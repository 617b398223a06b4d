/** What the main process needs of an application shell, on the desktop and on the tablet. */
export interface Host {
  kind: 'desktop' | 'tablet'
  platform: NodeJS.Platform
  /** False in a development run. */
  packaged: boolean
  version: string
  locale: string
  dataDir: string
  secureStorage: SecureStorage
  /** False when this till already runs; the running one gets the command line. */
  claimSingleInstance(onSecond: (args: string[]) => void): Promise<boolean>
  openWindow(options: WindowOptions): Promise<HostWindow>
  displays(): Promise<Display[]>
  onDisplaysChanged(changed: () => void): void
  /** The number of the button that was pressed. */
  ask(box: MessageBox): Promise<number>
  showError(title: string, text: string): Promise<void>
  openExternal(url: string): void
  keepAwake(): void
  processMetrics(): Promise<ProcessMetric[]>
  /** Seconds since somebody touched the machine, or null when nothing tells. */
  idleSeconds(): number | null
  beforeQuit(hook: () => void): void
  quit(): void
  exit(code: number): void
  relaunch(): void
}

export interface SecureStorage {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Buffer
  decryptString(sealed: Buffer): string
  getSelectedStorageBackend?(): string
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
  /** Windows with the same name share cookies and storage. */
  profile: string
  bounds?: Rect
  fullScreen?: boolean
  /** An address that the page may not go to is handed to `refused` and stays unopened. */
  allows(url: string): boolean
  refused?(url: string): void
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
  /** The answer when the box is closed without a choice, and where none can be shown. */
  cancel: number
}

export interface ProcessMetric {
  type: string
  memoryKb: number
  cpuPercent: number
}
