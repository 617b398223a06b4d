/*
 * Shows the page of the register: the retail layout when its flag is on, else the catalogue beside
 * the cart, with the dialogs over either. Entering the visit, preparing the dialogs, the scanner
 * and the payment link are set up as hooks around that choice, so they work the same in both.
 */
import { Suspense, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { lazyPage } from '../ui/lazy-page'
import { LoadingScreen } from '../ui/loading-screen'
import { useCartStore } from './cart/cart'
import { CartPanel } from './cart-panel/cart-panel'
import { CataloguePanel } from './catalogue-panel/catalogue-panel'
import { useScannerKeys } from './codes/scanner'
import { prepareDialogs, RegisterDialogs } from './dialogs/dialogs'
import { useRegisterFlags } from './flags'
import { report } from './message'
import { openPayment } from './order'
import { keepOrderOverReload } from './page-reload'
import { enter, prepareVisit } from './visit'

const RetailLayout = lazyPage(() => import('./retail/retail-layout'))

// Runs once when the module is loaded, not per mount, so the `pagehide` listener isn't added again
// on each visit.
keepOrderOverReload()

/** The page on which a sale is rung up. */
export default function PosScreen() {
  // Before anything below reads the state of the visit before.
  useState(prepareVisit)
  const navigate = useNavigate()
  // Lets the effect below run once per mount and still call the latest `navigate`.
  const go = useEffectEvent((path: string) => void navigate(path))
  useEffect(() => enter((path) => go(path)), [])
  useEffect(() => void prepareDialogs(), [])
  usePaymentLink()
  useScannerKeys()
  const { retailOn } = useRegisterFlags()
  return (
    <>
      {retailOn ? (
        <Suspense fallback={<LoadingScreen />}>
          <RetailLayout />
        </Suspense>
      ) : (
        <div className="flex h-full">
          <CataloguePanel />
          <CartPanel />
        </div>
      )}
      <RegisterDialogs />
    </>
  )
}

/** "/pos?pay=1&media=…": another page sends an order straight to its payment. */
function usePaymentLink() {
  const [query, setQuery] = useSearchParams()
  // The effect can run again before the query is cleared; this keeps the payment from being opened
  // twice.
  const handled = useRef(false)
  const ready = useCartStore((cart) => Boolean(cart.orderId) && cart.items.length > 0)
  useEffect(() => {
    if (query.get('pay') !== '1' || !ready || handled.current) return
    handled.current = true
    void report(openPayment(query.get('media') ?? undefined))
    setQuery({}, { replace: true })
  }, [query, setQuery, ready])
}
