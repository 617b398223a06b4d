/*
 * Runs the sound functions against a fake audio element and a map that stands in for the browser's
 * storage. A test stores settings, calls a play function and compares the volumes that the fake
 * noted. The map and the list of volumes start empty for each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import * as sounds from './sounds.ts'

const stored = new Map<string, string>()
let played: number[] = []

class FakeAudio {
  volume = 1
  cloneNode = () => new FakeAudio()
  async play() {
    played.push(Number(this.volume.toFixed(3)))
    // Every play is refused after its volume is noted, so the tests also need `playSound` to
    // swallow the rejection.
    throw new Error('the view refuses to play before the first touch')
  }
}

beforeEach(() => {
  stored.clear()
  played = []
  vi.stubGlobal('Audio', FakeAudio)
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})

// '55.7' is cut to 55, and 0.45 × 0.55 is noted as 0.248. '-5' becomes 0, which plays nothing at
// all, while 'loud' is no number and counts as 100.
test.each([
  [{}, [0.45, 0.7]],
  [{ sound_volume: '50' }, [0.225, 0.35]],
  [{ sound_volume: '55.7' }, [0.248, 0.385]],
  [{ sound_volume: 'loud' }, [0.45, 0.7]],
  [{ sound_volume: '150' }, [0.45, 0.7]],
  [{ sound_volume: '-5' }, []],
  [{ sound_enabled: '0', sound_volume: '100' }, []],
  [{ click_sound: '0' }, [0.7]],
])('with %o a click and a scan play at %o', (settings, volumes) => {
  for (const [key, value] of Object.entries(settings)) stored.set(key, value)
  sounds.playClickSound()
  sounds.playScanSound()
  expect(played).toEqual(volumes)
})

test('a volume is kept as a whole number from 0 to 100', () => {
  sounds.setSoundVolume(47.5)
  expect(stored.get('sound_volume')).toBe('48')
  sounds.setSoundVolume(-3)
  expect(stored.get('sound_volume')).toBe('0')
})

test('without storage the sounds play at full volume', () => {
  // Reading and writing now throw inside the module, so the 10 is lost and 100 applies.
  vi.stubGlobal('localStorage', undefined)
  sounds.setSoundVolume(10)
  sounds.playErrorSound()
  expect(played).toEqual([0.7])
})

test('neither a second finger nor the right button clicks', () => {
  expect(sounds.isPrimaryPress({ isPrimary: true, button: 0 })).toBe(true)
  expect(sounds.isPrimaryPress({ isPrimary: false, button: 0 })).toBe(false)
  expect(sounds.isPrimaryPress({ isPrimary: true, button: 2 })).toBe(false)
})
