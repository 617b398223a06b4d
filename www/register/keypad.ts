import { usePosScreenStore } from './screen'

const screen = usePosScreenStore

/** Digits of a code, of a quantity, or of an article's number. */
export const setEntry = (entry: string) => screen.setState({ entry })
export const setPendingQty = (pendingQty: number | null) => screen.setState({ pendingQty })

export function toggleSearch() {
  const searchOpen = !screen.getState().searchOpen
  screen.setState({ searchOpen, ...(!searchOpen && { search: '' }) })
}
