/*
 * Draws the footer line and keeps its contents fresh. Three hooks inside the bar read the till
 * names, follow the connection and ask for the next ticket number; they write to stores outside
 * the component, and the bar renders from those. As the stores outlive a single bar, a newly
 * mounted one starts with the last known values. After their cleanup these hooks discard answers
 * that are still on their way.
 */
import { pad2 } from '@zoltpos/pos-core/time'
import { type ReactNode, useEffect, useLayoutEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { DeviceStatusIndicator } from '../idle/device-status-indicator'
import { useMinuteClock } from '../idle/use-minute-clock'
import { api } from '../shell/api'
import { useAppVersion } from '../state/app-version'
import { useAuthStore } from '../state/auth'
import { usePeerTablesStore } from '../state/peer-tables'
import {
  type PrinterBadge,
  printerBadgeDetails,
  printerBadges,
  subscribePrinterHealth,
  usePrinterHealthStore,
} from '../state/printer-health'
import { NEXT_TICKET_POLL_MS, nextTicketNumber, useStatusBarStore } from '../state/status-bar'
import { mergeClassNames } from '../ui/class-names'
import { PrinterHealthChip } from './printer-fault'

type ModeBadge = 'refund' | 'vidange' | 'loyalty'

const NETWORK_POLL_MS = 10_000

/**
 * The Record type demands an entry for each mode and printer badge, so a badge added to either
 * type does not compile until it has its colours here.
 */
const STATUS_BADGE_STYLES: Record<ModeBadge | PrinterBadge, string> = {
  refund: 'bg-destructive text-white',
  printer: 'bg-destructive text-white',
  vidange: 'bg-success text-white',
  loyalty: 'bg-warning text-warning-foreground',
  paper_low: 'bg-warning-soft text-warning-ink',
}

interface StatusBarProps {
  badges?: ModeBadge[]
  /** Whose sale it is. */
  customer?: string
  /** The frame's own bar; a page's takes its place. */
  global?: boolean
}

/** One quiet line at the foot of the screen: who sells where, the next ticket, and what needs attention. */
export function StatusBar({ badges = [], customer, global = false }: StatusBarProps) {
  const { t } = useTranslation()
  const nextTicket = useStatusBarStore((state) => state.nextTicket)
  const { register, cashier } = useTillNames()
  const version = useAppVersion()
  const connection = useConnection()
  useReadTillNames()
  useNextTicket()
  useEffect(subscribePrinterHealth, [])
  // Before the first picture, which would have two bars.
  useLayoutEffect(() => (global ? undefined : useStatusBarStore.getState().addPageBar()), [global])

  return (
    <footer className="panel @container flex h-8 shrink-0 items-center gap-4 border-t px-4 text-xs tabular-nums text-muted-foreground">
      <div className="flex min-w-0 flex-1 gap-4 font-medium">
        <PeerNotice>
          <Fact name={t('pos.statusbar.register_title', { n: register })}>
            {t('pos.statusbar.register_abbr', { n: register })}
          </Fact>
          <Fact name={t('pos.statusbar.cashier_title', { n: cashier })} long>
            {t('pos.statusbar.cashier_abbr', { n: cashier })}
          </Fact>
          {nextTicket !== null && (
            <Fact name={t('pos.statusbar.ticket_title', { n: nextTicket })}>
              {t('pos.statusbar.ticket_abbr', { n: nextTicket })}
            </Fact>
          )}
        </PeerNotice>
      </div>
      <StatusBadges modes={badges} customer={customer} />
      <div className="flex min-w-fit flex-1 items-center justify-end gap-4 whitespace-nowrap">
        <DeviceStatusIndicator variant="bar" />
        {connection === 'backup' && <b className="text-destructive-ink">{t('pos.status_backup')}</b>}
        {connection === 'offline' && <b className="text-warning-ink">{t('pos.status_offline')}</b>}
        {version && <span className="@max-md:hidden">v{version}</span>}
        <Clock />
      </div>
      <PrinterHealthChip />
    </footer>
  )
}

const NOTICE_MS = 4500

/** A table that another till just took or freed, for a moment in the place of what stands there always. */
function PeerNotice({ children }: { children: ReactNode }) {
  const notice = usePeerTablesStore((state) => state.lastNotice)
  // A new notice cancels the running timer through the cleanup and gets its own full 4.5 seconds.
  // The timer clears the notice in the store, which brings the children back on the next render.
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => usePeerTablesStore.setState({ lastNotice: null }), NOTICE_MS)
    return () => clearTimeout(timer)
  }, [notice])
  return notice ? (
    <span role="status" className="truncate text-foreground">
      {notice}
    </span>
  ) : (
    children
  )
}

/** A long one gives way to the others. */
const Fact = ({ name, long, children }: { name: string; long?: boolean; children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: a fact, no group of form fields.
  <span role="group" title={name} aria-label={name} className={long ? 'truncate' : 'shrink-0'}>
    {children}
  </span>
)

function StatusBadges({ modes, customer }: { modes: ModeBadge[]; customer?: string }) {
  const { t } = useTranslation()
  const printers = usePrinterHealthStore((state) => state.list)
  const ofPrinters = printerBadges(printers)
  // Without badges the whole element is left out, so no empty status region or gap remains in the
  // bar.
  if (modes.length + ofPrinters.length === 0) return null
  const titleOf = (badge: ModeBadge | PrinterBadge) => t(`pos.statusbar.badge_${badge}_title`)
  // The page's modes come before the printer badges. The badge itself is the React key, so `modes`
  // must not hold the same one twice. A loyalty badge shows the customer's name when there is one,
  // and it is the one badge allowed to shrink, since a name can be long.
  return (
    <div role="status" className="flex min-w-0 gap-1.5">
      {[...modes, ...ofPrinters].map((badge) => (
        <span
          key={badge}
          title={
            badge === 'printer' || badge === 'paper_low'
              ? `${titleOf(badge)}\n${printerBadgeDetails(t, printers, badge)}`
              : titleOf(badge)
          }
          className={mergeClassNames(
            'max-w-36 truncate rounded-full px-2.5 py-0.5 font-semibold',
            badge !== 'loyalty' && 'shrink-0',
            STATUS_BADGE_STYLES[badge],
          )}
        >
          {(badge === 'loyalty' && customer) || t(`pos.statusbar.badge_${badge}`)}
        </span>
      ))}
    </div>
  )
}

function Clock() {
  const now = useMinuteClock()
  // getMonth counts from 0: March arrives as 2 and is printed as 03.
  const date = `${pad2(now.getDate())}/${pad2(now.getMonth() + 1)}/${now.getFullYear()}`
  return (
    <span>
      <span className="@max-xs:hidden">{date} </span>
      {`${pad2(now.getHours())}:${pad2(now.getMinutes())}`}
    </span>
  )
}

/** Kept between two bars, so that a change of page shows no dashes. */
const useTillNames = create(() => ({ register: '-', cashier: '-' }))

/** Reads the register's number and whoever sells; a dash until they are known. */
function useReadTillNames() {
  const name = useAuthStore((state) => state.currentStaff?.name)
  // Runs again when the signed-in name changes. The cleanup marks the former run as gone first, so
  // a slow answer that still carries the old name cannot overwrite the new one. A read that fails
  // changes nothing on screen.
  useEffect(() => {
    let gone = false
    const read = (key: string, put: (text: string) => Partial<ReturnType<typeof useTillNames.getState>>) =>
      api.getSetting(key).then(
        (value) => {
          if (!gone) useTillNames.setState(put(value?.trim() ?? ''))
        },
        () => {},
      )
    // Values are trimmed first: " 3 " shows as 3, while a missing or blank setting becomes a dash.
    void read('register_number', (text) => ({ register: text || '-' }))
    // The code from the settings wins over the signed-in name; the dash appears when both are
    // empty.
    void read('pos.cashier_code', (text) => ({ cashier: text || name || '-' }))
    return () => {
      gone = true
    }
  }, [name])
}

/**
 * Assumes a working line until the first answer, so that no warning flashes up at start.
 */
const useLine = create(() => ({ online: true, onBackup: false }))

function useConnection(): 'online' | 'backup' | 'offline' {
  const state = useLine()
  useEffect(() => {
    let gone = false
    // setState merges, so a caller may pass `online` alone and leave `onBackup` as it was.
    const change = (part: Partial<ReturnType<typeof useLine.getState>>) => {
      if (!gone) useLine.setState(part)
    }
    // The one source of `onBackup`. A reply whose `online` is not a boolean is ignored as a whole,
    // and a failed request waits for the next round.
    const ask = () =>
      api.invoke('net:info').then(
        (info: { online?: unknown; onBackup?: unknown } | null) => {
          if (typeof info?.online === 'boolean')
            change({ online: info.online, onBackup: Boolean(info.onBackup) })
        },
        () => {},
      )
    // Here just an explicit false means offline; an undefined answer counts as online.
    api.cloudOnlineStatus().then(
      (online) => change({ online: online !== false }),
      () => {},
    )
    // Reports a change at once instead of up to 10 seconds later with the next poll.
    const stop = api.onCloudOnlineChange((online) => change({ online: Boolean(online) }))
    void ask()
    const timer = setInterval(ask, NETWORK_POLL_MS)
    return () => {
      gone = true
      stop()
      clearInterval(timer)
    }
  }, [])
  // Offline outranks backup: with `online` false the backup flag is not looked at.
  if (!state.online) return 'offline'
  return state.onBackup ? 'backup' : 'online'
}

function useNextTicket() {
  useEffect(() => {
    let gone = false
    const ask = async () => {
      // Each request turns its own failure into null, so one failing does not throw away the
      // other's answer.
      const [answer, counter] = await Promise.all([
        api.invoke('db:receipts:next-number').catch(() => null),
        api.getSetting('receipt_counter').catch(() => null),
      ])
      // Read after the wait, not before, so the comparison uses the number the store holds now
      // rather than one from before the requests. A null result leaves the stored number alone.
      const { nextTicket, setNextTicket } = useStatusBarStore.getState()
      const next = nextTicketNumber(answer, counter, nextTicket)
      if (next !== null && !gone) setNextTicket(next)
    }
    // Asks again as soon as someone returns to the window, without waiting for the next poll.
    // visibilitychange also fires on hiding, hence the check.
    const seen = () => {
      if (!document.hidden) void ask()
    }
    void ask()
    const timer = setInterval(ask, NEXT_TICKET_POLL_MS)
    document.addEventListener('visibilitychange', seen)
    window.addEventListener('focus', seen)
    return () => {
      gone = true
      clearInterval(timer)
      document.removeEventListener('visibilitychange', seen)
      window.removeEventListener('focus', seen)
    }
  }, [])
}
