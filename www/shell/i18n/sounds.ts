import click from './click.ogg'
import error from './error.ogg'
import scan from './scan.ogg'

const elements = new Map<string, HTMLAudioElement>()

export const isSoundEnabled = () => read('sound_enabled') !== '0'

export const setSoundEnabled = (on: boolean) => write('sound_enabled', on ? '1' : '0')

/** The user's volume, 0 to 100. */
export function getSoundVolume(): number {
  const volume = Number.parseInt(read('sound_volume') ?? '', 10)
  return Number.isFinite(volume) ? percent(volume) : 100
}

export const setSoundVolume = (volume: number) => write('sound_volume', String(percent(Math.round(volume))))

export function playClickSound() {
  if (read('click_sound') !== '0') playSound(click, 0.45)
}

export const playScanSound = () => playSound(scan, 0.7)

export const playErrorSound = () => playSound(error, 0.7)

function playSound(file: string, baseVolume: number) {
  const volume = baseVolume * (getSoundVolume() / 100)
  if (!isSoundEnabled() || volume <= 0) return
  // A clone may sound while its own previous play still does.
  const sound = soundElement(file).cloneNode() as HTMLAudioElement
  sound.volume = Math.min(volume, 1)
  sound.play().catch(() => {})
}

/** Every press of the till answers with a click, before the pressed control does its work. */
export function installClickSound() {
  document.addEventListener('pointerdown', (event) => isPrimaryPress(event) && playClickSound(), true)
}

export const isPrimaryPress = (event: { isPrimary?: boolean; button?: number }) =>
  event.isPrimary !== false && (event.button ?? 0) === 0

function soundElement(file: string): HTMLAudioElement {
  const known = elements.get(file)
  if (known) return known
  const element = new Audio(file)
  element.preload = 'auto'
  elements.set(file, element)
  return element
}

const percent = (volume: number) => Math.min(Math.max(volume, 0), 100)

function read(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function write(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // A sound that cannot be kept is no reason to stop anybody.
  }
}
