/*
 * Draws a placeholder for screen fields that are set but have no dialog yet, and loads the
 * settings dialog on demand. The screen store alone decides what is open, and closing means
 * resetting the field there.
 */
import { lazy, Suspense } from 'react'
import { useTranslation } from 'react-i18next'
import { Dialog } from '../../ui/dialog'
import { NotBuilt } from '../../ui/not-built'
import { createPosScreenState, type PosScreenState, usePosScreenStore } from '../screen'

/**
 * React's lazy expects a default export, so the named one is wrapped. The module is loaded when
 * the settings are first opened.
 */
const PosSettingsModal = lazy(() =>
  import('../../settings/pos-settings').then(({ PosSettingsModal }) => ({ default: PosSettingsModal })),
)

/** Dialogs that have their field, and nothing to draw yet. */
const LATER = {
  pickingCustomer: 'customer',
  editingDiscount: 'order discount',
  editingNotes: 'order notes',
  editingGuests: 'guests',
  showTransfer: 'table transfer',
  resendConfirm: 'kitchen resend',
  showSplit: 'split bill',
  quickAmount: 'free amount',
  creatingGiftCard: 'gift card sale',
  redeemingGiftCard: 'gift card payment',
  redeemingLoyalty: 'loyalty points',
  couponEntryOpen: 'coupon',
  holdsOpen: 'held tickets',
  oldTicketOpen: 'past tickets',
  specialOpen: 'special functions',
} satisfies Partial<Record<keyof PosScreenState, string>>

type LaterField = keyof typeof LATER

/**
 * Takes the value from a fresh screen state, because the fields differ in type and not all of them
 * can be closed with false.
 */
const close = (field: keyof PosScreenState) =>
  usePosScreenStore.setState({ [field]: createPosScreenState()[field] })

export function LaterDialogs() {
  const { t } = useTranslation()
  // Shows one placeholder at a time: if several fields are set, the first in the order of LATER
  // wins.
  const open = usePosScreenStore((screen) =>
    (Object.keys(LATER) as LaterField[]).find((field) => screen[field]),
  )
  const settings = usePosScreenStore((screen) => screen.posSettingsTab)
  return (
    <>
      {open && (
        <Dialog title="" closeLabel={t('common.close')} onClose={() => close(open)}>
          <NotBuilt name={LATER[open]} />
        </Dialog>
      )}
      {settings && (
        <Suspense fallback={null}>
          <PosSettingsModal onClose={() => close('posSettingsTab')} />
        </Suspense>
      )}
    </>
  )
}
