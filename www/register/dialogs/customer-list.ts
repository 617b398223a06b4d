/** The back office may name a new customer just before somebody taps: those on screen stay where they are. */
export function inPlace<C extends { id: string }>(shown: readonly C[], found: readonly C[]): C[] {
  const places = new Map(shown.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: C) => places.get(id) ?? shown.length
  return found.toSorted((a, b) => placeOf(a) - placeOf(b))
}
