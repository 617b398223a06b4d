import type { Settings } from '@zoltpos/local-db/settings'
import { isValidBeVat, isValidEstNo, isValidPosId } from '@zoltpos/pos-core/fiscal-belgium/identifiers'

/** How far the fiscal module is set up, for whoever helps the shop with it. */
export const fiscalStateForCloud = (settings: Settings) => ({
  sce_enabled: settings.flag('fdm.sce_enabled'),
  locked: settings.flag('fdm.sce_locked'),
  training: settings.flag('fdm.training'),
  mode: settings.text('fdm.mode'),
  missing: [
    !settings.text('fdm.url').trim() && 'url',
    !isValidBeVat(settings.text('fdm.vatNo')) && 'vatNo',
    !isValidEstNo(settings.text('fdm.estNo')) && 'estNo',
    !isValidPosId(settings.text('fdm.posId')) && 'posId',
  ].filter(Boolean),
})
