/*
 * Shows the cloud state it is given together with details that it fetches itself over 'net:info'.
 * The state line is there at once, while the details wait for the first answer and are replaced by
 * each later one. Details lays the answer out in rows and pairs each till on the local network
 * with its entry in the list of outdated ones, if there is one.
 */
import { RefreshCw } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDateTime } from '../format/time'
import { api } from '../shell/api'
import type { TextKey } from '../shell/i18n/keys'
import { isTextKey } from '../shell/i18n/translator'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { Dialog } from '../ui/dialog'
import { Spinner } from '../ui/spinner'
import type { CloudState } from './cloud-state'

/**
 * A till that lags behind in its data, its app or both. It has no id, so its url is what ties it
 * to an entry of lanPeers.
 */
interface OutdatedPeer {
  url: string
  pos_name?: string
  dataOutdated?: boolean
  appOutdated?: boolean
}

/**
 * The shape expected of the answer to 'net:info'. The answer is cast to it and not checked.
 */
interface NetworkInfo {
  onBackup: boolean
  cloudBase: string | null
  lastSync: string | null
  companyId: string | null
  hasPosToken: boolean
  serverBaseUrl: string | null
  bridgeMode: string
  relayPeer: string | null
  lanPeers: { id: string; url: string }[]
  outdatedPeers: OutdatedPeer[]
}

/**
 * Leaves out "busy", which the dialog shows as online. Being a Record, it won't compile if
 * CloudState gains a state that has no texts here.
 */
const STATES: Record<Exclude<CloudState, 'busy'>, { status: TextKey; cause: TextKey }> = {
  online: { status: 'net.status_online', cause: 'net.cause_online' },
  offline: { status: 'net.status_offline', cause: 'net.cause_offline' },
  not_connected: { status: 'nav.not_connected', cause: 'nav.cloud_not_connected_hint' },
  other_shop: { status: 'nav.not_connected', cause: 'nav.cloud_other_shop_hint' },
}

/** How this till reaches the cloud and the other tills. */
export function NetworkInfoDialog({ cloud, onClose }: { cloud: CloudState; onClose: () => void }) {
  const { t } = useTranslation()
  const [info, setInfo] = useState<NetworkInfo | null>(null)
  const [asking, setAsking] = useState(false)
  // Serves both the first load and the refresh button. The empty dependency list keeps the
  // function the same between renders; otherwise the effect below would ask again after every
  // answer.
  const ask = useCallback(async () => {
    setAsking(true)
    // A failed call becomes null here, so the lines after it still run and the button is released.
    const answer = (await api.invoke('net:info').catch(() => null)) as NetworkInfo | null
    // Null keeps what was known: a refresh that fails leaves the earlier details on screen.
    setInfo((known) => answer ?? known)
    setAsking(false)
  }, [])
  useEffect(() => void ask(), [ask])
  // A busy cloud has been reached and only asks for a pause, so it gets the text and colour of
  // online. The check also narrows the type, so that STATES can be read with what remains.
  const isWell = cloud === 'online' || cloud === 'busy'
  const { status, cause } = STATES[isWell ? 'online' : cloud]

  return (
    <Dialog
      width="md"
      title={t('net.title')}
      onClose={onClose}
      closeLabel={t('common.close')}
      footer={
        <Button variant="secondary" size="lg" disabled={asking} onClick={() => void ask()}>
          <RefreshCw className={mergeClassNames('size-4', asking && 'animate-spin')} />
          {t('common.refresh')}
        </Button>
      }
    >
      <p className={mergeClassNames('font-medium', isWell ? 'text-success-ink' : 'text-warning-ink')}>
        {t(status)}
      </p>
      {info ? (
        <Details cause={cause} info={info} />
      ) : (
        <p className="flex items-center gap-3 py-8 text-muted-foreground">
          <Spinner className="size-5" />
          {t('common.loading')}
        </p>
      )}
    </Dialog>
  )
}

/**
 * Drawn only once there is an answer, so info is never null here.
 */
function Details({ cause, info }: { cause: TextKey; info: NetworkInfo }) {
  const { t } = useTranslation()
  // The key is built at run time: a mode 'x' looks for 'net.bridge_x'. A mode that has no text is
  // shown as it came.
  const mode = `net.bridge_${info.bridgeMode}`
  // The type promises both lists, but the answer is unchecked; a missing one counts as empty.
  const peers = info.lanPeers ?? []
  const outdated = info.outdatedPeers ?? []
  return (
    <>
      <p className="mt-1 text-sm text-muted-foreground">{t(cause)}</p>
      <dl className="mt-4 divide-y text-sm">
        <Row name={t('net.cloud_server')}>{t(info.onBackup ? 'net.node_backup' : 'net.node_primary')}</Row>
        <Row name={t('net.cloud_url')}>{info.cloudBase}</Row>
        <Row name={t('net.pos_token')}>{t(info.hasPosToken ? 'common.yes' : 'common.no')}</Row>
        <Row name={t('net.company_id')}>{info.companyId}</Row>
        <Row name={t('net.last_sync')}>{formatDateTime(info.lastSync)}</Row>
        <Row name={t('net.local_server')}>{info.serverBaseUrl}</Row>
        <Row name={t('net.bridge_mode')}>{isTextKey(mode) ? t(mode) : info.bridgeMode}</Row>
        {info.relayPeer && <Row name={t('net.relay')}>{info.relayPeer}</Row>}
      </dl>
      <h3 className="mt-5 mb-2 text-sm font-semibold">
        {t('net.lan_peers')} ({peers.length})
      </h3>
      {peers.length === 0 && <p className="text-sm text-muted-foreground">{t('net.no_peer')}</p>}
      <ul className="flex flex-col gap-2">
        {peers.map(({ id, url }) => (
          <Peer key={id} url={url} outdated={outdated.find((peer) => peer.url === url)} />
        ))}
      </ul>
    </>
  )
}

/**
 * An empty value shows a dash, be it a null address or the empty text that formatDateTime gives
 * for null without a date. A number 0 would turn into a dash as well, so pass it as text.
 */
const Row = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="flex items-baseline gap-4 py-2.5">
    <dt className="flex-1 text-muted-foreground">{name}</dt>
    <dd data-selectable className="min-w-0 break-words text-right font-medium">
      {children || '—'}
    </dd>
  </div>
)

/**
 * No entry in the outdated list means up to date. An entry marks the till as behind even if
 * neither of its two flags is set.
 */
function Peer({ url, outdated }: { url: string; outdated?: OutdatedPeer }) {
  const { t } = useTranslation()
  // Data comes before app, and with both flags the badge joins the two texts with ' + '. With
  // neither, the join gives an empty text and the general tag takes over.
  const behind = [
    ...(outdated?.dataOutdated ? [t('net.tag_data')] : []),
    ...(outdated?.appOutdated ? [t('net.tag_app')] : []),
  ]
  return (
    <li className="flex items-center gap-3 rounded-lg bg-muted px-3 py-2.5 text-sm">
      <span className="min-w-0 flex-1 truncate">
        {outdated?.pos_name && <b className="font-semibold">{outdated.pos_name} </b>}
        {url}
      </span>
      {outdated ? (
        <Badge variant="warning">{behind.join(' + ') || t('net.tag_outdated')}</Badge>
      ) : (
        <Badge variant="success">{t('net.tag_uptodate')}</Badge>
      )}
    </li>
  )
}
