interface Line {
  id?: string | null
  parent_item_id?: string | null
}

/** The lines with each add-on under its own dish, however late it was ordered. `idOf` names a line as add-ons do. */
export function underTheirDish<L extends Line>(
  lines: readonly L[],
  idOf: (line: L) => string | null | undefined = (line) => line.id,
): L[] {
  const ids = new Set(lines.map(idOf))
  const addOns = new Map<string, L[]>()
  const dishes: L[] = []
  for (const line of lines) {
    const dish = line.parent_item_id
    if (!dish || !ids.has(dish) || dish === idOf(line)) dishes.push(line)
    else addOns.set(dish, [...(addOns.get(dish) ?? []), line])
  }
  const withAddOns = (line: L): L[] => {
    const id = idOf(line) ?? ''
    const own = addOns.get(id) ?? []
    addOns.delete(id)
    return [line, ...own.flatMap(withAddOns)]
  }
  // Two lines that name each other are no dish of anybody: they still cost something.
  return [...dishes.flatMap(withAddOns), ...[...addOns.values()].flat()]
}
