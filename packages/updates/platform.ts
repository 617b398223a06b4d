/** What an update needs of the machine. Tests put a small object in its place. */
export interface UpdatePlatform {
  os: NodeJS.Platform
  arch: string
  /** The application's own version; empty when it can't be read. */
  appVersion: string
  /** Name of the application's program, without its folder. */
  appExe: string
  pid: number
  dataDir: string
  /** Where downloads are kept, and the only places from which one is installed. */
  tempDir: string
  systemTempDir: string
  /** Starts a program that lives on when the till ends. Its process id; rejects when it doesn't start. */
  start(program: string, args: string[], options?: { hidden?: boolean }): Promise<number>
  /** Hands a file to the system's installer. What went wrong, or an empty text. */
  open(file: string): Promise<string>
  /** False while a card terminal, a fiscal device or a screen waits for an answer. */
  quiet(): boolean
  quit(): void
}
