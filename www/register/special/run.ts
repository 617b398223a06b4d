/*
 * Turns the table of functions into tiles for the present state, and runs the one that is pressed.
 * `tilesOf` leaves out what is not shown now and settles texts and availability; `search` and
 * `retailTiles` then narrow that list. Each tile keeps its definition in `of`, which is what
 * `runFunction` needs.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { searchText } from '@zoltpos/pos-core/spelling'
import type { Translate } from '../../shell/i18n/translator'
import { requireSupervisor } from '../../state/supervisor'
import type { Outcome } from '../../ui/notice'
import { FUNCTIONS, type SpecialFunction } from './functions'
import type { RegisterNow } from './now'

/** A function as it is shown now. */
export interface Tile extends Pick<SpecialFunction, 'id' | 'group' | 'icon' | 'danger'> {
  label: string
  desc: string
  disabled: boolean
  of: SpecialFunction
}

export const tilesOf = (now: RegisterNow, t: Translate): Tile[] =>
  (FUNCTIONS as readonly SpecialFunction[]).flatMap((of) => {
    // A function without a `shown` is there in every state.
    if (of.shown && !of.shown(now)) return []
    const { id, group, icon, danger } = of
    const [label, desc] = [of.label, of.desc].map((text) => t(typeof text === 'function' ? text(now) : text))
    return { id, group, icon, danger, label: label!, desc: desc!, disabled: of.disabled?.(now) ?? false, of }
  })

/** Those of a shop's till, in the order of its keys. */
const RETAIL: (typeof FUNCTIONS)[number]['id'][] = [
  'sf-discount',
  'sf-note',
  'sf-loyalty',
  'sf-giftcard',
  'sf-giftcard-create',
  'coupon',
  'quick-amount',
  'vidange',
  'avoir',
  'cancel-current',
  'change-lang',
  'hold-ticket',
  'resume-hold',
  'drawer',
  'reset',
  'sync-cloud',
  'old-ticket',
  'print-plu',
  'quit-app',
  'retail-settings',
  'retail-supervisor',
  'retail-logout',
]

/**
 * The order is that of `RETAIL`, not of `tiles`. An id without a tile now adds nothing, and a tile
 * whose id is not listed is left out.
 */
export const retailTiles = (tiles: readonly Tile[]): Tile[] =>
  RETAIL.flatMap((id) => tiles.find((tile) => tile.id === id) ?? [])

/** Asks for the right first. Answers how it went, where that has to be shown. */
export async function runFunction({ right, run }: SpecialFunction): Promise<Outcome | null> {
  // A refused right gives null, the same as a run with nothing to tell.
  if (right && !(await requireSupervisor(right))) return null
  try {
    const answer = await run()
    // Whatever a function returns without an `ok` counts as nothing to tell.
    return answer && typeof answer === 'object' && 'ok' in answer ? (answer as Outcome) : null
  } catch (error) {
    console.error('[pos]', error)
    return { ok: false, text: messageOf(error) }
  }
}

/** By label or description. */
export function search(tiles: readonly Tile[], typed: string): readonly Tile[] {
  // Both sides go through `searchText`, so they are compared in the same spelling.
  const wanted = searchText(typed)
  return tiles.filter(({ label, desc }) => searchText(`${label} ${desc}`).includes(wanted))
}
