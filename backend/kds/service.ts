import { createKdsService, type KdsService } from '@zoltpos/pos-services/kds/service'
import { perTill } from '@zoltpos/runtime/memory'
import type { Till } from '@zoltpos/till/till'
import { savePrinterConfig } from '../printing/config'

/** One for the process. On a till it only answers; on a kitchen display the start sequence runs its step. */
export const kdsService = perTill<KdsService, Till>((till) =>
  createKdsService(till, (config) => {
    savePrinterConfig(till.settings, config)
    till.printer.reload()
  }),
)
