import { usePosScreenStore } from '../screen'

/** Covers the register while the back office is asked: what it answers belongs to the sale as it stands. */
export async function askCloud<Told>(asked: Promise<Told>): Promise<Told | null> {
  usePosScreenStore.setState({ cloudBusy: true })
  try {
    return await asked
  } catch (error) {
    console.error('[pos] back office:', error)
    return null
  } finally {
    usePosScreenStore.setState({ cloudBusy: false })
  }
}
