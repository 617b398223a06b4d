import { useEffect, useState } from 'react'
import { loadModule } from '../shell/load-module'

/** Enough for paper. */
const SHARP = 240

interface QrImageProps {
  text: string
  /** Pixels of the picture; a smaller screen scales it down. */
  size: number
  alt: string
}

/** A QR code; a grey square while it is made, and when it can't be. */
export function QrImage({ text, size, alt }: QrImageProps) {
  const [made, setMade] = useState({ text: '', image: '' })
  useEffect(() => {
    let wanted = true
    loadModule(() => import('qrcode'))
      .then((qr) =>
        qr.toDataURL(text, { width: Math.max(size, SHARP), margin: 1, errorCorrectionLevel: 'M' }),
      )
      .then(
        (image) => wanted && setMade({ text, image }),
        (error) => console.error('[qr]', error),
      )
    return () => {
      wanted = false
    }
  }, [text, size])
  const style = { maxWidth: size }
  return made.text === text ? (
    <img src={made.image} alt={alt} style={style} className="w-full" />
  ) : (
    <span style={{ ...style, width: size }} className="block aspect-square rounded bg-black/15" />
  )
}
