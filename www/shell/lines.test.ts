import { expect, test } from 'vitest'
import { createLines } from './lines'

test('polls that hang leave connections for a payment, and take their turn', async () => {
  const onLine = createLines()
  const asked: string[] = []
  const answers = new Map<string, (answer: string) => void>()
  const ask = (channel: string) =>
    onLine(channel, () => {
      asked.push(channel)
      return new Promise<string>((answer) => answers.set(channel, answer))
    })
  const polls = ['selforder:pending', 'online:pending', 'kiosk:pending'].map(ask)
  void ask('db:receipts:create')
  expect(asked).toEqual(['selforder:pending', 'online:pending', 'db:receipts:create'])
  answers.get('online:pending')!('none')
  expect(await polls[1]).toBe('none')
  await Promise.resolve()
  expect(asked.at(-1)).toBe('kiosk:pending')
})
