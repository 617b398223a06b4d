import { readSetting } from '@zoltpos/local-db/settings'
import type { Till } from '@zoltpos/till/till'

/** A till keeps what it has to tell also while its sealed token can't be opened: the system's key store may be late. */
export const hasBackOffice = ({ db, cloud }: Pick<Till, 'db' | 'cloud'>): boolean =>
  Boolean(cloud.token() || readSetting(db, 'pos_token'))
