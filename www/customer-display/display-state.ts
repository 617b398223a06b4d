import { create } from 'zustand'
import { api } from '../shell/api'

interface DisplayLine {
  product_name: string
  qty: number
  unit_price: number
  promo?: string | null
}

export interface ProductInfo {
  id?: string
  name: string
  image_url?: string | null
  description?: string | null
  ingredients?: string | null
  allergens?: string | null
  nutriscore?: string | null
  is_food?: boolean
  price?: number | null
}

/** Everything that tills have said of the sale so far. */
export interface Shown {
  mode: string
  business_name?: string
  veille?: boolean
  idle_media_type?: 'logo' | 'image' | 'video' | 'gallery'
  idle_media_base64?: string | null
  idle_gallery?: string[] | null
  idle_gallery_interval?: number
  logo_base64?: string | null
  show_logo?: boolean
  accent?: string
  theme?: string
  lang?: string
  welcome_message?: string | null
  footer_text?: string | null
  customer?: { name: string; loyalty_points?: number } | null
  customer_feedback?: string | null
  product_info?: ProductInfo | null
  cart?: DisplayLine[]
  total?: number
  vat_total?: number
  savings?: number
  amount_given?: number | null
  change_due?: number | null
  receipt_number?: string | number | null
  qr_data_uri?: string | null
  qr_url?: string | null
}

const THANKS_MS = 6_000

export const useShown = create<Shown>(() => ({ mode: 'idle', business_name: 'ZoltPos' }))

let thanks: ReturnType<typeof setTimeout> | undefined

/** Lays a patch over what is shown; a thanked customer makes room for the next one. */
function apply(patch: Partial<Shown>) {
  const before = useShown.getState().mode
  useShown.setState(patch)
  const { mode } = useShown.getState()
  if (mode === before) return
  clearTimeout(thanks)
  if (mode === 'thanks')
    thanks = setTimeout(() => useShown.setState({ mode: 'idle', cart: [], total: 0 }), THANKS_MS)
}

/** Answers the function that stops listening. */
export const followSale = () =>
  api.onCustomerDisplayState((patch: Partial<Shown> | null) => apply(patch ?? {}))

export const shownName = ({ business_name }: Pick<Shown, 'business_name'>) => business_name || 'ZoltPos'

export function brandInitials(name: string): string {
  const words = name.trim().split(/\s+/).filter(Boolean)
  if (words.length === 0) return 'Z'
  const letters = words.length === 1 ? words[0]!.slice(0, 2) : words[0]![0]! + words[1]![0]!
  return letters.toUpperCase()
}

/** Weighed goods and what is given back with two decimals. */
export const quantityText = (qty: number) => `${qty < 1 ? qty.toFixed(2) : qty} ×`
