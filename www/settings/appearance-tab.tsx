import { Check, ImageIcon, Lock } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { primaryColorFromLogo, useAppStore } from '../state/appearance'
import {
  ACCENT_PALETTE,
  APPEARANCE_PRESETS,
  type Appearance,
  FONT_FAMILIES,
  FONT_SCALES,
  ILLUSTRATION_MODES,
  normalizeStatusBarPlacement,
  parseHexColorInput,
  RADIUS_OPTIONS,
  RETAIL_THEMES,
  STATUS_BAR_PLACEMENTS,
} from '../state/appearance-options'
import { Button } from '../ui/button'
import { TextField } from '../ui/field'
import { Notice } from '../ui/notice'
import { Segmented } from '../ui/segmented'
import { Spinner } from '../ui/spinner'
import { TouchSelect } from '../ui/touch-select'
import { Hint, SettingsSection, ThemeModeChoice } from './section'

const keysOf = <Table extends object>(table: Table) => Object.keys(table) as (keyof Table & string)[]

export function AppearanceTab() {
  const { t } = useTranslation()
  const { appearance, appearanceLocked, setAppearance, resetAppearance } = useAppStore()
  if (appearanceLocked) {
    return (
      <Notice tone="info" icon={Lock} title={t('pos.settings.appearance_locked_title')}>
        {t('pos.settings.appearance_locked_desc')}
      </Notice>
    )
  }

  /** A row of words, one of which is the value of a member. */
  function choice<Member extends keyof Appearance>(
    member: Member,
    label: string,
    options: readonly { value: Appearance[Member] & string; label: ReactNode }[],
    value = appearance[member],
  ) {
    return (
      <SettingsSection label={label}>
        <Segmented
          label={label}
          value={value as Appearance[Member] & string}
          options={options}
          onChange={(next) => setAppearance({ [member]: next })}
        />
      </SettingsSection>
    )
  }

  return (
    <>
      <Hint>{t('pos.settings.appearance_personal_desc')}</Hint>
      <SettingsSection label={t('pos.settings.appearance_themes')}>
        <div className="grid grid-cols-2 gap-2 sm:grid-cols-4">
          {APPEARANCE_PRESETS.map(({ key, label, swatch, values }) => (
            <ThemeCard key={key} label={label} onClick={() => setAppearance(values)}>
              <span className="flex gap-1">
                {swatch.map((colour) => (
                  <Dot key={colour} colour={colour} />
                ))}
              </span>
            </ThemeCard>
          ))}
          <LogoCard />
        </div>
      </SettingsSection>
      <AccentColour />
      <AccentText />
      <div className="grid gap-6 sm:grid-cols-2">
        <SettingsSection label={t('pos.settings.general_mode')}>
          <ThemeModeChoice mode={appearance.mode} onChange={(mode) => setAppearance({ mode })} />
        </SettingsSection>
        {choice('surface', t('pos.settings.appearance_surface'), [
          { value: 'solid', label: t('pos.settings.surface_solid') },
          { value: 'glass', label: t('pos.settings.surface_glass') },
        ])}
      </div>
      {choice(
        'radius',
        t('pos.settings.appearance_radius'),
        keysOf(RADIUS_OPTIONS).map((value) => ({ value, label: t(`pos.settings.radius_${value}`) })),
      )}
      {choice(
        'fontScale',
        t('pos.settings.appearance_font_size'),
        keysOf(FONT_SCALES).map((value) => ({ value, label: t(`pos.settings.scale_${value}`) })),
      )}
      <SettingsSection label={t('pos.settings.appearance_font')}>
        <TouchSelect
          aria-label={t('pos.settings.appearance_font')}
          value={appearance.fontFamily}
          onChange={({ target }) => setAppearance({ fontFamily: target.value as Appearance['fontFamily'] })}
        >
          {keysOf(FONT_FAMILIES).map((key) => (
            <option key={key} value={key}>
              {t(`pos.settings.font_${key}`)}
            </option>
          ))}
        </TouchSelect>
      </SettingsSection>
      {choice(
        'retailTheme',
        t('pos.settings.retail_theme'),
        RETAIL_THEMES.map((value) => ({
          value,
          label: t(`pos.settings.retail_theme_${value === 'windows-classic' ? 'classic' : 'original'}`),
        })),
        appearance.retailTheme ?? 'zoltpos-original',
      )}
      {choice(
        'statusBar',
        t('pos.settings.status_bar'),
        STATUS_BAR_PLACEMENTS.map((value) => ({ value, label: t(`pos.settings.status_bar_${value}`) })),
        normalizeStatusBarPlacement(appearance.statusBar),
      )}
      <div className="flex flex-col gap-2">
        {choice(
          'illustrations',
          t('pos.settings.illustrations'),
          ILLUSTRATION_MODES.map((value) => ({ value, label: t(`pos.settings.illustrations_${value}`) })),
          appearance.illustrations ?? 'animated',
        )}
        <Hint>{t('pos.settings.illustrations_hint')}</Hint>
      </div>
      <Button
        variant="ghost"
        className="h-12 self-start text-primary-ink"
        onClick={() => void resetAppearance()}
      >
        {t('pos.settings.appearance_back_to_shop')}
      </Button>
    </>
  )
}

const Dot = ({ colour }: { colour: string }) => (
  <span className="size-5 rounded-full border border-input" style={{ background: colour }} />
)

interface ThemeCardProps {
  label: string
  disabled?: boolean
  onClick: () => void
  children: ReactNode
}

const ThemeCard = ({ label, disabled, onClick, children }: ThemeCardProps) => (
  <button
    type="button"
    disabled={disabled}
    onClick={onClick}
    className="flex min-h-16 flex-col items-start justify-center gap-2 rounded-xl border bg-card px-3 py-2.5 text-left text-sm font-medium transition-colors hover:bg-accent disabled:opacity-60"
  >
    {children}
    {label}
  </button>
)

/** Takes the accent from the shop's logo. */
function LogoCard() {
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  async function choose() {
    setBusy(true)
    const primaryColor = await primaryColorFromLogo()
    if (primaryColor) useAppStore.getState().setAppearance({ primaryColor })
    setBusy(false)
  }
  return (
    <ThemeCard label={t('pos.settings.theme_logo')} disabled={busy} onClick={() => void choose()}>
      {busy ? <Spinner className="size-5" /> : <ImageIcon className="size-5 text-muted-foreground" />}
    </ThemeCard>
  )
}

function AccentColour() {
  const { t } = useTranslation()
  const { appearance, setAppearance } = useAppStore()
  /** What stands in the field while it isn't a whole colour. */
  const [typed, setTyped] = useState<string | null>(null)
  const choose = (primaryColor: string) => {
    setTyped(null)
    setAppearance({ primaryColor })
  }
  const label = t('pos.settings.appearance_accent')
  return (
    <SettingsSection label={label}>
      <div className="flex flex-wrap items-center gap-2">
        {ACCENT_PALETTE.map(({ name, color }) => {
          const isCurrent = color.toLowerCase() === appearance.primaryColor.toLowerCase()
          return (
            <button
              key={color}
              type="button"
              title={name}
              aria-label={name}
              aria-pressed={isCurrent}
              onClick={() => choose(color)}
              style={{ background: color }}
              className="flex size-touch items-center justify-center rounded-full border-4 border-card-solid text-white"
            >
              {isCurrent && <Check className="size-5 drop-shadow" strokeWidth={3} />}
            </button>
          )
        })}
        <ColourPicker label={label} value={appearance.primaryColor} onPick={choose} />
        <TextField
          aria-label={label}
          className="w-32 font-mono"
          value={typed ?? appearance.primaryColor}
          onChange={({ target }) => {
            const { show, commit } = parseHexColorInput(target.value)
            if (!show) return
            setTyped(target.value)
            if (commit) setAppearance({ primaryColor: commit })
          }}
          onBlur={() => setTyped(null)}
        />
      </div>
    </SettingsSection>
  )
}

function AccentText() {
  const { t } = useTranslation()
  const { appearance, setAppearance } = useAppStore()
  const chosen = appearance.accentTextColor?.toUpperCase() ?? 'AUTO'
  const label = t('pos.settings.appearance_accent_text')
  return (
    <SettingsSection label={label}>
      <div className="flex items-center gap-2">
        <Segmented
          label={label}
          className="flex-1"
          value={chosen}
          onChange={(value) => setAppearance({ accentTextColor: value === 'AUTO' ? 'auto' : value })}
          options={[
            { value: 'AUTO', label: t('pos.settings.accent_text_auto') },
            { value: '#FFFFFF', label: <Named colour="#FFFFFF" name={t('common.white')} /> },
            { value: '#111111', label: <Named colour="#111111" name={t('common.black')} /> },
          ]}
        />
        <ColourPicker
          label={t('pos.settings.accent_text_custom')}
          value={chosen === 'AUTO' ? '#000000' : chosen}
          onPick={(accentTextColor) => setAppearance({ accentTextColor })}
        />
      </div>
    </SettingsSection>
  )
}

const Named = ({ colour, name }: { colour: string; name: string }) => (
  <>
    <Dot colour={colour} />
    {name}
  </>
)

const ColourPicker = (props: { label: string; value: string; onPick: (colour: string) => void }) => (
  <input
    type="color"
    title={props.label}
    aria-label={props.label}
    value={props.value}
    onChange={({ target }) => props.onPick(target.value)}
    className="size-touch shrink-0 cursor-pointer rounded-lg border border-input bg-card-solid p-1"
  />
)
