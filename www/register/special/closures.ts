import type { Outcome } from '../../ui/notice'

export async function closeDay(_kind: 'x' | 'z'): Promise<Outcome | null> {
  throw new Error('not built: closing the day at the register')
}
