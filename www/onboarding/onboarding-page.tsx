/*
 * Leads through the setup of a till in steps: country, business, modules and shop. The page takes
 * one setup object from useOnboarding and hands it to the screen of the present step; the screens
 * keep no state, they show the choices and report changes back to it. The footer moves with go()
 * and, on the last step, calls finish(). Tile serves where one of several is chosen, CheckCard
 * where something is switched on or off.
 */
import { ArrowLeft, ArrowRight, Check, Sparkles } from 'lucide-react'
import { type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { LanguageSwitcher } from '../login/language-switcher'
import { BUSINESS_TYPES } from '../state/business-types'
import { holdIdle } from '../state/idle-holds'
import { MODULES, type Module } from '../state/module-catalog'
import { AppLogo } from '../ui/app-logo'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Field, TextField } from '../ui/field'
import { FlagIcon } from '../ui/flag-icon'
import { ModuleIcon } from '../ui/module-icon'
import { COUNTRIES, type Onboarding, STEPS, type Step, useOnboarding } from './use-onboarding'

/**
 * The Record type demands a screen for each Step, so a new step without one does not compile. The
 * screens are function declarations and therefore exist here already, though they are written
 * further down.
 */
const SCREENS: Record<Step, (props: { setup: Onboarding }) => ReactNode> = {
  country: CountryStep,
  business: BusinessStep,
  modules: ModulesStep,
  shop: ShopStep,
}

/** The first screen of a new till. */
export default function OnboardingPage() {
  const { t } = useTranslation()
  // The arrow passes on what holdIdle returns, and React runs that as the cleanup when the page
  // goes. Braces without a return would lose it.
  useEffect(() => holdIdle('onboarding'), [])
  const setup = useOnboarding()
  // The number counts from 1: with four steps the bar starts at 25 % and is full on the last one.
  // While busy, neither footer button can be pressed.
  const { step, number, busy } = setup
  // Needs the capital letter, as JSX takes a lower-case name for an HTML tag.
  const Screen = SCREENS[step]
  // The step is the key of the main area, so each step is mounted anew, scrolled to its top and
  // faded in. The button on the right has it too, so that the next step gets a new element instead
  // of the one just pressed.
  return (
    <div className="flex h-full flex-col">
      <header className="flex shrink-0 flex-wrap items-center gap-x-4 gap-y-2 border-b bg-card px-4 py-3 sm:px-6">
        <AppLogo className="size-10" />
        <p className="min-w-0 flex-1 font-semibold leading-tight">
          ZoltPOS
          <span className="block text-sm font-normal text-muted-foreground">{t('onboarding.title')}</span>
        </p>
        <LanguageSwitcher compact />
        <span className="text-sm font-medium text-muted-foreground tabular-nums">
          {t('onboarding.step', { n: number, total: STEPS.length })}
        </span>
      </header>
      <div className="h-1 shrink-0 bg-muted">
        <div
          className="h-full bg-primary transition-[width] duration-300"
          style={{ width: `${(number / STEPS.length) * 100}%` }}
        />
      </div>
      <main key={step} className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <div className="mx-auto flex max-w-5xl animate-fade flex-col gap-6 px-4 py-8 sm:px-6">
          <Screen setup={setup} />
        </div>
      </main>
      <footer className="flex shrink-0 justify-between gap-3 border-t bg-card px-4 py-4 sm:px-6">
        <Button variant="outline" size="lg" disabled={number === 1 || busy} onClick={() => setup.go(-1)}>
          <ArrowLeft className="size-5" aria-hidden />
          {t('common.back')}
        </Button>
        {number < STEPS.length ? (
          <Button key={step} size="lg" className="min-w-40" disabled={busy} onClick={() => setup.go(1)}>
            {t('common.continue')}
            <ArrowRight className="size-5" aria-hidden />
          </Button>
        ) : (
          <Button
            key={step}
            size="lg"
            className="min-w-40"
            disabled={busy}
            onClick={() => void setup.finish()}
          >
            <Sparkles className="size-5" aria-hidden />
            {t(busy ? 'onboarding.configuring' : 'onboarding.start_app')}
          </Button>
        )}
      </footer>
    </div>
  )
}

const Heading = ({ hint, children }: { hint: string; children: ReactNode }) => (
  <header>
    <h1 className="text-balance text-2xl font-semibold sm:text-3xl">{children}</h1>
    <p className="mt-2 text-pretty text-muted-foreground">{hint}</p>
  </header>
)

interface TileProps {
  chosen: boolean
  onClick: () => void
  icon: ReactNode
  title: string
  /**
   * Ends up inside a button, so it should be inline content without controls of its own.
   */
  children: ReactNode
}

/**
 * A press reports the choice again even if the tile is already chosen; it never takes it back. The
 * state is told by aria-pressed as well as by the tick, which is placed over the corner, hence the
 * padding beside the title.
 */
const Tile = ({ chosen, onClick, icon, title, children }: TileProps) => (
  <button
    type="button"
    aria-pressed={chosen}
    onClick={onClick}
    className={mergeClassNames(
      'relative flex gap-4 rounded-xl border-2 bg-card p-4 text-left transition-colors hover:bg-accent',
      chosen && 'border-primary bg-primary-soft hover:bg-primary-soft',
    )}
  >
    <span className="shrink-0 pt-0.5 text-primary-ink">{icon}</span>
    <span className="min-w-0 flex-1">
      <span className="block pr-8 font-semibold">{title}</span>
      <span className="text-sm text-muted-foreground">{children}</span>
    </span>
    {chosen && (
      <span className="absolute top-3 right-3 rounded-full bg-primary p-1 text-primary-foreground">
        <Check className="size-4" strokeWidth={3} aria-hidden />
      </span>
    )}
  </button>
)

function CountryStep({ setup: { choices, change } }: { setup: Onboarding }) {
  const { t } = useTranslation()
  // The fiscal text knows two cases: IT has its own, and whatever else is chosen gets the other. A
  // country added to COUNTRIES would show that second text until it has a branch here.
  return (
    <>
      <Heading hint={t('onboarding.country_hint')}>{t('onboarding.country_question')}</Heading>
      <div className="grid gap-3 sm:grid-cols-2">
        {COUNTRIES.map(({ code, flag, label, currency, note }) => (
          <Tile
            key={code}
            chosen={code === choices.country}
            onClick={() => change({ country: code })}
            icon={<FlagIcon code={flag} className="h-6 w-9" />}
            title={label}
          >
            <b className="font-medium">{currency}</b> · {t(note)}
          </Tile>
        ))}
      </div>
      <CheckCard checked={choices.fiscalRequired} onChange={(fiscalRequired) => change({ fiscalRequired })}>
        <span className="block font-medium">{t('onboarding.fiscal_required')}</span>
        <span className="text-sm text-muted-foreground">
          {t(choices.country === 'IT' ? 'onboarding.fiscal_required_it' : 'onboarding.fiscal_required_be')}
        </span>
      </CheckCard>
    </>
  )
}

/**
 * The type is set through chooseBusiness, not through the general change() that the country and
 * the shop fields use. Labels and descriptions appear as BUSINESS_TYPES has them, without passing
 * through t().
 */
function BusinessStep({ setup: { choices, chooseBusiness } }: { setup: Onboarding }) {
  const { t } = useTranslation()
  return (
    <>
      <Heading hint={t('onboarding.business_hint')}>{t('onboarding.business_question')}</Heading>
      <div className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
        {BUSINESS_TYPES.map(({ key, label, icon, description }) => (
          <Tile
            key={key}
            chosen={key === choices.businessType}
            onClick={() => chooseBusiness(key)}
            icon={<ModuleIcon name={icon} className="size-7" />}
            title={label}
          >
            {description}
          </Tile>
        ))}
      </div>
    </>
  )
}

/**
 * Worked out once when the module is loaded. What is adminOnly appears in neither group, and an
 * offered module lands in exactly one of the two, by its implemented flag.
 */
const OFFERED = MODULES.filter(({ adminOnly }) => !adminOnly)
const READY = OFFERED.filter(({ implemented }) => implemented)
const PREVIEWS = OFFERED.filter(({ implemented }) => !implemented)

function ModulesStep({ setup }: { setup: Onboarding }) {
  const { t } = useTranslation()
  const { businessType } = setup.choices
  // If no entry has this key, the hint shows the key itself.
  const label = BUSINESS_TYPES.find(({ key }) => key === businessType)?.label ?? businessType
  return (
    <>
      <Heading hint={t('onboarding.modules_hint', { label })}>{t('onboarding.modules_question')}</Heading>
      <ModuleGroup
        setup={setup}
        title={t('onboarding.modules_ready_label', { count: READY.length })}
        modules={READY}
      />
      <ModuleGroup
        setup={setup}
        title={t('onboarding.modules_preview_label', { count: PREVIEWS.length })}
        hint={t('onboarding.modules_preview_hint')}
        modules={PREVIEWS}
      />
    </>
  )
}

interface ModuleGroupProps {
  /**
   * Handed on whole, because the group both reads the chosen modules and toggles them.
   */
  setup: Onboarding
  title: string
  hint?: string
  modules: Module[]
}

/**
 * Serves both groups: previews can be ticked like the others and differ by their badge. The new
 * state that CheckCard reports is ignored, since toggleModule gets just the key.
 */
function ModuleGroup({ setup, title, hint, modules }: ModuleGroupProps) {
  const { t } = useTranslation()
  return (
    <section>
      <h2 className="font-semibold">{title}</h2>
      {hint && <p className="text-sm text-muted-foreground">{hint}</p>}
      <div className="mt-3 grid gap-3 sm:grid-cols-2">
        {modules.map(({ key, label, icon, description, implemented }) => (
          <CheckCard
            key={key}
            checked={setup.choices.modules.has(key)}
            onChange={() => setup.toggleModule(key)}
          >
            <span className="flex flex-wrap items-center gap-2 font-medium">
              <ModuleIcon name={icon} className="size-5 text-primary-ink" />
              {label}
              {!implemented && <Badge variant="secondary">{t('onboarding.preview_badge')}</Badge>}
            </span>
            <span className="text-sm text-muted-foreground">{description}</span>
          </CheckCard>
        ))}
      </div>
    </section>
  )
}

interface CheckCardProps {
  checked: boolean
  /**
   * Gets the state after the click, not the one before.
   */
  onChange: (checked: boolean) => void
  children: ReactNode
}

/**
 * The label encloses the box, so a click anywhere on the card switches it. The box is controlled:
 * it shows what the parent passes in, and a parent that does not store the change leaves it as it
 * was.
 */
const CheckCard = ({ checked, onChange, children }: CheckCardProps) => (
  <label
    className={mergeClassNames(
      'flex cursor-pointer gap-3 rounded-xl border bg-card p-4 transition-colors',
      checked && 'border-primary/60 bg-primary-soft',
    )}
  >
    <input
      type="checkbox"
      checked={checked}
      onChange={({ target }) => onChange(target.checked)}
      className="mt-0.5 size-6 shrink-0 accent-primary"
    />
    <span className="min-w-0 flex-1">{children}</span>
  </label>
)

function ShopStep({ setup: { choices, change } }: { setup: Onboarding }) {
  const { t } = useTranslation()
  // Called as a plain function and not used as a component. A component defined in here would be a
  // new type on each render, so React would mount the input again and the caret would be lost
  // after every letter. Typing in the VAT field reports { vat: … } and no other member. The
  // control props are spread first, so value and onChange given here win over any among them.
  const field = (member: 'name' | 'address' | 'vat', label: string, placeholder?: string) => (
    <Field label={label}>
      {(control) => (
        <TextField
          {...control}
          autoFocus={member === 'name'}
          className="h-12"
          placeholder={placeholder}
          value={choices[member]}
          onChange={({ target }) => change({ [member]: target.value })}
        />
      )}
    </Field>
  )
  // Coming back to this step mounts it anew, so the name field takes the focus again each time.
  return (
    <>
      <Heading hint={t('onboarding.shop_hint')}>{t('onboarding.shop_title')}</Heading>
      <div className="panel flex max-w-2xl flex-col gap-5 rounded-xl border bg-card p-5">
        {field('name', `${t('onboarding.business_name')} *`)}
        {field('address', t('onboarding.address'))}
        {field('vat', t('onboarding.vat'), 'IT 12345678901')}
      </div>
    </>
  )
}
