/*
 * Lays out the settings screens: a section or a card puts a title, an optional hint and the
 * caller's controls together, and two ready choices are built on Segmented. Nothing here holds
 * state. The current value comes in through props and a new one leaves through onChange, so
 * storing it is up to the caller.
 */
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { Appearance } from '../state/appearance-options'
import { Segmented } from '../ui/segmented'

interface SettingsSectionProps {
  label: ReactNode
  icon?: LucideIcon
  /** What the choice means, below it. */
  hint?: ReactNode
  children: ReactNode
}

/**
 * The prop is renamed to Icon because JSX takes a lowercase tag for a plain HTML element.
 */
export const SettingsSection = ({ label, icon: Icon, hint, children }: SettingsSectionProps) => (
  <section className="flex flex-col gap-2.5">
    <h3 className="flex items-center gap-2 text-xs font-semibold tracking-wider text-muted-foreground uppercase">
      {Icon && <Icon className="size-4" aria-hidden />}
      {label}
    </h3>
    {children}
    {hint && <Hint>{hint}</Hint>}
  </section>
)

export const Hint = ({ children }: { children: ReactNode }) => (
  <p className="text-pretty text-sm text-muted-foreground">{children}</p>
)

interface CardProps {
  title: ReactNode
  hint?: ReactNode
  icon: LucideIcon
  children?: ReactNode
}

/** Settings that belong to one thing. */
export const SettingsCard = ({ title, hint, icon: Icon, children }: CardProps) => (
  <section className="flex flex-col gap-4 rounded-xl border bg-card p-4">
    <header className="flex gap-3">
      <span className="flex size-10 shrink-0 items-center justify-center rounded-lg bg-primary-soft text-primary-ink">
        <Icon className="size-5" aria-hidden />
      </span>
      <span className="min-w-0 flex-1 self-center">
        <h3 className="font-semibold leading-snug">{title}</h3>
        {hint && <Hint>{hint}</Hint>}
      </span>
    </header>
    {children}
  </section>
)

/**
 * Read off Appearance, so a change of the modes there reaches the props below by itself; the two
 * options are still listed by hand.
 */
type Mode = Appearance['mode']

export function ThemeModeChoice({ mode, onChange }: { mode: Mode; onChange: (mode: Mode) => void }) {
  const { t } = useTranslation()
  return (
    <Segmented<Mode>
      label={t('pos.settings.general_mode')}
      value={mode}
      onChange={onChange}
      options={[
        { value: 'dark', label: t('pos.settings.mode_dark') },
        { value: 'light', label: t('pos.settings.mode_light') },
      ]}
    />
  )
}

/** A switch whose two sides have names of their own. */
export function OnOff(props: {
  label: string
  on: boolean
  onText: string
  offText: string
  /**
   * Goes to both options, since the choice is blocked as a whole and not side by side.
   */
  disabled?: boolean
  onChange: (on: boolean) => void
}) {
  // Segmented works with named values here, so the boolean is translated both ways: false selects
  // 'off', and picking 'on' calls onChange(true).
  const { label, on, onText, offText, disabled, onChange } = props
  return (
    <Segmented<'on' | 'off'>
      label={label}
      value={on ? 'on' : 'off'}
      onChange={(value) => onChange(value === 'on')}
      options={[
        { value: 'on', label: onText, disabled },
        { value: 'off', label: offText, disabled },
      ]}
    />
  )
}
