import { useEffect } from 'react'
import { replaceText } from '../../keyboard/editing'
import type { TextControl } from '../../keyboard/fields'
import { api } from '../../shell/api'
import { isOnButton, isPageCovered, isTyping, listenForKeys } from '../../shell/keys'
import { useAuthStore } from '../../state/auth'
import { useSupervisorStore } from '../../state/supervisor'
import { useKeys } from '../../ui/use-keys'
import { registerFlags, useRegisterFlags } from '../flags'
import { report } from '../message'
import { usePosScreenStore } from '../screen'
import { linkLoyaltyCard, scanCode } from './codes'
import { kpAppend, kpBackspace, kpClear, kpEnter, kpQty } from './keypad'

const SCANNER_MS = 60
/** Nobody types as many keys that fast. */
const SHORTEST_SCAN = 6
/** What was typed before a pause belongs to something else: a reader may falter, but never that long. */
const PAUSE_MS = 500
const SILENT = ['Shift', 'Control', 'Alt', 'Meta', 'CapsLock', 'Dead']

/** Slowly typed, they are commands; in a code, characters like the others. */
const COMMANDS: Record<string, () => void> = {
  '*': kpQty,
  '-': () => useAuthStore.getState().logout(),
  '.': kpClear,
}

const typed = {
  at: Number.NEGATIVE_INFINITY,
  fast: false,
  /** Since the last pause. */
  text: '',
  /** As fast as only a reader is, and what stood in the field before. */
  burst: '',
  before: '',
}

/** Hears every key first, wherever it goes: what a reader types is a code, no amount and no answer. */
function hearReader(event: KeyboardEvent): boolean {
  const { key, timeStamp, target } = event
  if (SILENT.includes(key)) return false
  const pause = timeStamp - typed.at
  typed.at = timeStamp
  typed.fast = pause < SCANNER_MS
  const field = isTyping(event) ? (target as TextControl) : null
  if (pause >= PAUSE_MS) typed.text = ''
  if (!typed.fast) Object.assign(typed, { burst: '', before: field?.value ?? '' })
  if (isCodeKey(key)) {
    typed.text += key
    typed.burst += key
    return false
  }
  if (key.length === 1 && typed.fast) return false
  const { text, burst, before } = typed
  Object.assign(typed, { text: '', burst: '' })
  // Nobody types anything over a paid sale, so there a code may come as slowly as on the register itself.
  const free = !field && (!isPageCovered() || usePosScreenStore.getState().dialogs.at(-1)?.name === 'receipt')
  const code = free ? text : burst
  if (key !== 'Enter' || (isPageCovered() ? code : burst).length < SHORTEST_SCAN) return false
  // A field that asks for a code has it now, and so has a supervisor's question.
  if (isPageCovered() && (useSupervisorStore.getState().pending || (field && !takesNoCode(field))))
    return false
  if (field) replaceText(field, before)
  usePosScreenStore.setState({ entry: '' })
  void report(scanCode(code, code !== burst))
  // What lies over the register still has to forget the digits that it heard.
  return field !== null || free
}

const isCodeKey = (key: string) => /^[a-z\d_.-]$/i.test(key)

/** Amounts, notes and addresses: a code that is typed there is sold to nobody. */
const takesNoCode = ({ dataset, inputMode, type }: TextControl) =>
  type === 'textarea' || type === 'email' || (dataset.vkInputmode ?? inputMode) === 'decimal'

/** Collects a code that somebody types on the page. True: the key is used up. */
function takeKey(event: KeyboardEvent): boolean {
  const { key } = event
  if (SILENT.includes(key) || isTyping(event)) return false
  const { entry } = usePosScreenStore.getState()
  if (key === 'Enter') {
    if (!entry && isOnButton(event)) return false
    void report(kpEnter())
    return true
  }
  if (!typed.fast && Object.hasOwn(COMMANDS, key)) {
    if (key === '*' && !entry) return false
    COMMANDS[key]!()
    return true
  }
  if (key === 'Backspace' && entry) kpBackspace()
  else if (isCodeKey(key)) kpAppend(key)
  else return false
  return true
}

/** Barcode readers that type, and whoever types codes by hand. */
export function useScannerKeys() {
  const { barcodeOn } = useRegisterFlags()
  const scannerEnabled = usePosScreenStore((screen) => screen.scannerEnabled)
  const enabled = barcodeOn && scannerEnabled
  useKeys(takeKey, { enabled })
  useEffect(() => {
    if (enabled) return listenForKeys(hearReader, { level: Number.POSITIVE_INFINITY })
  }, [enabled])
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
    const code = event.class === 'Scanner' && first('ScanDataLabel', 'ScanData')
    if (code) void report(scanCode(code))
  })
}
