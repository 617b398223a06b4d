import { insertBeforeCut } from '@zoltpos/receipt/template'
import type { StationTarget } from '@zoltpos/till/printer'
import type { TicketLine } from '@zoltpos/till/ticket-line'
import type { Till } from '@zoltpos/till/till'

/** Adds what the law wants to read on paper that is no receipt. */
export function kitchenPaper({ fiscal }: Pick<Till, 'fiscal'>, lines: TicketLine[]): TicketLine[] {
  const mention = fiscal.belgian.notValidMention()
  if (!mention.length) return lines
  return insertBeforeCut(lines, [{ kind: 'text', text: 'PRO FORMA', align: 'C', bold: true }, ...mention])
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
