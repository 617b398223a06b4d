/** Asked for again while it runs, the work isn't begun a second time: the answer is `whileBusy`. */
export function oneAtATime<Args extends unknown[], Result, Busy = undefined>(
  work: (...args: Args) => Promise<Result>,
  whileBusy?: Busy,
) {
  let busy = false
  return async (...args: Args): Promise<Result | Busy> => {
    if (busy) return whileBusy as Busy
    busy = true
    try {
      return await work(...args)
    } finally {
      busy = false
    }
  }
}

/** A line of its own: each step waits for the one before it, whose failure doesn't stop it. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(step: () => Promise<Result>): Promise<Result> => {
    const run = last.then(step)
    last = run.catch(() => {})
    return run
  }
}
