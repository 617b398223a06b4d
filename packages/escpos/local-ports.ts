/*
 * Sends bytes to a printer on a cable or behind a queue of the operating system, and tells whether
 * such a port is there. `writeToPort` and `portAnswers` split the same way: a queue goes by its
 * name, while anything else must first pass `deviceAt`. Windows devices are written directly, and
 * other systems leave that to `dd`. Failures are thrown, with `print_timeout` as the message when
 * the time ran out.
 */
import { constants } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import type { Clock } from '@zoltpos/runtime/clock'
import { within } from '@zoltpos/runtime/within'
import type { EscPosConfig } from '@zoltpos/till/printer'
import { psText, runPowerShell } from './opos/powershell'
import type { Programs } from './program'

const PRINT_MS = 8000
const ASK_MS = 5000

type Port = Pick<EscPosConfig, 'interface' | 'address'>
interface Tools {
  clock: Clock
  programs: Programs
}

/**
 * `printer:Bar` and plain `Bar` both give `Bar`; the prefix may be in any case.
 */
const queueOf = ({ address }: Port) => address.replace(/^printer:/i, '').trim()

/**
 * The device behind an address. It may come from the back office or be mistyped: a ticket must never land in a file,
 * where its lines may be read as commands.
 */
async function deviceAt(address: string, platform: NodeJS.Platform): Promise<string> {
  // Windows ports are judged by name alone: `com3:` becomes `\\.\com3`, a form that ports above
  // COM9 need. Elsewhere the path must exist and be a character device; a missing one fails in
  // `stat` with the system's own error.
  if (platform === 'win32') {
    const [, port] = /^(?:\\\\\.\\)?((?:COM|LPT|USB)\d+):?$/i.exec(address.trim()) ?? []
    if (port) return `\\\\.\\${port}`
  } else if ((await stat(address)).isCharacterDevice()) return address
  throw new Error(`${address}: no printer port`)
}

/** Sends to a printer that isn't on the network; nothing tells whether it came out. */
export async function writeToPort(port: Port, bytes: Uint8Array, { clock, programs }: Tools): Promise<void> {
  if (!port.address) throw new Error('no printer address')
  if (port.interface === 'printer') return sendToQueue(queueOf(port), bytes, programs)
  const device = await deviceAt(port.address, programs.platform)
  if (programs.platform === 'win32') {
    // `within` limits the waiting, not the write itself, which isn't cancelled. An error from the
    // device before the limit is thrown as it is.
    const sent = writeDevice(device, bytes).then(() => true)
    if (!(await within(clock, PRINT_MS, sent))) throw new Error('print_timeout')
    return
  }
  if (port.interface === 'serial') {
    // A line for people changes some of the bytes on their way.
    const named = programs.platform === 'darwin' ? '-f' : '-F'
    // The outcome of `stty` isn't looked at, so the ticket is sent even if the line couldn't be
    // set.
    await programs.run('stty', [named, device, 'raw', '-echo'], { limitMs: ASK_MS })
  }
  // A printer without paper holds whoever writes to it: a program of its own can be ended.
  const { error } = await programs.run('dd', [`of=${device}`, 'conv=notrunc', 'status=none'], {
    input: bytes,
    limitMs: PRINT_MS,
  })
  // A timeout gets the same message as in the Windows branch, so callers needn't know which way
  // was taken; other errors keep their text.
  if (error) throw new Error(error === 'timeout' ? 'print_timeout' : error)
}

async function writeDevice(path: string, bytes: Uint8Array) {
  // Opened for writing without the flag that creates files, so a port that isn't there fails
  // instead of leaving a new file behind.
  const device = await open(path, constants.O_WRONLY)
  try {
    await device.writeFile(bytes)
  } finally {
    await device.close()
  }
}

/**
 * Hands the bytes to the system's spooler as a raw job, so that no driver or filter reshapes the
 * printer commands. The PowerShell script reads its input as text, hence the Base64 on Windows;
 * `lp` takes the bytes as they are. Success means that the queue accepted the job, not that it was
 * printed.
 */
async function sendToQueue(name: string, bytes: Uint8Array, programs: Programs) {
  const { error } =
    programs.platform === 'win32'
      ? await runPowerShell(programs, rawJobScript(name), {
          input: Buffer.from(bytes).toString('base64'),
          limitMs: PRINT_MS,
        })
      : await programs.run('lp', ['-s', '-d', name, '-o', 'raw'], { input: bytes, limitMs: PRINT_MS })
  if (error) throw new Error(error === 'timeout' ? 'print_timeout' : error)
}

/**
 * A missing address rejects, unlike a port that can't be found, which answers false.
 */
export async function portAnswers(port: Port, { programs }: Tools): Promise<boolean> {
  if (!port.address) throw new Error('no printer address')
  if (port.interface !== 'printer') {
    // Nothing is sent to the device: it is only looked up, and a refusal by `deviceAt` counts as
    // false just like a failed `stat`.
    return deviceAt(port.address, programs.platform)
      .then(stat)
      .then(
        () => true,
        () => false,
      )
  }
  const name = queueOf(port)
  // Asks whether the system knows the queue. The answer doesn't tell whether the printer behind it
  // is switched on or has paper.
  const { error } =
    programs.platform === 'win32'
      ? await runPowerShell(programs, `Get-Printer -Name ${psText(name)} -ErrorAction Stop`, {
          limitMs: ASK_MS,
        })
      : await programs.run('lpstat', ['-p', name], { limitMs: ASK_MS })
  return error === null
}

/** Windows offers raw jobs to programs only, not to its command line. */
const rawJobScript = (name: string) => `$ErrorActionPreference = 'Stop'
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
public static class RawJob {
  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  public struct Info { public string Name; public string File; public string Type; }
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool OpenPrinter(string name, out IntPtr printer, IntPtr defaults);
  [DllImport("winspool.drv", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern int StartDocPrinter(IntPtr printer, int level, ref Info info);
  [DllImport("winspool.drv", SetLastError = true)]
  static extern bool WritePrinter(IntPtr printer, byte[] bytes, int count, out int written);
  [DllImport("winspool.drv")] static extern bool EndDocPrinter(IntPtr printer);
  [DllImport("winspool.drv")] static extern bool ClosePrinter(IntPtr printer);
  public static void Send(string name, byte[] bytes) {
    IntPtr printer;
    if (!OpenPrinter(name, out printer, IntPtr.Zero)) throw new Exception("OpenPrinter=" + Marshal.GetLastWin32Error());
    try {
      Info info = new Info { Name = "ZoltPOS", Type = "RAW" };
      if (StartDocPrinter(printer, 1, ref info) == 0) throw new Exception("StartDocPrinter=" + Marshal.GetLastWin32Error());
      int written;
      bool sent = WritePrinter(printer, bytes, bytes.Length, out written);
      int code = Marshal.GetLastWin32Error();
      EndDocPrinter(printer);
      if (!sent || written != bytes.Length) throw new Exception("WritePrinter=" + code);
    } finally { ClosePrinter(printer); }
  }
}
'@
[RawJob]::Send(${psText(name)}, [Convert]::FromBase64String([Console]::In.ReadToEnd()))
`
