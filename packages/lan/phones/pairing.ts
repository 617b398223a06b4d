import { randomBytes } from 'node:crypto'
import { msLeft } from '@zoltpos/pos-core/age'
import { textOf } from '@zoltpos/pos-core/fields'
import type { Till } from '@zoltpos/till/till'
import { createRateLimiter } from '../web/rate-limit'
import { type Routes, refuse, SMALL_BODY_LIMIT } from '../web/routes'
import { addPhoneDevice, phonePairingState } from './devices'

const PAIR_CODE_TTL_MS = 300_000
const LONGEST_NAME = 80

/** What a phone needs to find the till and to be let in; the till shows it as a QR code. */
export interface PairingOffer {
  code: string
  /** Milliseconds since the epoch. */
  expires_at: number
  url: string
}

const genPairCode = () => randomBytes(3).toString('hex').toUpperCase()

export function createPairing({ db, settings, clock }: Pick<Till, 'db' | 'settings' | 'clock'>) {
  let open: { code: string; expiresAt: number } | null = null
  const mayTry = createRateLimiter(clock, { max: 10, windowMs: 60_000 })

  const routes: Routes = {
    'POST /phone/pair': {
      limit: SMALL_BODY_LIMIT,
      answer({ body, client }) {
        if (!mayTry(client)) return refuse(429, 'too_many_requests')
        const code = textOf(body.code).trim().toUpperCase()
        if (!open || msLeft(open.expiresAt, PAIR_CODE_TTL_MS, clock.now()) === 0 || open.code !== code)
          return refuse(401, 'invalid_code')
        // A code pairs one phone.
        open = null
        const name = textOf(body.device_name).slice(0, LONGEST_NAME) || 'Phone'
        return {
          json: {
            ok: true,
            id: addPhoneDevice(db, { code, name, hardwareId: body.hardware_id }),
            status: 'pending',
          },
        }
      },
    },
    'GET /phone/pair/:id': {
      answer({ params: [id = ''] }) {
        const state = phonePairingState(db, id)
        return state ? { json: { ok: true, ...state } } : refuse(404)
      },
    },
  }

  return {
    routes,
    /** `urlOf` gives the till's address on one of its networks; the operator's choice of one is remembered. */
    start(ip: string | null | undefined, urlOf: (ip: string | null) => string): PairingOffer {
      if (ip) settings.set('server.lan_ip', ip)
      open = { code: genPairCode(), expiresAt: clock.now() + PAIR_CODE_TTL_MS }
      return { code: open.code, expires_at: open.expiresAt, url: urlOf(ip || settings.get('server.lan_ip')) }
    },
    stop() {
      open = null
    },
  }
}

export type Pairing = ReturnType<typeof createPairing>
