export interface Category {
  id: string
  parent_id?: string | null
  name: string
  color?: string | null
  icon?: string | null
}

/** Children below their parents, with their depth; one whose parent is gone stands at the top. */
export function categoryTree<C extends Category>(categories: readonly C[]): { category: C; depth: number }[] {
  const ids = new Set(categories.map((category) => category.id))
  const listed = new Set<string>()
  const below = (parent: string | null, depth: number): { category: C; depth: number }[] =>
    categories
      .filter(({ parent_id: id }) => (id && ids.has(id) ? id : null) === parent)
      .flatMap((category) => {
        if (listed.has(category.id)) return []
        listed.add(category.id)
        return [{ category, depth }, ...below(category.id, depth + 1)]
      })
  return below(null, 0)
}
