import { useEffect, useState } from 'react'

/** What is asked once, when the component appears; null until it is known, and when it can't be had. */
export function useAnswer<Told>(ask: () => Promise<Told>): Told | null {
  const [answer, setAnswer] = useState<Told | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once.
  useEffect(() => void ask().then(setAnswer, () => {}), [])
  return answer
}
