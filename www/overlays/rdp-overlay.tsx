import { useEffect } from 'react'
import { useAuthStore } from '../state/auth'
import { connectRdpEvents, useRdpStore } from '../state/rdp'
import { Unasked } from '../ui/unasked'
import { RdpRequestDialog } from './rdp-request'
import { RdpSessionBanner } from './rdp-session'

/** Remote assistance on every screen of the till: the question before it, and the notice during it. */
export function RdpOverlay() {
  const state = useRdpStore((store) => store.state)
  const staffName = useAuthStore((store) => store.currentStaff?.name ?? null)
  useEffect(connectRdpEvents, [])

  const request = state?.enabled ? state.requests?.[0] : undefined
  return (
    <>
      {request && (
        <Unasked key={request.id}>
          <RdpRequestDialog request={request} staffName={staffName} />
        </Unasked>
      )}
      {state?.session && <RdpSessionBanner state={state} staffName={staffName} />}
    </>
  )
}
