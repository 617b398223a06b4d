/**
 * Plays two tones one after the other through Web Audio and then closes the audio context. The
 * second ends at 0.22 + 0.15 = 0.37 s, well before the 800 ms timer closes it.
 */
const TONE_HZ = 880
const TONE_S = 0.15
const STARTS_S = [0, 0.22]

/** Two short tones that carry over a busy shop. */
export function playAlertBeep(volume = 1) {
  // 3 becomes 1, -1 becomes 0 and stays silent, and NaN plays at full loudness.
  const loudness = Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1
  if (loudness === 0) return
  try {
    const output = new AudioContext()
    for (const start of STARTS_S) {
      // An oscillator can be started only once, so each tone gets its own.
      const tone = output.createOscillator()
      const gain = output.createGain()
      tone.frequency.value = TONE_HZ
      gain.gain.value = 0.2 * loudness
      tone.connect(gain).connect(output.destination)
      tone.start(output.currentTime + start)
      tone.stop(output.currentTime + start + TONE_S)
    }
    setTimeout(() => void output.close().catch(() => {}), 800)
  } catch {
    // A till without sound.
  }
}
