const AGAIN_MS = 1000

/** For what must not be guessed: a till whose main process is late is not one without tables and kitchen. */
export async function untilAnswered<T>(
  ask: () => Promise<T>,
  failed: (error: unknown) => void = () => {},
): Promise<T> {
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      failed(error)
      await new Promise((next) => setTimeout(next, AGAIN_MS))
    }
  }
}
