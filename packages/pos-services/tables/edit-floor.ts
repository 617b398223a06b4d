import { markFloorDirty } from '@zoltpos/cloud-sync/shop/floor'
import { floorSync } from '@zoltpos/cloud-sync/shop/floor-sync'
import type { Tx } from '@zoltpos/local-db/store'
import { afterLast } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'

const scheduleFloorSync = afterLast(2000, (till: Till) => {
  floorSync(till).catch((error) => till.log.error('[floor]', error))
})

/** Changes the floor plan, and sends it once it has been left alone for 2 s, unless somebody has made a newer one. */
export function editFloor<T>(till: Till, work: (tx: Tx) => T): T {
  const result = till.db.write((tx) => {
    markFloorDirty(tx, till.clock.now())
    return work(tx)
  })
  scheduleFloorSync(till)
  return result
}
