/*
 * The till's kitchen page: a header with counts, station switch and refresh, and below it the
 * cards of all open orders. Everything is read from the kitchen store, which `loadKitchen` fills,
 * both on a regular poll and on a tap on refresh. Own orders come first, sorted by waiting time,
 * and the tickets of other tills follow. Marking something ready leaves an undo in the store,
 * which the header then offers as a banner.
 */
import { BadgeCheck, ChefHat, RefreshCw, TriangleAlert, Undo2, Wine } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { parseCourseDefs, SUITE_COURSES_KEY, setCourseDefs } from '../register/courses'
import { api } from '../shell/api'
import { holdIdle } from '../state/idle-holds'
import { useLivePoll } from '../state/live-poll'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { LoadingScreen } from '../ui/loading-screen'
import { Segmented } from '../ui/segmented'
import { loadKitchen, longestFirst, showStation, undoReady, useKitchenStore } from './kitchen'
import { KitchenOrderCard } from './kitchen-order-card'
import { SharedKitchenTicketCard } from './shared-ticket-card'
import { TicketColumns } from './ticket-parts'

/**
 * Eight seconds, in milliseconds as the poll expects.
 */
const POLL_MS = 8_000

/** What this till's kitchen and bar still have to make, and below it what other tills sent. */
export default function Kitchen() {
  // The arrow returns what `holdIdle` returns, so React runs it as the clean-up when the page
  // closes. With braces around the body that would be lost.
  useEffect(() => holdIdle('kitchen'), [])
  // The store outlives the page, so without this it would reopen on the bar if that was the last
  // station shown. Effects run in the order they are declared, so the station is set before those
  // of the hooks below.
  useEffect(() => useKitchenStore.setState({ station: 'kitchen' }), [])
  useCourseNames()
  useLivePoll(loadKitchen, { intervalMs: POLL_MS })
  // Replaces just the cards; the header stays usable while they load.
  const loading = useKitchenStore((kitchen) => kitchen.loading)
  return (
    <div className="flex h-full flex-col">
      <Header />
      {loading ? <LoadingScreen /> : <Cards />}
    </div>
  )
}

/** The shop's own names of its courses; the page draws itself anew once they are there. */
function useCourseNames() {
  // The names are set through a plain call that React knows nothing of. Counting up is what makes
  // the page draw again; the number itself is not used.
  const [, redraw] = useState(0)
  useEffect(() => {
    // A failed read is ignored, and the course names stay as they were.
    api.getSetting(SUITE_COURSES_KEY).then(
      (stored) => {
        // The second argument says whether the shop has stored anything; null and an empty text
        // both give false.
        setCourseDefs(parseCourseDefs(stored), !!stored)
        redraw((count) => count + 1)
      },
      () => {},
    )
  }, [])
}

function Header() {
  const { t } = useTranslation()
  const station = useKitchenStore((kitchen) => kitchen.station)
  const own = useKitchenStore((kitchen) => kitchen.own)
  const shared = useKitchenStore((kitchen) => kitchen.shared)
  // Counts this till's orders from 20 minutes on, so waits of 25, 20 and 12 give 2. Tickets of
  // other tills are in the total beside it but not in this number.
  const urgent = own.filter(({ waitMinutes }) => waitMinutes >= 20).length
  // The inner box is `relative` because the undo banner fills it: title and badges get covered,
  // the station switch and the refresh button do not.
  return (
    <header className="flex flex-wrap items-center gap-3 px-4 pt-4 pb-3">
      <div className="relative flex min-h-13 min-w-0 flex-1 basis-72 flex-wrap items-center gap-3">
        <h1 className="mr-auto text-2xl font-semibold">{t('kitchen.title')}</h1>
        {urgent > 0 && (
          <Badge variant="destructive" className="animate-breathe px-3 py-1.5 text-base">
            <TriangleAlert className="size-4" />
            {t('kitchen.urgent', { count: urgent })}
          </Badge>
        )}
        <Badge variant="secondary" className="px-3 py-1.5 text-base">
          {t('kitchen.orders_count', { count: own.length + shared.length })}
        </Badge>
        <UndoBanner />
      </div>
      <Segmented
        label={t('kitchen.title')}
        value={station}
        onChange={showStation}
        options={[
          {
            value: 'kitchen',
            label: (
              <>
                <ChefHat className="size-5" />
                {t('kitchen.view_kitchen')}
              </>
            ),
          },
          {
            value: 'bar',
            label: (
              <>
                <Wine className="size-5" />
                {t('kitchen.view_bar')}
              </>
            ),
          },
        ]}
      />
      <Button
        variant="outline"
        size="icon"
        className="size-touch"
        aria-label={t('common.refresh')}
        onClick={() => void loadKitchen()}
      >
        <RefreshCw className="size-4" />
      </Button>
    </header>
  )
}

/** Lies over what nobody taps: a cook who goes on to the bar would take back what is ready. */
function UndoBanner() {
  const { t } = useTranslation()
  // The banner has no timer of its own and stays for as long as the store holds an undo.
  const undo = useKitchenStore((kitchen) => kitchen.undo)
  if (!undo) return null
  return (
    <div
      role="status"
      className="absolute inset-0 flex items-center gap-4 rounded-lg bg-foreground pr-0.5 pl-4 text-lg font-medium text-background"
    >
      <span className="min-w-0 flex-1 truncate">{t('kitchen.bumped', { name: undo.label })}</span>
      <Button variant="secondary" className="h-12 text-base" onClick={() => void undoReady()}>
        <Undo2 className="size-5" />
        {t('kitchen.undo')}
      </Button>
    </div>
  )
}

function Cards() {
  const { t } = useTranslation()
  const own = useKitchenStore((kitchen) => kitchen.own)
  const shared = useKitchenStore((kitchen) => kitchen.shared)
  const listed = useKitchenStore((kitchen) => kitchen.listed)
  // Sorted again when `own` is replaced, not on every draw.
  const sorted = useMemo(() => longestFirst(own), [own])
  const allClear = (
    <div className="m-auto flex flex-col items-center gap-2 p-8 text-center">
      <BadgeCheck className="size-16 text-success" />
      <p className="text-2xl font-semibold">{t('kitchen.all_clear')}</p>
      <p className="text-lg text-muted-foreground">{t('kitchen.no_pending')}</p>
    </div>
  )
  // A new `listed` changes the key, and React builds the columns afresh instead of updating them.
  // Shared tickets are keyed by till address and id together, as two tills may use the same id;
  // one without an address is keyed by its id alone.
  return (
    <TicketColumns key={listed} className="pb-4" empty={allClear}>
      {[
        ...sorted.map((entry) => <KitchenOrderCard key={entry.order.id} entry={entry} />),
        ...shared.map((ticket) => (
          <SharedKitchenTicketCard key={`${ticket._peerUrl ?? ''}${ticket.id}`} ticket={ticket} />
        )),
      ]}
    </TicketColumns>
  )
}
