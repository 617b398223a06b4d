import { forCooks } from '@zoltpos/pos-core/for-cooks'
import type { LineFields } from '@zoltpos/pos-core/line-fields'
import type { Till } from '@zoltpos/till/till'
import type { LineStatus } from '../orders/bill/order'
import { linesOfOrder, stationFinder } from './lines'
import { printComandaChange, printNoteChange } from './print'
import { scheduleKdsPush } from './push'

// What is said of dishes after they were sent: their cooks hear how they are wanted now, and make none for it.

interface Known extends Partial<LineFields> {
  status: LineStatus
}

/** Being made, or waiting to be served: somebody can still do something about it. */
const isWithCooks = ({ status }: Pick<Known, 'status'>) => status !== 'pending' && status !== 'served'

/** Whether the cooks have to hear that a line says something else than before. */
export const isNewsToCooks = (before: Known, now: Partial<LineFields>): boolean =>
  isWithCooks(before) && forCooks(now).notes?.trim() !== forCooks(before).notes?.trim()

export function tellChangedLines(till: Till, orderId: string, lineIds: readonly string[]) {
  if (!lineIds.length) return
  scheduleKdsPush(till, orderId)
  printComandaChange(till, orderId, lineIds)
}

export function tellChangedNote(till: Till, orderId: string) {
  const lines = linesOfOrder(till.db, orderId)
  const stations = lines.filter(isWithCooks).map(stationFinder(till.db, lines))
  if (!stations.length) return
  scheduleKdsPush(till, orderId)
  printNoteChange(till, orderId, stations)
}
