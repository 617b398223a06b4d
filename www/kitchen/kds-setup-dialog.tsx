/*
 * Sets up a kitchen display: which stations it shows, printing, sound, language, and the switch
 * from display to till. The stored configuration is read once when the dialog opens and copied
 * into a form, and Save writes the whole form back. Language and device mode stay outside that
 * form and take effect without Save. The stored list of stations becomes a single choice on the
 * way in and a list again on the way out. Save stays disabled until the configuration has arrived,
 * so the form's starting values cannot overwrite it.
 */
import type { KdsConfig, Station } from '@zoltpos/pos-core/kitchen-display'
import { Check, CircleAlert, CircleCheck } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { PrinterSettingsSection } from '../settings/printers/printer-settings-section'
import { playAlertBeep } from '../shell/alert-beep'
import { api } from '../shell/api'
import { SUPPORTED_LANGUAGES } from '../shell/i18n/languages'
import { DEVICE_LANG_KEY } from '../state/auth'
import { useConfigStore } from '../state/config'
import { relaunchApp, useDeviceModeStore } from '../state/device-mode'
import { uiConfirm } from '../state/dialogs'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { FlagIcon } from '../ui/flag-icon'
import { Notice } from '../ui/notice'
import { Segmented } from '../ui/segmented'
import { Switch } from '../ui/switch'
import { VolumeSlider } from '../ui/volume-slider'

/**
 * The form needs one value for a list of stations; 'both' lives in this dialog and is turned back
 * into a list before it is sent.
 */
type StationChoice = Station | 'both'

/**
 * A list with both stations, in either order, gives 'both', and ['bar'] gives 'bar'. An empty list
 * has no first entry and falls back to 'kitchen'.
 */
const stationChoice = (stations: readonly Station[]): StationChoice =>
  stations.includes('kitchen') && stations.includes('bar') ? 'both' : (stations[0] ?? 'kitchen')

/**
 * The way back: 'both' gives ['kitchen', 'bar'] and 'bar' gives ['bar']. A stored ['bar',
 * 'kitchen'] therefore comes out with kitchen first after a save.
 */
const stationsOf = (choice: StationChoice): Station[] => (choice === 'both' ? ['kitchen', 'bar'] : [choice])

/**
 * Flat on purpose of `change`, which merges at the top level; the stored shape nests `enabled` and
 * `volume` under `sound`. Volume is a percentage, as the test beep divides it by 100.
 */
interface Form {
  stations: StationChoice
  autoPrint: boolean
  sound: boolean
  volume: number
}

/**
 * Reading localStorage can throw where the browser denies storage. The empty string then shows as
 * a dash in the device list instead of breaking the dialog.
 */
const deviceName = () => {
  try {
    return localStorage.getItem('zoltpos-device-name') ?? ''
  } catch {
    return ''
  }
}

export function KdsSetupDialog({ onClose }: { onClose: () => void }) {
  const { t, i18n } = useTranslation()
  const company = useConfigStore((config) => config.companyName)
  // Null means not loaded, or nothing found. Save is disabled in that state, and the warning about
  // a missing printer stays hidden.
  const [config, setConfig] = useState<KdsConfig | null>(null)
  const [version, setVersion] = useState('')
  // What the controls show until the stored values replace it.
  const [form, setForm] = useState<Form>({ stations: 'kitchen', autoPrint: true, sound: true, volume: 80 })
  const [message, setMessage] = useState<{ ok: boolean; text: string } | null>(null)
  const [saving, setSaving] = useState(false)
  // Merges into the latest state rather than the one this render saw, so two changes in quick
  // succession both survive.
  const change = (part: Partial<Form>) => setForm((before) => ({ ...before, ...part }))

  // Two independent reads, so a failure of one does not hold up the other. Without a version its
  // row shows a dash; without a configuration the dialog still opens but cannot save.
  useEffect(() => {
    const ignore = () => {}
    api.invoke('kds:config:get').then((found) => {
      if (!found) return
      setConfig(found)
      const { stations, auto_print, sound } = found
      // Replaces the form as a whole, so anything changed before the answer came is overwritten by
      // the stored values.
      setForm({
        stations: stationChoice(stations),
        autoPrint: auto_print,
        sound: sound.enabled,
        volume: sound.volume,
      })
    }, ignore)
    api.invoke('app:version').then((text) => setVersion(String(text ?? '')), ignore)
  }, [])

  // Sends the form and reports the outcome in the footer; the dialog stays open either way.
  // `saving` disables the button meanwhile, so a second tap cannot send the form twice.
  async function save() {
    setSaving(true)
    setMessage(null)
    // Renames the form's fields to those of the stored configuration: `autoPrint` becomes
    // `auto_print`, and `sound` with `volume` becomes { enabled, volume }.
    const { stations, autoPrint: auto_print, sound: enabled, volume } = form
    const answer = await api
      .invoke('kds:config:save', { stations: stationsOf(stations), auto_print, sound: { enabled, volume } })
      .catch(() => null)
    setSaving(false)
    // A rejected call was turned into null above, so it ends here together with an answer that is
    // not ok.
    if (!answer?.ok) return setMessage({ ok: false, text: t('kds.action_failed') })
    // Both are successes; without `cloud` in the answer the text says that the settings were saved
    // locally.
    setMessage({ ok: true, text: t(answer.cloud ? 'kds.setup.saved' : 'kds.setup.saved_local') })
  }

  // The screen changes language first and the choice is stored under two keys afterwards. A failed
  // write is swallowed, so the new language still holds for the running app.
  function chooseLanguage(code: string) {
    void i18n.changeLanguage(code)
    for (const key of [DEVICE_LANG_KEY, 'app_language']) void api.setSetting(key, code).catch(() => {})
  }

  // Asks first, since the app relaunches. The relaunch waits until `choose` has answered yes; on a
  // no the display stays as it is and the footer says that the action failed.
  async function becomeTill() {
    if (!(await uiConfirm(t('kds.setup.switch_confirm'), t('kds.setup.switch_title')))) return
    if (await useDeviceModeStore.getState().choose('pos')) relaunchApp()
    else setMessage({ ok: false, text: t('kds.action_failed') })
  }

  // The sound test plays the volume on the slider, saved or not: 80 is passed on as 0.8. It is
  // disabled together with the slider when sound is off.
  return (
    <Dialog
      width="lg"
      title={t('kds.setup.title')}
      onKey={({ key }) => {
        // Escape leaves without saving, as the Close button does. Other keys return undefined.
        if (key !== 'Escape') return
        onClose()
        return true
      }}
      footer={
        <>
          <span role="status" className="flex items-center gap-2 self-center text-sm">
            {message &&
              (message.ok ? (
                <CircleCheck className="size-5 shrink-0 text-success-ink" />
              ) : (
                <CircleAlert className="size-5 shrink-0 text-destructive-ink" />
              ))}
            {message?.text}
          </span>
          <Button variant="secondary" size="lg" onClick={onClose}>
            {t('common.close')}
          </Button>
          <Button size="lg" disabled={saving || !config} onClick={() => void save()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <Section title={t('kds.setup.stations_title')} hint={t('kds.setup.stations_hint')}>
        <Segmented<StationChoice>
          label={t('kds.setup.stations_title')}
          value={form.stations}
          onChange={(stations) => change({ stations })}
          options={[
            { value: 'kitchen', label: t('kds.view_kitchen') },
            { value: 'bar', label: t('kds.view_bar') },
            { value: 'both', label: t('kds.view_both') },
          ]}
        />
      </Section>
      <Section title={t('kds.setup.print_title')}>
        <Switch
          on={form.autoPrint}
          label={t('kds.setup.auto_print')}
          hint={t('kds.setup.auto_print_hint')}
          onChange={(autoPrint) => change({ autoPrint })}
        />
        <PrinterSettingsSection variant="kds" />
        {form.autoPrint && config && !config.printer && (
          <Notice tone="warning">{t('kds.setup.auto_print_no_printer')}</Notice>
        )}
      </Section>
      <Section title={t('kds.setup.sound_title')}>
        <Switch
          on={form.sound}
          label={t('kds.setup.sound_enabled')}
          onChange={(sound) => change({ sound })}
        />
        <div className="flex items-center gap-4">
          <VolumeSlider
            label={t('kds.setup.volume')}
            value={form.volume}
            disabled={!form.sound}
            onChange={(volume) => change({ volume })}
          />
          <Button
            variant="outline"
            className="h-touch"
            disabled={!form.sound}
            onClick={() => playAlertBeep(form.volume / 100)}
          >
            {t('kds.setup.sound_test')}
          </Button>
        </div>
      </Section>
      <Section title={t('setup.lang_title')}>
        <div className="grid grid-cols-2 gap-2">
          {SUPPORTED_LANGUAGES.map(({ code, name, flag }) => (
            <Button
              key={code}
              variant={i18n.language === code ? 'secondary' : 'outline'}
              aria-pressed={i18n.language === code}
              className="h-12 justify-start"
              onClick={() => chooseLanguage(code)}
            >
              <FlagIcon code={flag} />
              {name}
              {i18n.language === code && <Check className="ml-auto size-5" />}
            </Button>
          ))}
        </div>
      </Section>
      <Section title={t('kds.setup.device_title')}>
        <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">
          {[
            [t('kds.setup.company'), company],
            [t('kds.setup.device_name'), deviceName()],
            [t('kds.setup.version'), version],
          ].map(([name, value]) => (
            <div key={name} className="contents">
              <dt className="text-muted-foreground">{name}</dt>
              <dd>{value || '—'}</dd>
            </div>
          ))}
        </dl>
        <p className="text-sm text-muted-foreground">{t('kds.setup.screen_awake')}</p>
        <Button variant="outline" className="h-12 self-start" onClick={() => void becomeTill()}>
          {t('kds.setup.switch_to_till')}
        </Button>
      </Section>
    </Dialog>
  )
}

interface SectionProps {
  title: string
  hint?: string
  children: ReactNode
}

/**
 * The hint sits inside the heading, so it belongs to the heading's text for a screen reader too.
 */
const Section = ({ title, hint, children }: SectionProps) => (
  <section className="flex flex-col gap-3 border-b py-5 first:pt-2 last:border-0">
    <h3 className="font-semibold">
      {title}
      {hint && <span className="block text-sm font-normal text-muted-foreground">{hint}</span>}
    </h3>
    {children}
  </section>
)
