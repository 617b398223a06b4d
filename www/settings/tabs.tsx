/*
 * Lists the tabs of the settings in one table, with the title, the icon, the screen and the
 * conditions for showing each. visibleTabs filters that table for the present user and flags and
 * keeps its order, and TabKey is derived from it.
 */
import {
  CreditCard,
  Headset,
  Info,
  type LucideIcon,
  Monitor,
  Palette,
  Printer,
  RefreshCw,
  RotateCcw,
  SlidersHorizontal,
} from 'lucide-react'
import type { ComponentType } from 'react'
import type { Translate } from '../shell/i18n/translator'
import { AboutTab } from './about-tab'
import { AppearanceTab } from './appearance-tab'
import { CustomerDisplayTab } from './customer-display-tab'
import { GeneralTab } from './general-tab'
import { PrinterSettingsSection } from './printers/printer-settings-section'
import { RdpTab } from './rdp-tab'
import { ResetTab } from './reset-tab'
import { UpdateTab } from './update-tab'
import { VivaTab } from './viva-tab'

interface SettingsTab {
  key: string
  /**
   * A function, so the title is looked up with the translator in use at that moment instead of
   * being fixed when the module loads.
   */
  title: (t: Translate) => string
  icon: LucideIcon
  /** Who sees it; without it everybody does. */
  only?: 'supervisor'
  /**
   * Has to be in the set given to visibleTabs; a tab without one depends on no flag.
   */
  flag?: string
  /**
   * Rendered without props of its own, so a screen has to fetch what it shows.
   */
  Screen: ComponentType
}

/** A new tab is an entry here. */
export const TABS = [
  {
    key: 'general',
    title: (t) => t('pos.settings.tab_general'),
    icon: SlidersHorizontal,
    Screen: GeneralTab,
  },
  {
    key: 'appearance',
    title: (t) => t('pos.settings.tab_appearance'),
    icon: Palette,
    Screen: AppearanceTab,
  },
  {
    key: 'printer',
    title: (t) => t('printer.tab'),
    icon: Printer,
    only: 'supervisor',
    Screen: PrinterSettingsSection,
  },
  {
    key: 'viva',
    // The same in every language, so the translator is ignored.
    title: () => 'Viva TPE',
    icon: CreditCard,
    only: 'supervisor',
    flag: 'module.viva_terminal',
    Screen: VivaTab,
  },
  {
    key: 'customer',
    title: (t) => t('pos.settings.tab_customer'),
    icon: Monitor,
    only: 'supervisor',
    Screen: CustomerDisplayTab,
  },
  {
    key: 'update',
    title: (t) => t('update.tab'),
    icon: RefreshCw,
    only: 'supervisor',
    Screen: UpdateTab,
  },
  { key: 'rdp', title: (t) => t('rdp.tab'), icon: Headset, only: 'supervisor', Screen: RdpTab },
  {
    key: 'reset',
    title: (t) => t('pos.settings.tab_reset'),
    icon: RotateCcw,
    only: 'supervisor',
    Screen: ResetTab,
  },
  { key: 'about', title: (t) => t('about.tab'), icon: Info, Screen: AboutTab },
] as const satisfies readonly SettingsTab[]

/**
 * The table is declared as const, which keeps the keys literal: this is 'general' | 'appearance'
 * and so on, and grows with a new entry.
 */
export type TabKey = (typeof TABS)[number]['key']

/**
 * Both conditions must hold: the 'viva' tab needs a supervisor and 'module.viva_terminal', so a
 * supervisor without that flag doesn't get it. The table is widened to SettingsTab first, because
 * its literal entries don't all have the two optional fields.
 */
export const visibleTabs = (supervisor: boolean, flags: ReadonlySet<string>): readonly SettingsTab[] =>
  (TABS as readonly SettingsTab[]).filter(
    ({ only, flag }) => (!only || supervisor) && (!flag || flags.has(flag)),
  )
