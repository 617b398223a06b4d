import { create } from 'zustand'
import { readBranding } from '../shell/customer-display'
import { imageSource } from './appearance'

/** The shop's name and logo as the till shows them. */
export const useShopStore = create<{ name: string; logo?: string }>(() => ({ name: 'ZoltPos' }))

export async function loadBranding() {
  const branding = await readBranding()
  useShopStore.setState({ name: branding.business_name, logo: imageSource(branding.logo_base64) })
  return branding
}
