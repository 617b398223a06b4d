import { messageOf } from '@zoltpos/pos-core/message-of'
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

type PrintingTill = Pick<Till, 'fiscal' | 'printer' | 'log' | 'events'>

export const comandaPrinter = (
  till: PrintingTill,
  lines: TicketLine[],
  station: StationTarget,
  about: string,
  change?: string,
) => printOrTell(till, kitchenPaper(till, lines), station, about, change)

/**
 * Prints at the station that serves the target, else on the till's own printer. No customer waits for it, but all hear if it
 * fails. False: nothing of it is on paper.
 */
export function printOrTell(
  till: PrintingTill,
  lines: TicketLine[],
  station: StationTarget,
  about: string,
  change?: string,
): Promise<boolean> {
  const missed = (reason: string) => {
    till.log.error(`[comanda] not printed (${station}, ${about}):`, reason)
    till.events.emit('printer:missed', { station, about, reason, ...(change && { change }) })
  }
  return till.printer.printAt(station, lines).then(
    (answer) => {
      if (answer.ok) return true
      missed(answer.reason)
      // Of a line that broke a part may be on paper, and what has begun goes on with the next roll.
      return answer.begun || (answer.reason !== 'paper_end' && answer.reason !== 'cover_open')
    },
    (error) => {
      missed(messageOf(error))
      return true
    },
  )
}
