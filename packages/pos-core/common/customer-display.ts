interface DisplayLine {
  product_name: string
  qty: number
  unit_price: number
  /** With its share of the bill's odd cents; without it, the product counts. */
  amount?: number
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

/** What the customer's screen shows. Tills send any part of it, which replaces what was shown before. */
export interface CustomerDisplayState {
  mode: 'idle' | 'cart' | 'payment' | 'thanks' | 'closed'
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
  customer?: { name: string; loyalty_points?: number | null } | null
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
  /** The words for a fiscal printer's own small display. */
  pole?: { welcome?: string; thanks1?: string; thanks2?: string; closed?: string }
}
