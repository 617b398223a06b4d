import type { Clock } from './clock'

/** The work's answer, or undefined when it takes longer; the work itself goes on. */
export async function within<T>(clock: Clock, ms: number, work: Promise<T>): Promise<T | undefined> {
  let stop = () => {}
  const patience = new Promise<undefined>((done) => {
    stop = clock.after(ms, () => done(undefined))
  })
  try {
    return await Promise.race([work, patience])
  } finally {
    stop()
  }
}
