/*
 * Puts a request for remote assistance to the staff, with three answers and a count of the seconds
 * left. The answer goes to the shell with the request's id and the name of whoever is signed in.
 * Success closes nothing here: the dialog is drawn from the shared assistance state and goes when
 * its request is no longer first there. A failure is told in the dialog, or as a toast if the
 * request has gone.
 */
import type { RdpRequest } from '@zoltpos/pos-core/remote-assistance'
import type { RdpDecision } from '@zoltpos/remote-assistance/pending'
import { MonitorCheck, ScreenShare, Store, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { useRdpStore } from '../state/rdp'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Spinner } from '../ui/spinner'
import { showToast } from '../ui/toast'
import { useNow } from '../ui/use-now'

interface RdpRequestDialogProps {
  request: RdpRequest
  staffName: string | null
}

/** Nobody sees or steers this till unless somebody here says yes. */
export function RdpRequestDialog({ request, staffName }: RdpRequestDialogProps) {
  const { t } = useTranslation()
  const { id, technician_name, technician_role, technician_org } = request
  const secondsLeft = useSecondsLeft(request)
  const [chosen, setChosen] = useState<RdpDecision | null>(null)
  const [failed, setFailed] = useState(false)

  const decide = async (decision: RdpDecision) => {
    setChosen(decision)
    setFailed(false)
    // A call that throws becomes null and so takes the same path as an answer without `ok`.
    const answer: { ok?: boolean } | null = await api
      .invoke('rdp:decide', { id, decision, staffName })
      .catch(() => null)
    // Frees the buttons whatever the outcome, so a failed answer can be given again.
    setChosen(null)
    if (answer?.ok) return
    setFailed(true)
    // The dialog may be gone with its request; the cashier must still know.
    const { state } = useRdpStore.getState()
    // The state is read after the wait, because the request may have expired meanwhile. If it is
    // still listed, the line in the dialog is enough; with no state at all the toast is shown.
    if (!state?.requests.some((other) => other.id === id)) showToast('err', translator.t('rdp.decideFailed'))
  }
  // One answer under way disables all three buttons, and the spinner takes the place of the icon
  // on the pressed one.
  const choice = (decision: RdpDecision, icon: ReactNode, text: string, hint?: string) => (
    <Button
      variant={decision === 'approve_once' ? 'default' : 'outline'}
      disabled={chosen !== null}
      onClick={() => void decide(decision)}
      className="h-auto min-h-14 justify-start gap-3.5 whitespace-normal px-4 py-2.5 text-left [&_svg]:size-5"
    >
      {chosen === decision ? <Spinner className="size-5 border-current/30 border-t-current" /> : icon}
      <span>
        <b className="block text-base font-semibold">{text}</b>
        {hint && <span className="font-normal text-muted-foreground">{hint}</span>}
      </span>
    </Button>
  )

  // Used only when the request brings no name.
  const support = technician_role === 'super_admin' ? 'rdp.supportTeam' : 'rdp.unknownTechnician'
  return (
    <Dialog
      on="assistanceRequest"
      role="alertdialog"
      width="md"
      icon={<ScreenShare className="size-6 shrink-0 text-primary-ink" />}
      title={t('rdp.requestTitle')}
    >
      <p className="font-medium">{t('rdp.requestBody', { name: technician_name || t(support) })}</p>
      {technician_org && <p className="mt-1">{t('rdp.requestOrg', { org: technician_org })}</p>}
      <p className="mt-3 text-sm text-muted-foreground">{t('rdp.requestHint')}</p>
      <div className="mt-5 flex flex-col gap-2.5">
        {choice('approve_once', <MonitorCheck />, t('rdp.allowThisPos'))}
        {choice('approve_store_4h', <Store />, t('rdp.allowStore4h'), t('rdp.allowStore4hHint'))}
        {choice('deny', <X />, t('rdp.deny'))}
      </div>
      <p className="mt-4 flex min-h-10 items-center text-sm tabular-nums text-muted-foreground">
        {failed ? (
          <span role="alert" className="font-medium text-destructive-ink">
            {t('rdp.decideFailed')}
          </span>
        ) : (
          t('rdp.requestExpires', { s: secondsLeft })
        )}
      </p>
    </Dialog>
  )
}

/** Each state tells anew how long is left; a second more or less must not move the count back and forth. */
const JITTER_MS = 2000

function useSecondsLeft(request: RdpRequest) {
  const now = useNow(1000)
  // The seconds left are turned into a moment on this till's own clock, so the count goes on
  // between two states.
  const [until, setUntil] = useState(() => Date.now() + request.expires_in * 1000)
  useEffect(() => {
    const told = Date.now() + request.expires_in * 1000
    // With a known end 30 s away, a state that says 31.5 s changes nothing; one that says 33 s
    // moves the end.
    setUntil((known) => (Math.abs(told - known) > JITTER_MS ? told : known))
  }, [request])
  // Rounds up, so 400 ms still read as 1, and stops at 0 once the end has passed. Reaching 0
  // decides nothing here.
  return Math.max(0, Math.ceil((until - now) / 1000))
}
