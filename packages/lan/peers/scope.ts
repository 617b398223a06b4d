// The company whose tills may talk to each other; empty for a till that was never connected.

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** For what tills may read of each other. Two tills without a company belong together. */
export const sameStore = (own: string, other: unknown): boolean => trimmed(other) === own

/** For what changes data, or shows fiscal data: the company must be known. */
export const mutationAllowed = (own: string, other: unknown): boolean => own !== '' && sameStore(own, other)
