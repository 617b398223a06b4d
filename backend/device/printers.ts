/*
 * Answers requests for this machine's printer list by asking the operating system and sending the
 * result back for each request. Windows is asked through PowerShell and answers in JSON; other
 * platforms are asked through lpstat, whose text is cut into one block per printer. Both parsers
 * produce the same shape, with the same numbers for the state. Output that can't be used leads to
 * an empty list, so the request is still answered.
 */
import {
  fetchPrinterScans,
  resolvePrinterScan,
  type SystemPrinter,
} from '@zoltpos/cloud-sync/shop/device-requests'
import type { Till } from '@zoltpos/till/till'
import type { Run } from '../shell/run'

/** Tells the back office which printers this machine has, when somebody there asks. */
export async function answerPrinterScans(
  till: Pick<Till, 'db' | 'clock' | 'cloud'> & { run: Run; host: { platform: NodeJS.Platform } },
) {
  const asked = await fetchPrinterScans(till)
  if (asked.length === 0) return
  // Read only once there is a request, and once for all of them, since starting the commands is
  // the slow part.
  const printers = await systemPrinters(till.run, till.host.platform)
  for (const id of asked) await resolvePrinterScan(till, id, printers)
}

/**
 * The list is passed as an argument, not through a pipe, which would unroll it: a single printer
 * still comes out as an array.
 */
const WINDOWS =
  'ConvertTo-Json -Compress @(Get-CimInstance Win32_Printer | Select-Object Name, Comment, PrinterStatus, Default)'

/** The printers that the operating system knows; none on a tablet, which has no such list. */
async function systemPrinters(run: Run, platform: NodeJS.Platform): Promise<SystemPrinter[]> {
  if (platform === 'win32') {
    const found = await run('powershell', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS], {
      limitMs: 15_000,
    })
    return parseWindowsPrinters(found ?? '')
  }
  // In the system's language the words between the names differ.
  const ask = async (...args: string[]) => (await run('env', ['LC_ALL=C', 'lpstat', ...args])) ?? ''
  return parseLpstat(await ask('-l', '-p'), await ask('-d'))
}

export function parseWindowsPrinters(output: string): SystemPrinter[] {
  try {
    const found: { Name: string; Comment?: string | null; PrinterStatus?: number; Default?: boolean }[] =
      JSON.parse(output)
    return found.map(({ Name, Comment, PrinterStatus, Default }) => ({
      name: Name,
      displayName: Name,
      description: Comment ?? '',
      status: PrinterStatus ?? 0,
      isDefault: Default === true,
    }))
  } catch {
    // Empty output isn't valid JSON and ends here too.
    return []
  }
}

/**
 * The order matters: the position in this list plus 3 is the state that is reported.
 */
const STATES = ['idle', 'printing', 'disabled']

export function parseLpstat(printers: string, defaultLine: string): SystemPrinter[] {
  const preferred = defaultLine.match(/destination: (\S+)/)?.[1]
  // Cuts before each line that starts with "printer " and keeps that line in its block. Anything
  // ahead of the first printer has no name and is filtered out.
  return printers
    .split(/^(?=printer )/m)
    .map((block) => ({ block, name: block.match(/^printer (\S+)/)?.[1] }))
    .filter(({ name }) => name)
    .map(({ block, name = '' }) => {
      const description = block.match(/^\s*Description: (.*)$/m)?.[1]?.trim() ?? ''
      // Only the first line of a block is searched for the state, so a description with the word
      // "disabled" changes nothing. If no known word is there, findIndex gives -1, which is raised
      // to 0 and reported as 3.
      return {
        name,
        displayName: description || name,
        description,
        // As the print system counts them: 3 idle, 4 printing, 5 stopped.
        status:
          3 +
          Math.max(
            0,
            STATES.findIndex((state) => block.split('\n')[0]!.includes(state)),
          ),
        isDefault: name === preferred,
      }
    })
}
