import { createStore } from 'zustand'
import { type Answer, api } from '../../shell/api'
import { translator } from '../../shell/i18n/translator'

export type Pairing = NonNullable<Answer<'phone:start-pairing'>>
export type Phone = Answer<'phone:list-devices'>[number]

export interface PhonePairing {
  pairing: Pairing | null
  phones: Phone[]
  networks: Answer<'phone:lan-candidates'>['candidates']
  /** The till's address for phones on its own network. */
  address: string | null
  error: string | null

  /** Answers the function that withdraws the code. */
  open(): () => void
  start(address?: string): Promise<void>
  renew(): Promise<void>
  readPhones(): Promise<void>
  resolve(phoneId: string, action: 'approve' | 'reject' | 'revoke'): Promise<void>
}

/** Through the back office, from any network; otherwise the phone must be on the till's own. */
export const isCloudPairing = (pairing: Pairing | null) => /^https:\/\//i.test(pairing?.url ?? '')

/** What the phone's app scans. */
export const pairingCode = ({ url, code }: Pairing) => JSON.stringify({ url, code })

const AFTER_EXPIRY_MS = 500

/** Waiters' phones take orders once somebody at the till has approved them. */
export const createPhonePairing = () =>
  createStore<PhonePairing>((set, get) => {
    const { t } = translator
    let isOpen = false
    let renewal: ReturnType<typeof setTimeout> | undefined
    /** Counts the codes that were asked for: a newer one withdraws those before. */
    let asked = 0

    const withdraw = () => void api.invoke('phone:stop-pairing').catch(() => {})

    async function start(address?: string) {
      const own = ++asked
      clearTimeout(renewal)
      set({ error: null })
      const pairing = await api.invoke('phone:start-pairing', address).catch(() => null)
      if (!isOpen) return withdraw()
      if (own !== asked) return
      set({ pairing, ...(!pairing && { error: t('phone_pair.error_start') }) })
      if (!pairing) return
      if (!isCloudPairing(pairing) && URL.canParse(pairing.url)) {
        set({ address: new URL(pairing.url).hostname })
      }
      renewal = setTimeout(() => void start(), Math.max(0, pairing.expires_at - Date.now()) + AFTER_EXPIRY_MS)
    }

    async function readPhones() {
      const phones = await api.invoke('phone:list-devices').catch(() => null)
      if (Array.isArray(phones)) set({ phones })
    }

    return {
      pairing: null,
      phones: [],
      networks: [],
      address: null,
      error: null,

      open() {
        isOpen = true
        api.invoke('phone:lan-candidates').then(
          ({ candidates, current }) =>
            set(({ address }) => ({ networks: candidates, address: address ?? current ?? null })),
          () => {},
        )
        void start()
        return () => {
          isOpen = false
          clearTimeout(renewal)
          withdraw()
        }
      },
      start,
      renew: () => start(isCloudPairing(get().pairing) ? undefined : (get().address ?? undefined)),
      readPhones,
      async resolve(phoneId, action) {
        set({ error: null })
        const answer = await api.invoke('phone:resolve-device', phoneId, action).catch(() => null)
        if (!answer?.ok) set({ error: t('phone_pair.error_resolve') })
        await readPhones()
      },
    }
  })
