import type { StationTarget } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

/** What the law wants on paper that is no receipt stands above the last cut. */
export function kitchenPaper({ fiscal }: Pick<Till, 'fiscal'>, lines: TicketLine[]): TicketLine[] {
  const mention = fiscal.belgian.notValidMention()
  if (!mention.length) return lines
  const cut = lines.findLastIndex((line) => line.kind === 'cut')
  const end = cut < 0 ? lines.length : cut
  const proForma: TicketLine = { kind: 'text', text: 'PRO FORMA', align: 'C', bold: true }
  return [...lines.slice(0, end), proForma, ...mention, ...lines.slice(end)]
}

/** Prints at the station that serves the target, else on the till's own printer. Nobody waits for it. */
export function comandaPrinter(
  till: Pick<Till, 'fiscal' | 'printer' | 'log'>,
  lines: TicketLine[],
  target: StationTarget,
) {
  till.printer
    .printAt(target, kitchenPaper(till, lines))
    .catch((error) => till.log.warn('[comanda] print failed:', error))
}
