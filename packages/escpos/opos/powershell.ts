import type { ProgramEnd, Programs } from '../program'

const ARGUMENTS = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-EncodedCommand']
/** What Windows takes as one command line, with room for the program's name. */
const LONGEST_COMMAND = 32_000

const encodePs = (script: string) => Buffer.from(script, 'utf16le').toString('base64')
const b64utf8 = (text: string) => Buffer.from(text, 'utf8').toString('base64')

/** A text as an expression that holds none of its letters, so that nothing in it can act as code. */
export const psText = (text: string) =>
  `([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${b64utf8(text)}')))`

export const psArguments = (script: string) => [...ARGUMENTS, encodePs(script)]

export function runPowerShell(
  { run }: Programs,
  script: string,
  options: { limitMs: number; input?: string },
): Promise<ProgramEnd> {
  const args = psArguments(script)
  if (args.at(-1)!.length < LONGEST_COMMAND || options.input) return run('powershell.exe', args, options)
  const fromInput =
    'Invoke-Expression ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String([Console]::In.ReadToEnd())))'
  return run('powershell.exe', psArguments(fromInput), { ...options, input: b64utf8(script) })
}
