import { markFloorDirty, pushLocalFloor } from '@zoltpos/cloud-sync/shop/floor'
import type { Tx } from '@zoltpos/local-db/store'
import { afterLast } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

const scheduleFloorPush = afterLast(2000, (till: Till) => {
  pushLocalFloor(till).catch((error) => till.log.error('[floor]', error))
})

/** Changes the floor plan, and sends it once it has been left alone for 2 s. */
export function editFloor<T>(till: Till, work: (tx: Tx) => T): T {
  const result = till.db.write((tx) => {
    markFloorDirty(tx, till.clock.now())
    return work(tx)
  })
  scheduleFloorPush(till)
  return result
}
