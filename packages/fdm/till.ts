import type { Till } from '@zoltpos/till/till'

/** What the Belgian module's work needs of the till, and of the program that it runs in. */
export interface FdmTill
  extends Pick<Till, 'db' | 'settings' | 'vault' | 'clock' | 'events' | 'log' | 'cloud' | 'peers'> {
  app: {
    version: string
    /** An installed till never signs with the simulator. */
    packaged: boolean
    /** Why this machine's time can't stand on fiscal documents, or null. */
    clockProblem(): { reason: 'timezone' | 'clock' } | null
  }
}
