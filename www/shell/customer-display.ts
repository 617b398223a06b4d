import type { CustomerDisplayState } from '@zoltpos/pos-core/customer-display'
import { api } from './api'

const CLOUD_MS = 300

let latest: Partial<CustomerDisplayState> | null = null

/** To the display beside the till at once, and to its copy in the cloud at most once per 300 ms. */
export function pushCustomerDisplay(patch: Partial<CustomerDisplayState>) {
  updateCustomerDisplay(patch)
  if (!latest) {
    setTimeout(() => {
      const last = latest
      latest = null
      void api.invoke('display:cloud-push', last).catch(() => {})
    }, CLOUD_MS)
  }
  // Each says a part: a till that wakes and sells at once would go on resting there.
  latest = { ...latest, ...patch }
}

let mode: CustomerDisplayState['mode'] | undefined

/** Between two customers: a till that nobody is logged in at stays closed, whatever ends with the login. */
export const modeAtRest = () => (mode === 'closed' ? 'closed' : 'idle')

/** Only to the displays beside the till. */
export function updateCustomerDisplay(patch: Partial<CustomerDisplayState>) {
  mode = patch.mode ?? mode
  void api.invoke('customer-display:update', patch).catch(() => {})
}

/** The customer's screen rests while nobody is logged in. */
export async function pushIdleToCustomerDisplay(on: boolean) {
  if (!on) return updateCustomerDisplay({ veille: false, mode: 'idle' })
  try {
    const [type, media, name] = await Promise.all(
      ['pos.idle_media_type', 'pos.idle_media_base64', 'restaurant_name'].map((key) => api.getSetting(key)),
    )
    updateCustomerDisplay({
      mode: modeAtRest(),
      veille: true,
      // The pictures of a gallery are there since the till rested; until then its customers see the logo.
      idle_media_type: type === 'image' || type === 'video' || type === 'gallery' ? type : 'logo',
      idle_media_base64: media?.trim() ? media : null,
      business_name: name || 'ZoltPOS',
    })
  } catch {
    // The display keeps what it shows.
  }
}

/** The shop as its customers see it. */
export async function readBranding() {
  const [name, company, logo, companyLogo, welcome, footer, showLogo] = await Promise.all(
    [
      'restaurant_name',
      'cloud.company_name',
      'restaurant_logo_base64',
      'company.logo_base64',
      'cd.welcome_message',
      'cd.footer_text',
      'cd.show_logo',
    ].map((key) => api.getSetting(key)),
  )
  return {
    business_name: name || company || 'ZoltPos',
    logo_base64: logo || companyLogo || null,
    welcome_message: welcome || null,
    footer_text: footer || null,
    show_logo: showLogo !== '0',
  }
}
