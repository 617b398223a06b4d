import type { Paths } from './answers'
import { cataloguePaths } from './paths/catalogue'
import { peoplePaths } from './paths/people'
import { salesPaths } from './paths/sales'
import { servicePaths } from './paths/service'
import { tillPaths } from './paths/till'

/** Without a till's token. */
export const OPEN_PATHS = new Set(['GET /api/health', 'GET /r/:token'])

export const PATHS: Paths = {
  ...tillPaths,
  ...cataloguePaths,
  ...peoplePaths,
  ...salesPaths,
  ...servicePaths,
}
