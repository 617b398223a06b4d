import './retail.css'
import { isTyping } from '../../shell/keys'
import { useAppStore } from '../../state/appearance'
import { useKeys } from '../../ui/use-keys'
import { usePosScreenStore } from '../screen'
import { askPendingQty } from './departments'
import { RetailCart } from './retail-cart'
import { RetailTiles } from './retail-tiles'

/** The register of a shop: a till roll, and large keys for departments. */
export default function RetailLayout() {
  const theme = useAppStore((state) => state.appearance.retailTheme)
  useKeys((event) => {
    // Typed digits are the quantity: nobody is asked again.
    if (event.key !== '*' || isTyping(event) || usePosScreenStore.getState().entry) return
    void askPendingQty()
    return true
  })
  return (
    <div className="retail-ui flex h-full" data-theme-variant={theme}>
      <RetailCart />
      <RetailTiles />
    </div>
  )
}
