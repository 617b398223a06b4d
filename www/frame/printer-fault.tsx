/*
 * Puts the first fault in the queue of the printer health store before the cashier as an alert
 * that covers the screen. The outer component decides whether there is one to show; the inner one
 * takes the focus and the keys and dismisses it. A card payment only hides the alert: the fault
 * stays queued and appears once the hold is gone.
 */
import { TriangleAlert } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { endsCode } from '../shell/keys'
import { hasPaymentTerminalHold, useIdleHoldStore } from '../state/idle-holds'
import { printerDisplayName, usePrinterHealthStore } from '../state/printer-health'
import { Layer } from '../ui/layer'
import { Unasked, useUnread } from '../ui/unasked'
import { useKeys } from '../ui/use-keys'

/** Tells the cashier of a printer fault, once and over everything else, but never during a card payment. */
export function PrinterHealthChip() {
  const fault = usePrinterHealthStore((state) => state.queue[0])
  const paying = useIdleHoldStore((state) => hasPaymentTerminalHold(state.holds))
  if (!fault || paying) return null
  // The key joins printer and fault, so the next announcement mounts afresh and is unread again,
  // instead of taking over the state of the one before.
  return (
    <Unasked key={`${fault.key} ${fault.fault}`}>
      <Layer
        on="printerFault"
        className="inset-0 flex animate-fade items-center justify-center bg-shade/60 p-4"
      >
        <Announcement printer={fault} />
      </Layer>
    </Unasked>
  )
}

/**
 * Taken from the store itself, so that it follows the shape of the queue.
 */
type Fault = ReturnType<typeof usePrinterHealthStore.getState>['queue'][number]

function Announcement({ printer }: { printer: Fault }) {
  const { t } = useTranslation()
  const dismiss = usePrinterHealthStore((state) => state.dismiss)
  const button = useRef<HTMLButtonElement>(null)

  const unread = useUnread()
  // The box is inert while unread, and an inert button can't take the focus. So the focus waits
  // for the change, and the timer is dropped if the alert goes first.
  useEffect(() => {
    if (unread) return
    const timer = setTimeout(() => button.current?.focus(), 30)
    return () => clearTimeout(timer)
  }, [unread])
  useKeys(
    (event) => {
      // Other keys return nothing from here. An Enter or Escape for which endsCode holds doesn't
      // dismiss the alert, but returns true all the same.
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      if (!endsCode(event)) dismiss()
      return true
    },
    { covers: true },
  )

  return (
    <div
      inert={unread}
      role="alertdialog"
      aria-modal
      aria-labelledby="printer-fault"
      className="flex w-full max-w-lg animate-rise flex-col items-center gap-3 rounded-2xl bg-[#ef4444] p-8 text-center text-[#450a0a] shadow-lg"
    >
      <TriangleAlert className="size-14" />
      <h2 id="printer-fault" className="text-2xl font-bold">
        {t(`pos.printer_health.title_${printer.fault}`)}
      </h2>
      <p className="font-semibold">
        {printer.name
          ? t('pos.printer_health.printer_label', { name: printer.name })
          : printerDisplayName(t, printer)}
      </p>
      <p className="whitespace-pre-line text-base">{t(`pos.printer_health.action_${printer.fault}`)}</p>
      <button
        ref={button}
        type="button"
        onClick={dismiss}
        className="mt-3 min-h-14 w-full rounded-xl bg-[#450a0a] text-lg font-bold text-white outline-white"
      >
        {t('pos.printer_health.ok')}
      </button>
    </div>
  )
}
