import { useEffect } from 'react'
import { replaceText } from '../../keyboard/editing'
import type { TextControl } from '../../keyboard/fields'
import { api } from '../../shell/api'
import {
  endsCode,
  isOnButton,
  isPageCovered,
  isTyping,
  isTypingAmount,
  listenForKeys,
  PAUSE_MS,
  SCANNED_KEYS,
  SCANNER_MS,
  SILENT_KEYS,
} from '../../shell/keys'
import { useAuthStore } from '../../state/auth'
import { useSupervisorStore } from '../../state/supervisor'
import { useKeys } from '../../ui/use-keys'
import { registerFlags, useRegisterFlags } from '../flags'
import { report } from '../message'
import { usePosScreenStore } from '../screen'
import { linkLoyaltyCard, scanCode } from './codes'
import { kpAppend, kpBackspace, kpClear, kpEnter, kpQty } from './keypad'

/** Slowly typed, they are commands; in a code, characters like the others. */
const COMMANDS: Record<string, () => void> = {
  '*': kpQty,
  '-': () => useAuthStore.getState().logout(),
  '.': kpClear,
}

const typed = {
  at: Number.NEGATIVE_INFINITY,
  fast: false,
  /** Since the last pause, and what stood in the field before. */
  text: '',
  beforeText: '',
  /** The same for what came as fast as only a reader is. */
  burst: '',
  beforeBurst: '',
}

/** Hears every key first, wherever it goes: what a reader types is a code, no amount and no answer. */
function hearReader(event: KeyboardEvent): boolean {
  const { key, timeStamp, target } = event
  if (SILENT_KEYS.includes(key)) return false
  const pause = timeStamp - typed.at
  typed.at = timeStamp
  typed.fast = pause < SCANNER_MS
  const field = isTyping(event) ? (target as TextControl) : null
  const value = field?.value ?? ''
  if (pause >= PAUSE_MS || !typed.text) Object.assign(typed, { text: '', beforeText: value })
  if (!typed.fast) Object.assign(typed, { burst: '', beforeBurst: value })
  if (isCodeKey(key)) {
    typed.text += key
    typed.burst += key
    return false
  }
  if (key.length === 1 && typed.fast) return false
  const { text, beforeText, burst, beforeBurst } = typed
  Object.assign(typed, { text: '', burst: '' })
  if (key !== 'Enter') return false
  const covered = isPageCovered()
  const onPage = !field && !covered
  // Nobody types anything over a paid sale, so there a code may come as slowly as on the register itself.
  const paid = !field && usePosScreenStore.getState().dialogs.at(-1)?.name === 'receipt'
  // In a text only speed tells a code from a name.
  const inText = field !== null && !isTypingAmount(event)
  const [code, before] = inText ? [burst, beforeBurst] : [text, beforeText]
  const isRead = paid || (onPage || inText ? burst.length >= SCANNED_KEYS : endsCode(event))
  if (!isRead || code.length < SCANNED_KEYS) return false
  // A field that asks for a code has it now, and so has a supervisor's question.
  if (covered && (useSupervisorStore.getState().pending || (inText && !takesNoCode(field)))) return false
  if (field) replaceText(field, before)
  usePosScreenStore.setState({ entry: '' })
  void report(scanCode(code, code !== burst))
  // What lies over the register still has to forget the digits that it heard.
  return field !== null || onPage || paid
}

const isCodeKey = (key: string) => /^[a-z\d_.-]$/i.test(key)

/** Notes and addresses: a code that is typed there is sold to nobody. */
const takesNoCode = ({ type }: TextControl) => type === 'textarea' || type === 'email'

/** Collects a code that somebody types on the page. True: the key is used up. */
function takeKey(event: KeyboardEvent): boolean {
  const { key } = event
  if (SILENT_KEYS.includes(key) || isTyping(event)) return false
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
