import { join } from 'node:path'
import type { Host } from '../shell/host'

/** Illustrations that the back office published, as they came. */
export const designsDir = ({ dataDir }: Pick<Host, 'dataDir'>) => join(dataDir, 'designs')

/** Films for the idle screen. */
export const idleDir = ({ dataDir }: Pick<Host, 'dataDir'>) => join(dataDir, 'idle-cache')
