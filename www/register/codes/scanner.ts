import { replaceText } from '../../keyboard/editing'
import type { TextControl } from '../../keyboard/fields'
import { api } from '../../shell/api'
import { isOnButton, isPageCovered, isTyping } from '../../shell/keys'
import { useAuthStore } from '../../state/auth'
import { useKeys } from '../../ui/use-keys'
import { takePendingQty } from '../cart/adding'
import { registerFlags, useRegisterFlags } from '../flags'
import { report } from '../message'
import { usePosScreenStore } from '../screen'
import { enterCode, linkLoyaltyCard } from './codes'
import { kpAppend, kpBackspace, kpClear, kpEnter, kpQty } from './keypad'

const SCANNER_MS = 60
/** Nobody types as many keys that fast into a field. */
const SHORTEST_SCAN = 6
const SILENT = ['Shift', 'Control', 'Alt', 'Meta', 'CapsLock', 'Dead']

/** Slowly typed, they are commands; in a code, characters like the others. */
const COMMANDS: Record<string, () => void> = {
  '*': kpQty,
  '-': () => useAuthStore.getState().logout(),
  '.': kpClear,
}

let lastKeyAt = Number.NEGATIVE_INFINITY
/** What came quickly into a field, and what stood there before: it may be a reader that types. */
let burst = { text: '', before: '' }

/** Collects a code that is typed anywhere on the page. True: the key is used up. */
export function takeKey(event: KeyboardEvent): boolean {
  const { key, timeStamp } = event
  if (SILENT.includes(key)) return false
  const fast = timeStamp - lastKeyAt < SCANNER_MS
  lastKeyAt = timeStamp
  if (isTyping(event)) return takeFromField(event, fast)
  const { entry } = usePosScreenStore.getState()
  if (key === 'Enter') {
    if (!entry && isOnButton(event)) return false
    void report(kpEnter())
    return true
  }
  if (!fast && Object.hasOwn(COMMANDS, key)) {
    if (key === '*' && !entry) return false
    COMMANDS[key]!()
    return true
  }
  if (key === 'Backspace' && entry) kpBackspace()
  else if (isCodeKey(key)) kpAppend(key)
  else return false
  return true
}

const isCodeKey = (key: string) => /^[a-z\d_.-]$/i.test(key)

/** The field keeps every key until an Enter shows that a reader typed them: then it gets back what it had. */
function takeFromField({ key, target }: KeyboardEvent, fast: boolean): boolean {
  const field = target as TextControl
  if (isCodeKey(key)) {
    if (!fast) burst = { text: '', before: field.value }
    burst.text += key
    return false
  }
  const { text, before } = burst
  burst = { text: '', before: '' }
  if (key !== 'Enter' || !fast || text.length < SHORTEST_SCAN) return false
  replaceText(field, before)
  void report(enterCode(text, takePendingQty()))
  return true
}

/** Barcode readers that type, and whoever types codes by hand; nothing that covers the register lets a key through. */
export function useScannerKeys() {
  const { barcodeOn } = useRegisterFlags()
  const scannerEnabled = usePosScreenStore((screen) => screen.scannerEnabled)
  useKeys(takeKey, { enabled: barcodeOn && scannerEnabled })
}

/** Readers that Windows drives. Answers the function that stops listening. */
export function followReaders(): () => void {
  return api.onOposEvent((event) => {
    if (event.kind !== 'data') return
    const first = (...names: string[]) =>
      names.map((name) => String(event.data[name] ?? '').trim()).find(Boolean)
    if (event.class === 'MSR' && registerFlags().loyaltyOn) {
      const card = first('AccountNumber', 'Track2Data', 'Track1Data')
      if (card) void report(linkLoyaltyCard(card))
    }
    const { dialogs, cloudBusy, closingTicket } = usePosScreenStore.getState()
    if (event.class !== 'Scanner' || isPageCovered() || dialogs.length > 0 || cloudBusy || closingTicket)
      return
    const code = first('ScanDataLabel', 'ScanData')
    if (code) void report(enterCode(code, 1))
  })
}
