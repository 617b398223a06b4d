/** Two columns of eight. */
const RETAIL_GRID_SLOTS = 16
/** What the buttons to the previous and the next page take. */
const RETAIL_NAV_SLOTS = 2

/** The tiles of one page; without a second page there is nothing to turn. */
export function tilePage<Tile>(tiles: readonly Tile[], wanted: number) {
  const turns = tiles.length > RETAIL_GRID_SLOTS
  const size = turns ? RETAIL_GRID_SLOTS - RETAIL_NAV_SLOTS : RETAIL_GRID_SLOTS
  const pages = Math.max(1, Math.ceil(tiles.length / size))
  const page = Math.min(wanted, pages - 1)
  const shown = tiles.slice(page * size, (page + 1) * size)
  return { turns, page, pages, tiles: shown, empty: size - shown.length }
}
