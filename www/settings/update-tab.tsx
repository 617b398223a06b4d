/*
 * Shows the installed version, looks for a newer one and installs it, and edits the policy for
 * automatic updates. Version and policy are loaded when the tab opens and again after a successful
 * check. Checking and installing both run through one wrapper that holds the busy state and clears
 * the last outcome, while changes of the policy are sent one by one as they are made. What a check
 * found is kept apart from the policy and drawn by CheckResult.
 */
import { Download, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDateTime } from '../format/time'
import { type Answer, api } from '../shell/api'
import { installUpdate } from '../state/updates'
import { Button } from '../ui/button'
import { TimeField } from '../ui/date-field'
import { Notice, type Outcome, OutcomeLine } from '../ui/notice'
import { Segmented } from '../ui/segmented'
import { Spinner } from '../ui/spinner'
import { OnOff, SettingsCard, SettingsSection } from './section'

type Config = Answer<'update:config:get'>
type Found = Answer<'update:check'>

export function UpdateTab() {
  const { t } = useTranslation()
  // The dash stays until a version is known.
  const [version, setVersion] = useState('—')
  // While this is null the policy controls aren't drawn, so nothing can be changed before the
  // stored values are there.
  const [config, setConfig] = useState<Config | null>(null)
  const [found, setFound] = useState<Found | null>(null)
  // One value for both actions: as long as it isn't null both buttons are disabled, and its name
  // tells which of them gets the spinner.
  const [busy, setBusy] = useState<'check' | 'install' | null>(null)
  const [outcome, setOutcome] = useState<Outcome | null>(null)

  // Each request turns its own failure into null, so losing one doesn't cost the other. A null
  // also leaves what is already on the screen, which matters when this runs again after a check.
  async function load() {
    const [installed, policy] = await Promise.all([
      api.invoke('update:get-version').catch(() => null),
      api.invoke('update:config:get').catch(() => null),
    ])
    if (installed?.version) setVersion(installed.version)
    if (policy) setConfig(policy)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: read when the tab opens.
  useEffect(() => void load(), [])

  // Drops the previous outcome before the action starts, so an old message isn't taken for the new
  // result. The action must deal with its own failures: after a rejection the last line isn't
  // reached, and the buttons would stay disabled.
  async function during(action: 'check' | 'install', act: () => Promise<void>) {
    setBusy(action)
    setOutcome(null)
    await act()
    setBusy(null)
  }

  const check = () =>
    during('check', async () => {
      try {
        setFound(await api.invoke('update:check'))
        // Read again so that the date of the last check on the card is the one stored after this
        // check.
        await load()
      } catch {
        // Only the message is set here; what an earlier check found stays on the screen.
        setOutcome({ ok: false, text: t('update.check_failed') })
      }
    })

  // The answer of installUpdate is itself the outcome, success or failure, and is shown in the
  // line at the bottom of the card.
  const install = () => during('install', async () => setOutcome(await installUpdate()))

  // Takes only the fields that changed: picking the beta channel sends { channel: 'all' } and
  // nothing about the hours. That channel, 'stable' or 'all', is another field than updateChannel,
  // which is only displayed at the top.
  function change(patch: Partial<Pick<Config, 'autoEnabled' | 'windowStart' | 'windowEnd' | 'channel'>>) {
    // The screen follows at once, without waiting for the call. Working from the previous state
    // keeps two quick changes from undoing each other, and a policy that isn't loaded stays null.
    setConfig((before) => before && { ...before, ...patch })
    void api.invoke('update:config:set', patch).catch(() => {})
  }

  return (
    <>
      <SettingsCard title={t('update.current_version')} icon={RefreshCw}>
        <div className="flex flex-wrap items-end justify-between gap-4">
          <div>
            <p className="text-3xl font-semibold tabular-nums">{version}</p>
            {config && (
              <p className="mt-1 text-sm text-muted-foreground">
                {t('update.channel_label')} : {t(`update.channel_${config.updateChannel ?? 'general'}`)}
              </p>
            )}
            {config?.lastCheck && (
              <p className="text-sm text-muted-foreground">
                {t('update.last_check', { date: formatDateTime(config.lastCheck) })}
              </p>
            )}
          </div>
          <Button size="lg" variant="outline" disabled={busy !== null} onClick={() => void check()}>
            {busy === 'check' && <Spinner className="size-5" />}
            {t('update.check_now')}
          </Button>
        </div>
        {found && (
          <CheckResult
            found={found}
            channel={found.update_channel ?? config?.updateChannel ?? 'general'}
            busy={busy}
            onInstall={() => void install()}
          />
        )}
        <OutcomeLine outcome={outcome} />
      </SettingsCard>
      {config && (
        <>
          <SettingsSection label={t('update.auto_title')} hint={t('update.nightshop_hint')}>
            <OnOff
              label={t('update.auto_title')}
              on={config.autoEnabled}
              onText={t('update.auto_on')}
              offText={t('update.auto_off')}
              onChange={(autoEnabled) => change({ autoEnabled })}
            />
          </SettingsSection>
          {config.autoEnabled && (
            <div className="grid grid-cols-2 gap-4">
              <SettingsSection label={t('update.window_start')}>
                <TimeField
                  aria-label={t('update.window_start')}
                  value={config.windowStart}
                  onChange={({ target }) => change({ windowStart: target.value })}
                />
              </SettingsSection>
              <SettingsSection label={t('update.window_end')}>
                <TimeField
                  aria-label={t('update.window_end')}
                  value={config.windowEnd}
                  onChange={({ target }) => change({ windowEnd: target.value })}
                />
              </SettingsSection>
            </div>
          )}
          <SettingsSection label={t('update.channel')}>
            <Segmented<'stable' | 'all'>
              label={t('update.channel')}
              value={config.channel === 'all' ? 'all' : 'stable'}
              onChange={(channel) => change({ channel })}
              options={[
                { value: 'stable', label: t('update.channel_stable') },
                { value: 'all', label: t('update.channel_beta') },
              ]}
            />
          </SettingsSection>
        </>
      )}
    </>
  )
}

interface CheckResultProps {
  found: Found
  /**
   * Used for the notice that a channel has no versions. The caller takes it from the answer, else
   * from the policy, else 'general'.
   */
  channel: Found['update_channel']
  busy: 'check' | 'install' | null
  onInstall: () => void
}

/**
 * The order of the cases counts: an available update wins over any reason. What matches no case
 * ends as up to date, so a new reason needs its own branch before the last line.
 */
function CheckResult({ found, channel, busy, onInstall }: CheckResultProps) {
  const { t } = useTranslation()
  if (found.update_available) {
    // May be missing, in which case the brackets after the version are left out too.
    const size = found.recommended_file?.size_human
    return (
      <div className="flex flex-col gap-3 rounded-lg bg-primary-soft p-4">
        <p className="font-semibold text-primary-ink">
          {t('update.available', { version: found.latest?.version })}
          {size && ` (${size})`}
        </p>
        {found.latest?.notes && <p className="whitespace-pre-line text-sm">{found.latest.notes}</p>}
        <Button size="lg" disabled={busy !== null} onClick={onInstall}>
          {busy === 'install' ? <Spinner className="size-5" /> : <Download className="size-5" />}
          {t('update.install_now')}
        </Button>
      </div>
    )
  }
  // The name of the channel is translated first and then put into the sentence.
  if (found.reason === 'no_versions') {
    return (
      <Notice tone="warning">{t('update.channel_none', { channel: t(`update.channel_${channel}`) })}</Notice>
    )
  }
  if (found.reason === 'unreachable') return <Notice tone="warning">{t('update.unreachable')}</Notice>
  return <Notice tone="success">{t('update.up_to_date')}</Notice>
}
