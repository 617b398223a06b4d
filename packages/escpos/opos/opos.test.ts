import type { TicketLine } from '@zoltpos/till/ticket-line'
import { expect, test } from 'vitest'
import type { PrinterTools } from '../adapter'
import type { ProgramEnd, Programs } from '../program'
import { detectDevices, oposExec } from './devices'
import { startListener } from './listeners'
import { oposPrinter, ticketBody } from './opos-printer'

/** Windows, as far as the till sees it: one answer for every script, and the scripts that it was given. */
function windows(end: Partial<ProgramEnd> = {}, platform: NodeJS.Platform = 'win32') {
  const scripts: string[] = []
  // The script is the last argument, as Base64 of UTF-16LE, which is what PowerShell takes as an
  // encoded command. Texts inside it are Base64 once more, so each of those expressions is
  // replaced by its JSON string for the tests to compare.
  const read = (args: readonly string[]) =>
    Buffer.from(args.at(-1)!, 'base64')
      .toString('utf16le')
      .replace(
        /\(\[Text\.Encoding\]::UTF8\.GetString\(\[Convert\]::FromBase64String\('([^']*)'\)\)\)/g,
        (_, text) => JSON.stringify(Buffer.from(text, 'base64').toString()),
      )
  // Replaced when a listener starts. The say returned below looks this variable up at each call,
  // so it reaches a listener that started after windows returned.
  let say = (_line: string) => {}
  const programs: Programs = {
    platform,
    run: async (_program, args) => {
      scripts.push(read(args))
      // The given end overrides these values, so a test names only what differs from success.
      return { output: 'OPOS_OK\r\n', error: null, ...end }
    },
    listen: (_program, args, heard) => {
      scripts.push(read(args))
      say = heard
      return () => {}
    },
  }
  const printer = oposPrinter({ deviceClass: 'POSPrinter', deviceName: 'Küche' }, {
    programs,
  } as PrinterTools)
  return { programs, printer, scripts, say: (line: string) => say(line) }
}

const exec = (programs: Programs, operation: string, args = {}) =>
  oposExec(programs, (deviceClass) => `my ${deviceClass}`, operation, args)

test('what comes from outside reaches a script as text, never as code', async () => {
  const { printer, scripts, programs } = windows()
  await printer.printReceipt([{ kind: 'text', text: `'); Remove-Item C:\\ #` }])
  await exec(programs, 'display:text', { line1: '$(calc)' })
  // Not a number as a whole, so the lower limit of 1000 is expected, neither 9000 nor the default
  // of 8000.
  await exec(programs, 'scale:read', { timeoutMs: '9000; calc' })
  await exec(programs, 'coin:dispense', { amount: '2.99' })
  // Raw, because the expected text is JSON: a doubled backslash, and the line break as a backslash
  // and an n.
  expect(scripts[0]).toContain(String.raw`$o.PrintNormal(2, "'); Remove-Item C:\\ #\n")`)
  expect(scripts[0]).toContain('$o.Open("Küche")')
  expect(scripts[1]).toContain('$o.DisplayTextAt(0, 0, "$(calc)", 0)')
  expect(scripts[1]).not.toContain('DisplayTextAt(1')
  expect(scripts[2]).toContain('$o.ReadWeight([ref]$weight, 1000)')
  expect(scripts[3]).toContain('$o.DispenseChange(2)')
})

test('a ticket is as few calls as it can be', () => {
  const text = (text: string): TicketLine => ({ kind: 'text', text })
  // The image has no call in ticketBody and so doesn't break up the text: "Conto" and "b" must
  // arrive in one PrintNormal.
  const lines: TicketLine[] = [
    { ...text('Conto'), kind: 'text', align: 'C', bold: true, size: 'large' } as TicketLine,
    { kind: 'image', base64: '' },
    text('b'),
    { kind: 'cut' },
  ]
  // Splitting at line breaks gives whole calls, since the breaks within the text are hidden in its
  // Base64.
  const calls = ticketBody(lines).split('\n')
  // The first cut is the ticket's own, the second is the one that ticketBody adds at the end.
  expect(calls.map((call) => call.match(/\$o\.(\w+)/)?.[1])).toEqual(['PrintNormal', 'CutPaper', 'CutPaper'])
  // The first quoted run is the text; the name 'PrintNormal' for Check comes after it.
  const printed = Buffer.from(calls[0]!.match(/'([\w+/=]+)'/)![1]!, 'base64').toString()
  expect(printed).toBe('\u001b|cA\u001b|bC\u001b|3CConto\nb\n')
})

test.each<[string, Partial<ProgramEnd>, object]>([
  ['printed', {}, { ok: true }],
  [
    'busy',
    { output: 'OPOS_ERR:ClaimDevice=106\r\n', error: 'exit 1' },
    { ok: false, message: 'ClaimDevice=106' },
  ],
  [
    'out of paper, and says so itself',
    { output: 'OPOS_ERR:PrintNormal=114 ext=203\r\n', error: 'exit 1' },
    { ok: false, message: 'PrintNormal=114 ext=203', answered: true },
  ],
  ['hanging', { output: '', error: 'timeout' }, { ok: false, message: 'timeout' }],
  ['silent', { output: '' }, { ok: false, message: 'OPOS échec inconnu' }],
])('a printer that is %s', async (_name, end, answer) => {
  // reset stands for all the methods here, since they share run. toMatchObject compares only the
  // listed fields, so the busy row doesn't prove that answered is absent.
  expect(await windows(end).printer.reset()).toMatchObject(answer)
})

test('a scale answers with a weight', async () => {
  // Holds both marks, as a successful reading does, to show that the data wins over the bare OK.
  const { programs } = windows({ output: 'OPOS_DATA:{"weight":1250,"unit":2}\r\nOPOS_OK' })
  expect(await exec(programs, 'scale:read')).toEqual({ ok: true, data: { weight: 1250, unit: 2 } })
  expect(await exec(programs, 'toString')).toEqual({
    ok: false,
    message: 'Opération OPOS inconnue: toString',
  })
})

test('what Windows knows of devices is a list for each class', async () => {
  // One class for each form the JSON can take: a bare name, a list and null.
  const { programs } = windows({ output: '{"Scanner":"USB","Scale":["A","B"],"MSR":null}' })
  expect(await detectDevices(programs)).toEqual({ Scanner: ['USB'], Scale: ['A', 'B'], MSR: [] })
})

test('a scanner’s code is handed on; what else its script says is not', () => {
  const { programs, say } = windows()
  const events: unknown[] = []
  startListener(programs, 'Scanner', 'USB', (event) => events.push(event))
  // The first line has no event mark and the second is broken JSON, so only the third gets
  // through. It names no class; the expected one comes from the argument of startListener.
  for (const line of [
    'OPOS_READY',
    'OPOS_EVT:{"class":',
    'OPOS_EVT:{"kind":"data","data":{"ScanData":"42"}}',
  ])
    say(line)
  expect(events).toEqual([{ class: 'Scanner', kind: 'data', data: { ScanData: '42' } }])
})

test('elsewhere than on Windows nothing is run', async () => {
  const { programs, printer, scripts } = windows({}, 'linux')
  expect(await printer.status()).toMatchObject({ ok: false, reason: 'opos_windows_only' })
  expect(await exec(programs, 'drawer:open')).toMatchObject({ ok: false })
  expect(await detectDevices(programs)).toEqual({})
  // Both run and listen record their script, so an empty list proves that neither was called.
  expect(scripts).toEqual([])
})
