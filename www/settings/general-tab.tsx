/*
 * Draws the general settings of the till: language, light or dark mode, sounds, the update bridge
 * and whether staff stay logged in. Each choice applies as soon as it is made, so there is no save
 * button. Language, appearance and login go straight to i18next and the stores, which also supply
 * the value shown. Sounds and UpdateBridge instead keep a local copy for the screen and pass each
 * change on to the sound settings or the bridge. The mode is hidden while the appearance is
 * locked, the login choice from staff without privileges.
 */
import { Check, KeyRound, Languages, Network, SunMoon, Volume2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { SUPPORTED_LANGUAGES } from '../shell/i18n/languages'
import {
  getSoundVolume,
  isSoundEnabled,
  playScanSound,
  setSoundEnabled,
  setSoundVolume,
} from '../shell/i18n/sounds'
import { useAppStore } from '../state/appearance'
import { isCurrentStaffPrivileged, useAuthStore } from '../state/auth'
import { Button } from '../ui/button'
import { FlagIcon } from '../ui/flag-icon'
import { type Outcome, OutcomeLine } from '../ui/notice'
import { Segmented } from '../ui/segmented'
import { VolumeSlider } from '../ui/volume-slider'
import { OnOff, SettingsSection, ThemeModeChoice } from './section'

export function GeneralTab() {
  const { t, i18n } = useTranslation()
  const { appearance, appearanceLocked, setAppearance } = useAppStore()
  const { stayLoggedIn, setStayLoggedIn } = useAuthStore()
  return (
    <>
      <SettingsSection label={t('pos.settings.general_language')} icon={Languages}>
        <div className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-2">
          {SUPPORTED_LANGUAGES.map(({ code, name, flag }) => {
            // resolvedLanguage is the language i18next really shows, which can differ from the one
            // asked for: with de-AT requested and only de available it is de, and that button is
            // marked.
            const isCurrent = code === i18n.resolvedLanguage
            return (
              <Button
                key={code}
                variant={isCurrent ? 'secondary' : 'outline'}
                aria-pressed={isCurrent}
                className="h-12 justify-start"
                onClick={() => void i18n.changeLanguage(code)}
              >
                <FlagIcon code={flag} />
                {name}
                {isCurrent && <Check className="ml-auto size-5" />}
              </Button>
            )
          })}
        </div>
      </SettingsSection>
      {!appearanceLocked && (
        <SettingsSection label={t('pos.settings.general_mode')} icon={SunMoon}>
          <ThemeModeChoice mode={appearance.mode} onChange={(mode) => setAppearance({ mode })} />
        </SettingsSection>
      )}
      <Sounds />
      <UpdateBridge />
      {isCurrentStaffPrivileged() && (
        <SettingsSection
          label={t('pos.settings.stay_logged_in')}
          icon={KeyRound}
          hint={t('pos.settings.stay_logged_hint')}
        >
          <Segmented<'off' | 'on'>
            label={t('pos.settings.stay_logged_in')}
            value={stayLoggedIn ? 'on' : 'off'}
            onChange={(value) => setStayLoggedIn(value === 'on')}
            options={[
              { value: 'off', label: t('pos.settings.stay_logged_off') },
              { value: 'on', label: t('pos.settings.stay_logged_on') },
            ]}
          />
        </SettingsSection>
      )}
    </>
  )
}

/**
 * The state here only redraws the controls; the setters of the sound module make the change count.
 * Both are needed in each handler. The sample sound plays when the slider is released, so that
 * dragging doesn't set one off at every step.
 */
function Sounds() {
  const { t } = useTranslation()
  // Passed without calling it, so React reads the setting once, on the first render; the same goes
  // for the volume.
  const [on, setOn] = useState(isSoundEnabled)
  const [volume, setVolume] = useState(getSoundVolume)
  return (
    <SettingsSection label={t('pos.settings.sound')} icon={Volume2} hint={t('pos.settings.sound_hint')}>
      <OnOff
        label={t('pos.settings.sound')}
        on={on}
        onText={t('pos.settings.sound_on')}
        offText={t('pos.settings.sound_off')}
        onChange={(next) => {
          setOn(next)
          setSoundEnabled(next)
        }}
      />
      <VolumeSlider
        label={t('pos.settings.sound_volume')}
        value={volume}
        disabled={!on}
        onChange={(next) => {
          setVolume(next)
          setSoundVolume(next)
        }}
        onRelease={playScanSound}
      />
    </SettingsSection>
  )
}

type BridgeMode = 'ask' | 'always' | 'never'

/** What this till does for the shop's others that have no internet. */
function UpdateBridge() {
  const { t } = useTranslation()
  // Shows 'ask' until the stored mode arrives, and also when the request fails or answers
  // something other than a string.
  const [mode, setMode] = useState<string>('ask')
  const [sending, setSending] = useState(false)
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  useEffect(() => {
    api.invoke('bridge:get-mode').then(
      (stored) => typeof stored === 'string' && setMode(stored),
      () => {},
    )
  }, [])

  function choose(next: BridgeMode) {
    // The choice shows at once, without waiting for the call.
    setMode(next)
    void api.invoke('bridge:set-mode', next).catch(() => {})
  }

  // Sends on demand, whatever mode is chosen above. The last outcome is cleared first, so an old
  // message can't pass for the answer to this push.
  async function push() {
    setSending(true)
    setOutcome(null)
    try {
      const sent = await api.invoke('bridge:push')
      // An empty answer is no error: it means that nothing was sent and still gives a positive
      // outcome. A missing count reads as 0, so an answer with data 3 and no app shows 3 and 0.
      const text = sent ? t('bridge.pushed', { data: sent.data ?? 0, app: sent.app ?? 0 }) : t('bridge.none')
      setOutcome({ ok: true, text })
    } catch {
      setOutcome({ ok: false, text: t('common.error') })
    }
    // Reached after success and failure alike, since the catch ends the error; the button is
    // disabled until then.
    setSending(false)
  }

  return (
    <SettingsSection label={t('bridge.settings_title')} icon={Network} hint={t('bridge.settings_hint')}>
      <Segmented<BridgeMode>
        label={t('bridge.settings_title')}
        value={mode as BridgeMode}
        onChange={choose}
        options={[
          { value: 'ask', label: t('bridge.mode_ask') },
          { value: 'always', label: t('bridge.mode_always') },
          { value: 'never', label: t('bridge.mode_never') },
        ]}
      />
      <Button
        variant="outline"
        className="h-auto min-h-12 whitespace-normal py-1"
        disabled={sending}
        onClick={() => void push()}
      >
        {sending ? t('bridge.sending') : t('bridge.push_now')}
      </Button>
      <OutcomeLine outcome={outcome} />
    </SettingsSection>
  )
}
