/*
 * Joins the handlers of the path modules into one table, whose keys are the method and the path
 * pattern, and lists apart the few that need no token.
 */
import type { Paths } from './answers'
import { assistancePaths } from './paths/assistance'
import { bookingPaths } from './paths/booking'
import { cataloguePaths } from './paths/catalogue'
import { fiscalPaths } from './paths/fiscal'
import { guestPaths } from './paths/guests'
import { localNetworkPaths } from './paths/local-network'
import { peoplePaths } from './paths/people'
import { requestPaths } from './paths/requests'
import { salesPaths } from './paths/sales'
import { servicePaths } from './paths/service'
import { shiftPaths } from './paths/shifts'
import { tenderPaths } from './paths/tenders'
import { tillPaths } from './paths/till'

/** Without a till's token. */
export const OPEN_PATHS = new Set([
  'GET /api/health',
  'GET /r/:token',
  // Such a till has lost its token with its database.
  'POST /api/pos/db-key/recovery',
  'POST /api/pos/db-key/recovery/:id/poll',
])

/**
 * A key found in two tables would take its handler from the later one, without a warning, so each
 * method and path belongs in one table only.
 */
export const PATHS: Paths = {
  ...tillPaths,
  ...cataloguePaths,
  ...peoplePaths,
  ...shiftPaths,
  ...salesPaths,
  ...fiscalPaths,
  ...requestPaths,
  ...servicePaths,
  ...tenderPaths,
  ...bookingPaths,
  ...guestPaths,
  ...localNetworkPaths,
  ...assistancePaths,
}
