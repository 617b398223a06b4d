/*
 * Shows what the till still has to send, lets anyone send it now, and lets an admin or manager
 * reset the till after typing a word. The counts in `pending` come from the first query, from a
 * send or from a refused reset. Some refusals also put their counts in `refused`, which brings up
 * a switch for giving those records up; the next reset passes them along. A reset that succeeds
 * logs out and reloads the page.
 */
import { CircleCheck, Lock, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { useAuthStore } from '../state/auth'
import { Button } from '../ui/button'
import { Field, TextField } from '../ui/field'
import { Notice } from '../ui/notice'
import { Spinner } from '../ui/spinner'
import { Switch } from '../ui/switch'
import { pendingKinds } from './pending-kinds'

/**
 * The keys are the reasons a refused reset may answer with; `reset` looks them up as they come.
 */
const REFUSALS = {
  offline: 'pos.settings.reset_refused_offline',
  unsynced: 'pos.settings.reset_refused_unsynced',
  refused: 'pos.settings.reset_refused_for_good',
  unfinished: 'pos.settings.reset_refused_unfinished',
  other_shop: 'pos.settings.reset_refused_other_shop',
} as const

/** Takes the till out of its shop and empties it, once the back office has everything. */
export function ResetTab() {
  const { t } = useTranslation()
  // Nobody signed in counts as an empty role, so the reset stays hidden. Sending doesn't depend on
  // the role.
  const isAdmin = useAuthStore((auth) => ['admin', 'manager'].includes(auth.currentStaff?.role ?? ''))
  const [pending, setPending] = useState<Record<string, number> | null>(null)
  const [busy, setBusy] = useState<'send' | 'reset' | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [typed, setTyped] = useState('')
  /** What the back office will never get, and whether it is given up. */
  const [refused, setRefused] = useState<Record<string, number> | null>(null)
  const [letsGo, setLetsGo] = useState(false)
  // The word follows the language of the page. Spaces around it and its case don't matter: if it
  // were RESET, ' reset ' would do.
  const word = t('pos.settings.reset_confirm_word')
  useEffect(() => void api.outboundPending().then(setPending, () => {}), [])

  async function sendNow() {
    setBusy('send')
    setError(null)
    // A send can change what is left, so the counts from an earlier refusal no longer hold and the
    // switch goes away with them.
    setRefused(null)
    try {
      setPending(await api.flushOutboundNow())
    } catch {
      setError(t('pos.settings.reset_send_failed'))
    }
    setBusy(null)
  }

  async function reset() {
    setBusy('reset')
    setError(null)
    // The counts that were shown are sent, not a bare yes. With the switch off, `false ||
    // undefined` sends undefined; with it on and { sale: 2 } refused, that object goes. If a send
    // has cleared `refused` meanwhile, a switch left on still gives undefined.
    const answer = await api.invoke('db:reset-local', (letsGo && refused) || undefined).catch((error) => {
      console.error('[reset] échec IPC', error)
      return null
    })
    if (answer?.ok) {
      useAuthStore.getState().logout()
      // All that the page remembers is the former shop's: what lies in the cart could never be paid.
      return location.reload()
    }
    if (answer?.pending) setPending(answer.pending)
    const isForGood = answer?.reason === 'refused' || answer?.reason === 'unfinished'
    // Only these two reasons offer to give records up, and only if the answer brings counts.
    setRefused(isForGood ? (answer.pending ?? null) : null)
    // Consent holds for one attempt: after another refusal the counts may differ, so the switch
    // has to be turned on again.
    setLetsGo(false)
    // A failed call leaves `answer` null, and like an unlisted reason that ends in the general
    // text.
    const refusal = REFUSALS[answer?.reason as keyof typeof REFUSALS] ?? 'pos.settings.reset_failed'
    setError(t(refusal))
    setBusy(null)
  }

  // Sending and resetting share `error`: it appears at the confirmation field, or as a notice for
  // those who don't get that field.
  return (
    <>
      <section className="flex flex-col gap-2 text-pretty text-sm">
        <h3 className="flex items-center gap-2 text-base font-semibold text-destructive-ink">
          <TriangleAlert className="size-5 shrink-0" aria-hidden />
          {t('pos.settings.reset_title')}
        </h3>
        <p>{t('pos.settings.reset_desc')}</p>
        <p className="text-success-ink">{t('pos.settings.reset_keeps')}</p>
        <p className="text-destructive-ink">{t('pos.settings.reset_deletes')}</p>
      </section>
      <PendingBox pending={pending} />
      <Button variant="outline" size="lg" disabled={busy !== null} onClick={() => void sendNow()}>
        {busy === 'send' && <Spinner className="size-5" />}
        {t(busy === 'send' ? 'pos.settings.reset_sending' : 'pos.settings.reset_send_now')}
      </Button>
      {isAdmin ? (
        <>
          <Field label={t('pos.settings.reset_confirm_label', { word })} error={error}>
            {(control) => (
              <TextField
                {...control}
                value={typed}
                placeholder={word}
                onChange={({ target }) => {
                  setTyped(target.value)
                  setError(null)
                }}
              />
            )}
          </Field>
          {refused && (
            <Switch
              on={letsGo}
              onChange={setLetsGo}
              disabled={busy !== null}
              label={t('pos.settings.reset_let_go')}
              hint={t('pos.settings.reset_let_go_hint')}
            />
          )}
          <Button
            variant="destructive"
            size="lg"
            disabled={busy !== null || typed.trim().toUpperCase() !== word.toUpperCase()}
            onClick={() => void reset()}
          >
            {busy === 'reset' && <Spinner className="size-5" />}
            {t(busy === 'reset' ? 'pos.settings.reset_doing' : 'pos.settings.reset_button')}
          </Button>
        </>
      ) : (
        <>
          {error && <Notice tone="error">{error}</Notice>}
          <Notice tone="info" icon={Lock}>
            {t('pos.settings.reset_admin_only')}
          </Notice>
        </>
      )}
    </>
  )
}

function PendingBox({ pending }: { pending: Record<string, number> | null }) {
  const { t } = useTranslation()
  // Null means that the counts aren't known yet, which must not look like an empty list: that one
  // reports everything as synced.
  if (!pending) return <p className="text-sm text-muted-foreground">{t('common.loading')}</p>
  const lines = pendingKinds(pending)
  if (lines.length === 0) {
    return (
      <Notice tone="success" icon={CircleCheck}>
        {t('pos.settings.reset_all_synced')}
      </Notice>
    )
  }
  return (
    <Notice tone="warning" title={t('pos.settings.reset_pending_title')}>
      <ul>
        {lines.map(({ kind, count }) => (
          <li key={kind}>· {t(`pos.settings.reset_pending_${kind}`, { count })}</li>
        ))}
      </ul>
    </Notice>
  )
}
