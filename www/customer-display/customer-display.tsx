/*
 * The whole window that faces the customer. It subscribes to the sale once, and from then on each
 * patch lands in the shared store and redraws the parts that read it. Three things compete for the
 * screen: the screensaver takes all of it, an article card takes the middle and hides the loyalty
 * banner, and otherwise the mode decides. Colour, theme and language are applied beside this, to
 * the document and the translator.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { dateLocale } from '../format/locale'
import { Screensaver } from '../idle/screensaver'
import { useMinuteClock } from '../idle/use-minute-clock'
import { BrandMark } from './brand-mark'
import { CartView } from './cart-view'
import { CustomerBanner } from './customer-banner'
import { followSale, shownName, useShown } from './display-state'
import { PaymentView } from './payment-view'
import { ProductInfoCard } from './product-info-card'

/** What the customer sees of the sale. The page only listens. */
export default function CustomerDisplay() {
  // followSale hands back the function that stops listening, which React calls as the effect's
  // cleanup. The empty list keeps one subscription for as long as the page is mounted.
  useEffect(followSale, [])
  useLook()
  const shown = useShown()
  // This return comes after the hooks, so patches are still heard and the look still follows the
  // till while the screensaver runs. That is also how a later patch can end it. The gallery
  // interval is kept in seconds: without one, 6 becomes 6000 ms.
  if (shown.veille)
    return (
      <Screensaver
        mediaType={shown.idle_media_type ?? 'logo'}
        mediaSrc={shown.idle_media_base64}
        gallery={shown.idle_gallery}
        galleryIntervalMs={(shown.idle_gallery_interval ?? 6) * 1000}
        brandName={shown.business_name || 'ZoltPOS'}
        logoSrc={shown.logo_base64}
      />
    )
  // The article card does not touch the mode, so clearing product_info brings back the view that
  // was there before, or whatever mode has arrived since.
  return (
    <div className="flex h-full flex-col overflow-hidden">
      <TopBar />
      {!shown.product_info && <CustomerBanner />}
      <main className="flex min-h-0 flex-1 flex-col">
        {shown.product_info ? (
          <ProductInfoCard product={shown.product_info} />
        ) : (
          <ModeView mode={shown.mode} />
        )}
      </main>
      <Footer />
    </div>
  )
}

/** Colour, light and language follow the till. */
function useLook() {
  const { i18n } = useTranslation()
  const { accent, theme, lang } = useShown()
  useEffect(() => {
    // Set on the root element, so it applies to the whole document. An absent or empty accent puts
    // the default back.
    document.documentElement.style.setProperty('--primary', accent || '25 95% 53%')
  }, [accent])
  useEffect(() => {
    // Without a theme in the state the class stays as start.tsx set it from the stored theme.
    if (theme) document.documentElement.classList.toggle('dark', theme === 'dark')
  }, [theme])
  useEffect(() => {
    // The comparison skips a change to the language already in use.
    if (lang && lang !== i18n.language) void i18n.changeLanguage(lang)
  }, [lang, i18n])
}

/**
 * Picks the view for the middle of the page. Idle and closed share one layout and differ only in
 * the title, and the shop's own welcome text is used for idle alone. An unknown mode leaves the
 * middle empty while the bars stay.
 */
function ModeView({ mode }: { mode: string }) {
  const { t } = useTranslation()
  const { welcome_message } = useShown()
  switch (mode) {
    case 'idle':
      return <Greeting title={welcome_message || t('customerDisplay.idle.welcome')} />
    case 'closed':
      return <Greeting title={t('customerDisplay.closed.title')} />
    case 'cart':
      return <CartView />
    case 'payment':
      return <PaymentView />
    case 'thanks':
      return <Thanks />
    default:
      return null
  }
}

function Greeting({ title }: { title: string }) {
  // shownName puts the default name in place of an empty one, so the line under the title is never
  // blank for want of a name.
  const name = shownName(useShown())
  return (
    <div className="m-auto flex max-w-full flex-col items-center gap-8 p-8 text-center">
      <BrandMark size={120} />
      <div>
        <h1 className="text-balance text-6xl font-semibold tracking-tight">{title}</h1>
        <p className="mt-4 text-3xl text-muted-foreground">{name}</p>
      </div>
    </div>
  )
}

/**
 * Holds no timer of its own: apply in display-state.ts sets the mode back to idle six seconds
 * after it turned to thanks.
 */
function Thanks() {
  const { t } = useTranslation()
  return (
    <div className="m-auto flex animate-rise flex-col items-center gap-6 p-8 text-center">
      <svg viewBox="0 0 52 52" className="size-36" aria-hidden>
        <circle cx="26" cy="26" r="24" className="fill-success-soft stroke-success" strokeWidth="2" />
        <path
          d="M15 27l7.5 7.5L37.5 19"
          className="fill-none stroke-success"
          strokeWidth="4"
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      </svg>
      <h1 className="text-7xl font-semibold tracking-tight">{t('customerDisplay.thanks.title')}</h1>
      <p className="text-3xl text-muted-foreground">{t('customerDisplay.thanks.default_subtitle')}</p>
    </div>
  )
}

function TopBar() {
  const name = shownName(useShown())
  // The clock hook redraws the bar as time passes, even when no patch arrives.
  const now = useMinuteClock()
  // The h23 cycle counts hours from 00 to 23, so five past midnight reads 00:05 in every locale.
  return (
    <header className="panel flex items-center gap-4 border-b px-8 py-4">
      <BrandMark size={42} />
      <span className="min-w-0 flex-1 truncate text-2xl font-semibold">{name}</span>
      <span className="text-right">
        <span className="block text-2xl font-semibold leading-tight tabular-nums">
          {now.toLocaleTimeString(dateLocale(), { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })}
        </span>
        <span className="block text-sm first-letter:uppercase text-muted-foreground">
          {now.toLocaleDateString(dateLocale(), { weekday: 'long', day: 'numeric', month: 'long' })}
        </span>
      </span>
    </header>
  )
}

function Footer() {
  const { t } = useTranslation()
  // An empty footer text falls back to the translated label, just as a missing one does.
  const { footer_text } = useShown()
  return (
    <footer className="px-8 py-3 text-center text-sm text-muted-foreground">
      {footer_text || t('customerDisplay.footer.label')}
    </footer>
  )
}
