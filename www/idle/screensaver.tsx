import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { imageSource } from '../state/appearance'
import { mergeClassNames } from '../ui/class-names'
import { Layer } from '../ui/layer'
import { Spinner } from '../ui/spinner'
import { useKeys } from '../ui/use-keys'
import { DeviceStatusIndicator } from './device-status-indicator'
import type { IdleConfig } from './idle-config'
import { LogoCard } from './logo-card'

interface ScreensaverProps {
  mediaType?: IdleConfig['mediaType']
  mediaSrc?: string | null
  gallery?: string[] | null
  galleryIntervalMs?: number
  brandName?: string
  logoSrc?: string | null
  /** Without it no touch ends the screensaver, and none is asked for. */
  onDismiss?: () => void
}

/** Covers the whole screen: the shop's logo and the time, a picture, a film, or pictures in turn. */
export const Screensaver = (props: ScreensaverProps) => (
  <Layer
    on="screensaver"
    role="img"
    aria-label="Veille"
    className="inset-0 animate-fade cursor-pointer bg-black"
    onClick={props.onDismiss}
  >
    <Content {...props} />
    <div className="pointer-events-none absolute top-5 right-6">
      <DeviceStatusIndicator variant="dark" />
    </div>
  </Layer>
)

function Content({
  mediaType = 'logo',
  mediaSrc,
  gallery,
  galleryIntervalMs = 6000,
  brandName = 'ZoltPOS',
  logoSrc,
  onDismiss,
}: ScreensaverProps) {
  // Enter and the like belong to what lies on top. A digit may be a code that somebody begins to type, or scans.
  useKeys(({ key }) => key.length > 1)
  const images = gallery?.filter(Boolean) ?? []
  const card = <LogoCard brandName={brandName} logoSrc={logoSrc} showHint={Boolean(onDismiss)} />

  if (mediaType === 'gallery' && images.length > 0)
    return <GalleryView images={images} intervalMs={galleryIntervalMs} />
  if (mediaType === 'image' && mediaSrc)
    return <img src={imageSource(mediaSrc)} alt={brandName} className="size-full object-contain" />
  if (mediaType === 'video')
    return <VideoView key={mediaSrc} source={mediaSrc} brandName={brandName} instead={card} />
  return card
}

const SHORTEST_MS = 2000

function GalleryView({ images, intervalMs }: { images: string[]; intervalMs: number }) {
  const [current, setCurrent] = useState(0)
  const count = images.length
  useEffect(() => {
    if (count < 2) return
    const timer = setInterval(() => setCurrent((at) => at + 1), Math.max(SHORTEST_MS, intervalMs))
    return () => clearInterval(timer)
  }, [count, intervalMs])
  return images.map((image, at) => (
    <img
      // biome-ignore lint/suspicious/noArrayIndexKey: a picture may come twice.
      key={at}
      src={imageSource(image)}
      alt=""
      className={mergeClassNames(
        'absolute inset-0 size-full object-contain transition-opacity duration-1000',
        at !== current % count && 'opacity-0',
      )}
    />
  ))
}

/** A film that the till has fetched lies on its disk, which a page reaches only through the till. */
function filmSource(source: string) {
  const name = /^file:.*\/idle-cache\/([^/]+)$/.exec(source)?.[1]
  const port = globalThis.ZoltNative?.port
  return name
    ? `${port ? `http://127.0.0.1:${port}` : ''}/idle-cache/${name}`
    : imageSource(source, 'video/mp4')
}

const VIDEO_START_MS = 30_000

interface VideoViewProps {
  source?: string | null
  brandName: string
  /** For a film that can't be played. */
  instead: React.ReactNode
}

function VideoView({ source, brandName, instead }: VideoViewProps) {
  const { t } = useTranslation()
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  useEffect(() => {
    if (state !== 'loading') return
    const timer = setTimeout(() => setState('failed'), VIDEO_START_MS)
    return () => clearTimeout(timer)
  }, [state])

  if (state === 'failed') return instead
  const ready = () => setState('ready')
  return (
    <>
      {source && (
        <video
          src={filmSource(source)}
          muted
          loop
          autoPlay
          playsInline
          onCanPlay={ready}
          onPlaying={ready}
          onError={() => setState('failed')}
          className={mergeClassNames('size-full object-cover', state === 'loading' && 'opacity-0')}
        />
      )}
      {state === 'loading' && (
        <div
          role="status"
          className="absolute inset-0 flex flex-col items-center justify-center gap-5 text-white"
        >
          <Spinner className="size-9 border-white/20 border-t-white" />
          <p className="text-2xl font-semibold">{brandName}</p>
          <p className="text-white/60">{t('idle.video_loading')}</p>
        </div>
      )}
    </>
  )
}
