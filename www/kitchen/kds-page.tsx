/*
 * Lays out the kitchen display: header, tickets of the chosen station or of both side by side,
 * history, banners and the settings dialog. Mounting the page starts the feed of snapshots and of
 * printer health, and unmounting stops the kitchen feed. The parts read the shared board store
 * directly and write view, tab and setupOpen back to it, so little is handed down as props. Only
 * the tabs and the sorted tickets are worked out once here and passed on.
 */
import type { KdsTicket, Station } from '@zoltpos/pos-core/kitchen-display'
import {
  ChefHat,
  History,
  type LucideIcon,
  Settings,
  TriangleAlert,
  Undo2,
  Wifi,
  WifiOff,
  Wine,
} from 'lucide-react'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '../shell/i18n/keys'
import { subscribePrinterHealth, usePrinterHealthStore } from '../state/printer-health'
import { requireSupervisorAlways } from '../state/supervisor'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { LoadingScreen } from '../ui/loading-screen'
import { useRested } from '../ui/resting-hand'
import {
  followKitchen,
  inBoardOrder,
  isOffline,
  type StationTab,
  stationTabs,
  undoMove,
  useKdsBoard,
} from './board'
import { KdsHistory } from './kds-history'
import { KdsSetupDialog } from './kds-setup-dialog'
import { KdsTicketCard } from './kds-ticket-card'
import { TicketColumns } from './ticket-parts'

/**
 * The Record type makes the compiler ask for an entry whenever StationTab gains a member.
 */
const TABS: Record<StationTab, { icon: LucideIcon; name: TextKey }> = {
  kitchen: { icon: ChefHat, name: 'kds.view_kitchen' },
  bar: { icon: Wine, name: 'kds.view_bar' },
  both: { icon: ChefHat, name: 'kds.view_both' },
}
/**
 * From this width on, a display with two stations also offers them side by side.
 */
const WIDE = '(min-width: 1200px)'

function useWide() {
  // Read once in the initializer, so the first render already has the right tabs; the listener
  // below covers later changes such as turning the screen.
  const [wide, setWide] = useState(() => matchMedia(WIDE).matches)
  useEffect(() => {
    const query = matchMedia(WIDE)
    const changed = () => setWide(query.matches)
    query.addEventListener('change', changed)
    return () => query.removeEventListener('change', changed)
  }, [])
  return wide
}

/** The one page of a kitchen display. Nobody logs in here. */
export default function Kds() {
  // followKitchen returns its own stop function, which React runs as the cleanup. The empty list
  // keeps it to one subscription per mount.
  useEffect(followKitchen, [])
  useEffect(subscribePrinterHealth, [])
  // Each field is selected by itself, so the clock's changes to now don't render the whole page
  // again.
  const state = useKdsBoard((board) => board.state)
  const view = useKdsBoard((board) => board.view)
  const chosen = useKdsBoard((board) => board.tab)
  const setupOpen = useKdsBoard((board) => board.setupOpen)
  const tabs = stationTabs(state?.config.stations, useWide())
  // The chosen tab may be gone, for instance 'both' after the window has narrowed. The first tab
  // then stands in, while the store keeps the choice and it returns with the width. stationTabs
  // gives at least one tab, which is why the assertion holds.
  const tab = tabs.includes(chosen) ? chosen : tabs[0]!
  // Sorted again only when a snapshot brings another ticket array, not when the view or the tab
  // changes.
  const tickets = useMemo(() => inBoardOrder(state?.tickets ?? []), [state?.tickets])
  // Filtering keeps the board order. In the single view the tab is also the key of Tickets, so
  // switching stations mounts a fresh list instead of reusing the old one.
  const of = (station: Station) => tickets.filter((ticket) => ticket.station === station)
  return (
    <div className="flex h-full flex-col">
      <Header tabs={tabs} tab={tab} tickets={tickets} />
      <OfflineBanner />
      {!state ? (
        <LoadingScreen />
      ) : view === 'history' ? (
        <KdsHistory />
      ) : tab === 'both' ? (
        <div className="grid min-h-0 flex-1 grid-cols-2 divide-x">
          <Column station="kitchen" tickets={of('kitchen')} />
          <Column station="bar" tickets={of('bar')} />
        </div>
      ) : (
        <Tickets key={tab} tickets={of(tab)} />
      )}
      <PrinterAlarm />
      {setupOpen && <KdsSetupDialog onClose={() => useKdsBoard.setState({ setupOpen: false })} />}
    </div>
  )
}

/**
 * One half of the 'both' view. Its heading carries the number of tickets, since the 'both' tab
 * itself shows no count.
 */
function Column({ station, tickets }: { station: Station; tickets: KdsTicket[] }) {
  const { t } = useTranslation()
  const { icon: Icon, name } = TABS[station]
  return (
    <section className="flex min-h-0 flex-col">
      <h2 className="flex items-center gap-2 px-4 pt-3 text-xl font-semibold">
        <Icon className="size-6" />
        {t(name)} ({tickets.length})
      </h2>
      <Tickets tickets={tickets} />
    </section>
  )
}

function Tickets({ tickets }: { tickets: KdsTicket[] }) {
  const { t } = useTranslation()
  const empty = (
    <div className="m-auto p-8 text-center">
      <p className="text-3xl font-semibold">{t('kds.empty_title')}</p>
      <p className="mt-2 text-xl text-muted-foreground">{t('kds.empty_body')}</p>
    </div>
  )
  return (
    <TicketColumns className="py-4" empty={empty}>
      {tickets.map((ticket) => (
        <KdsTicketCard key={ticket.id} ticket={ticket} />
      ))}
    </TicketColumns>
  )
}

interface HeaderProps {
  tabs: StationTab[]
  tab: StationTab
  /**
   * The tickets of all stations, not just the open tab, so that a cook in the kitchen also sees
   * the count for the bar.
   */
  tickets: KdsTicket[]
}

function Header({ tabs, tab, tickets }: HeaderProps) {
  const { t } = useTranslation()
  const view = useKdsBoard((board) => board.view)
  // Counts by station alone, so tickets that are ready but still on the board are included. It
  // isn't used for 'both', which no ticket has as its station.
  const count = (station: StationTab) => tickets.filter((ticket) => ticket.station === station).length
  const openSettings = async () => {
    // The dialog opens only after the supervisor check has answered yes; until then, and on a no,
    // nothing changes on the page.
    if (await requireSupervisorAlways('kds_settings')) useKdsBoard.setState({ setupOpen: true })
  }
  return (
    <header className="panel flex flex-wrap items-center gap-2 border-b px-4 py-2">
      <span className="mr-2 text-lg font-semibold">{t('kds.brand')}</span>
      {view === 'history' ? (
        <Button
          variant="secondary"
          className="h-13 text-lg"
          onClick={() => useKdsBoard.setState({ view: 'board' })}
        >
          {t('kds.board')}
        </Button>
      ) : (
        tabs.map((each) => {
          // In the history these tabs give way to a single button back to the board. The tab in
          // the store is left alone, so the board reopens where it was.
          const { icon: Icon, name } = TABS[each]
          return (
            <Button
              key={each}
              variant={each === tab ? 'default' : 'secondary'}
              aria-pressed={each === tab}
              className="h-13 text-lg"
              onClick={() => useKdsBoard.setState({ tab: each })}
            >
              <Icon className="size-5" />
              {t(name)}
              {each !== 'both' && <Count count={count(each)} />}
            </Button>
          )
        })
      )}
      <div className="relative flex h-13 min-w-0 flex-1 items-center gap-4 max-lg:order-last max-lg:basis-full lg:justify-end">
        <Connection />
        <PrinterState />
        <News />
      </div>
      <Button
        variant={view === 'history' ? 'default' : 'ghost'}
        className="h-13 text-lg max-lg:ml-auto"
        aria-pressed={view === 'history'}
        onClick={() => useKdsBoard.setState({ view: view === 'history' ? 'board' : 'history' })}
      >
        <History className="size-5" />
        {t('kds.history')}
      </Button>
      <Button
        variant="ghost"
        className="size-13 px-0"
        aria-label={t('kds.settings')}
        onClick={() => void openSettings()}
      >
        <Settings className="size-6" />
      </Button>
    </header>
  )
}

/**
 * Zero is shown too, but in a quiet colour; from one ticket on the badge turns to the warning
 * colour.
 */
const Count = ({ count }: { count: number }) => (
  <span
    className={mergeClassNames(
      'min-w-7 rounded-full px-2 text-center text-base tabular-nums',
      count > 0 ? 'bg-warning text-warning-foreground' : 'bg-foreground/10',
    )}
  >
    {count}
  </span>
)

function Connection() {
  const { t } = useTranslation()
  // isOffline serves as the selector and yields a boolean, so this renders only when the
  // connection is lost or found, not on every tick.
  const offline = useKdsBoard(isOffline)
  const Icon = offline ? WifiOff : Wifi
  return (
    <span
      className={mergeClassNames(
        'flex items-center gap-1.5',
        offline ? 'text-warning-ink' : 'text-success-ink',
      )}
    >
      <Icon className="size-5" />
      {t(offline ? 'kds.offline' : 'kds.online')}
    </span>
  )
}

function PrinterState() {
  const { t } = useTranslation()
  const config = useKdsBoard((board) => board.state?.config)
  // Only the printer with the role 'main' matters for this line; PrinterAlarm takes its fault from
  // the queue instead.
  const fault = usePrinterHealthStore((health) => health.list.find(({ role }) => role === 'main')?.fault)
  if (!config) return null
  // A fault counts only while a printer is configured. Without one the line says so, whatever the
  // health list holds.
  if (config.printer && fault)
    return <span className="font-medium text-destructive-ink">{t(`pos.printer_health.title_${fault}`)}</span>
  const text = !config.printer
    ? 'kds.printer_none'
    : config.auto_print
      ? 'kds.printer_auto'
      : 'kds.printer_manual'
  return <span className="text-muted-foreground">{t(text)}</span>
}

function OfflineBanner() {
  const { t } = useTranslation()
  // Takes the whole board because the text counts seconds from now: a lastOkAt of 100,000 and a
  // now of 115,400 read as 15. While offline the clock ticks every second, so the number keeps
  // moving.
  const { state, now } = useKdsBoard()
  const offline = useRested(useKdsBoard(isOffline))
  // Before the first state the loading screen is up and no banner is needed. A state without
  // lastOkAt gets the text for a connection that never was.
  if (!state || !offline) return null
  return (
    <Banner tone="bg-warning text-warning-foreground">
      {state.lastOkAt
        ? t('kds.offline_body', { s: Math.round((now - state.lastOkAt) / 1000) })
        : t('kds.offline_never')}
    </Banner>
  )
}

/** At the foot, where it hides no ticket and moves the fewest. */
function PrinterAlarm() {
  const { t } = useTranslation()
  // Only the head of the queue is shown, so several faults don't stack up as banners and take room
  // from the tickets.
  const fault = useRested(usePrinterHealthStore(({ queue }) => queue[0]?.fault))
  const dismiss = usePrinterHealthStore((health) => health.dismiss)
  if (!fault) return null
  return (
    <Banner tone="bg-destructive text-destructive-foreground">
      <TriangleAlert className="size-7 shrink-0" />
      <span className="min-w-0 flex-1">
        <b className="block">{t(`pos.printer_health.title_${fault}`)}</b>
        {t(fault === 'offline' ? 'kds.printer_unreachable' : `pos.printer_health.action_${fault}`)}
      </span>
      <Button variant="secondary" className="h-12 px-6 text-lg" onClick={dismiss}>
        {t('pos.printer_health.ok')}
      </Button>
    </Banner>
  )
}

/** Lies over what nobody taps: a cook who goes on to the bar or the history would take back what is ready. */
function News() {
  const { t } = useTranslation()
  // A message goes before an undo offer, as both use the same place. offerUndo clears the message
  // for that reason; an offer covered by a later message shows again if it is still open when the
  // message ends.
  const { undo, message } = useKdsBoard()
  // Fills the nearest positioned ancestor, the relative box in the header around the connection
  // and printer state. Without that relative it would spread over a larger area and cover buttons.
  const place = 'absolute inset-0 rounded-lg'
  if (message) {
    const tone = message.ok
      ? 'bg-success text-success-foreground'
      : 'bg-destructive text-destructive-foreground'
    return <Banner tone={`${place} text-base leading-tight lg:max-xl:text-sm ${tone}`}>{message.text}</Banner>
  }
  if (!undo) return null
  return (
    <Banner tone={`${place} bg-foreground pr-0.5 text-background`}>
      <span className="min-w-0 flex-1 truncate">
        {t('kds.bumped', { name: undo.label, status: t(`kds.status_${undo.status}`) })}
      </span>
      <Button variant="secondary" className="h-12 text-lg" onClick={() => void undoMove()}>
        <Undo2 className="size-5" />
        {t('kds.undo')}
      </Button>
    </Banner>
  )
}

/**
 * The status role lets screen readers announce the text without moving the focus.
 */
const Banner = ({ tone, children }: { tone: string; children: ReactNode }) => (
  <div
    role="status"
    className={mergeClassNames('flex items-center gap-4 px-4 py-2 text-lg font-medium', tone)}
  >
    {children}
  </div>
)
