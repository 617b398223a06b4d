/** Whether this window is the customer's: no login, no questions, no sounds. */
export const isCustomerDisplay = ({
  pathname,
  hash,
  search,
}: Pick<Location, 'pathname' | 'hash' | 'search'>) =>
  `${pathname}${hash}`.includes('customer-display') || new URLSearchParams(search).get('customer') === '1'

/** The address at the start decides: the window keeps its role. */
export const customerDisplayWindow = typeof location !== 'undefined' && isCustomerDisplay(location)
