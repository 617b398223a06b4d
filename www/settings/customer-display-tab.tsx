/*
 * Lets the user set what the customer display shows (a welcome text, a footer text and the logo)
 * and whether tables are synced with peers. The stored settings are read once on mount into local
 * state, and after that each control saves itself, so there is no save button. Switches save when
 * they are flipped, texts when their field loses focus. A change goes to the live display, or to
 * the peer tables store and the shell, only after its setting has been stored, and a check mark
 * then shows briefly.
 */
import { CircleCheck, Image, MessageSquare, TextCursorInput } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../shell/api'
import { updateCustomerDisplay } from '../shell/customer-display'
import { usePeerTablesStore } from '../state/peer-tables'
import { TextField } from '../ui/field'
import { Switch } from '../ui/switch'
import { Hint, OnOff, SettingsSection } from './section'

const SAVED_MS = 1000
/**
 * The order matters: the mount effect destructures the answers by position as welcome, footer,
 * logo and sync.
 */
const KEYS = ['cd.welcome_message', 'cd.footer_text', 'cd.show_logo', 'peer_sync_enabled']

export function CustomerDisplayTab() {
  const { t } = useTranslation()
  const [texts, setTexts] = useState({ welcome: '', footer: '' })
  const [showLogo, setShowLogo] = useState(true)
  const [shared, setShared] = useState(true)
  const [saved, markSaved] = useSavedMark()

  useEffect(() => {
    // The answers may arrive after the tab has been left; the cleanup sets this flag so that they
    // are then dropped.
    let closed = false
    Promise.all(KEYS.map((key) => api.getSetting(key))).then(
      ([welcome, footer, logo, sync]) => {
        if (closed) return
        setTexts({ welcome: welcome ?? '', footer: footer ?? '' })
        // Only a stored '0' means off. A setting that was never saved counts as on, which matches
        // the initial state.
        setShowLogo(logo !== '0')
        setShared(sync !== '0')
        usePeerTablesStore.getState().setSyncEnabled(sync !== '0')
      },
      () => {},
    )
    return () => {
      closed = true
    }
  }, [])

  // A failed write rejects before the mark is set, so the check mark appears only for a stored
  // value. Each caller has to handle that rejection.
  async function store(key: string, value: string) {
    await api.setSetting(key, value)
    markSaved()
  }

  async function share(on: boolean) {
    // Flips the switch at once and turns it back if the write fails; in that case neither the
    // store nor the shell hears of the change.
    setShared(on)
    try {
      await store('peer_sync_enabled', on ? '1' : '0')
    } catch {
      return setShared(!on)
    }
    usePeerTablesStore.getState().setSyncEnabled(on)
    // The setting is stored by now, so a failure of this call is ignored and the switch stays as
    // it is.
    void api.invoke('peer:set-sync', { enabled: on }).catch(() => {})
  }

  // Builds one text field. Typing changes only local state; blur stores the text and then updates
  // the display. An emptied field is stored as '' but sent to the display as null.
  const line = (name: 'welcome' | 'footer', key: string, field: string, placeholder: string) => (
    <TextField
      aria-label={placeholder}
      placeholder={placeholder}
      value={texts[name]}
      onChange={({ target }) => setTexts({ ...texts, [name]: target.value })}
      onBlur={() =>
        void store(key, texts[name]).then(
          () => updateCustomerDisplay({ [field]: texts[name] || null }),
          () => {},
        )
      }
    />
  )

  return (
    <>
      <p className="flex min-h-6 items-center gap-2 text-sm text-muted-foreground">
        {t('pos.settings.cd_live_hint')}
        <span role="status">{saved && <CircleCheck className="size-5 text-success-ink" />}</span>
      </p>
      <Switch
        on={shared}
        label={t('psm_sync_title')}
        hint={t('psm_sync_hint')}
        onChange={(on) => void share(on)}
      />
      <SettingsSection label={t('pos.settings.cd_welcome')} icon={MessageSquare}>
        {line('welcome', 'cd.welcome_message', 'welcome_message', t('pos.settings.cd_welcome_placeholder'))}
      </SettingsSection>
      <SettingsSection label={t('pos.settings.cd_footer')} icon={TextCursorInput}>
        {line('footer', 'cd.footer_text', 'footer_text', t('pos.settings.cd_footer_placeholder'))}
      </SettingsSection>
      <SettingsSection label={t('pos.settings.cd_logo')} icon={Image}>
        <OnOff
          label={t('pos.settings.cd_logo')}
          on={showLogo}
          onText={t('pos.settings.cd_logo_show')}
          offText={t('pos.settings.cd_logo_hide')}
          onChange={(on) => {
            setShowLogo(on)
            void store('cd.show_logo', on ? '1' : '0').then(
              () => updateCustomerDisplay({ show_logo: on }),
              () => {},
            )
          }}
        />
      </SettingsSection>
      <Hint>{t('pos.settings.cd_accent_note')}</Hint>
    </>
  )
}

/** A check mark for a moment after each save. */
function useSavedMark() {
  const [saved, setSaved] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const mark = () => {
    setSaved(true)
    // A second save restarts the countdown. With saves at 0 ms and 600 ms the mark goes at 1600
    // ms, not at 1000 ms.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setSaved(false), SAVED_MS)
  }
  return [saved, mark] as const
}
