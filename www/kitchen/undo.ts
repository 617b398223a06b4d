/** So long a cook may take back what he has just tapped. */
export const UNDO_MS = 8_000

const READ_MS = 600

/** Whoever taps sooner means what another cook's tap has just replaced. */
export const isRead = ({ since }: { since: number }) => Date.now() - since >= READ_MS
