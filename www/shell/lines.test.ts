/*
 * Checks which calls may start while others hang. `hanging` notes a channel when its call really
 * starts and keeps it open until `answer` is called, so `asked` shows the order in which lines
 * were given out.
 */
import { expect, test } from 'vitest'
import { createLines } from './lines'

/** A main process that answers only when it is told to. */
function hanging() {
  const onLine = createLines()
  const asked: string[] = []
  const answers = new Map<string, () => void>()
  return {
    asked,
    async ask(...channels: string[]) {
      for (const channel of channels)
        void onLine(channel, () => {
          asked.push(channel)
          return new Promise<void>((answer) => answers.set(channel, answer))
        })
      await settled()
    },
    async answer(channel: string) {
      answers.get(channel)!()
      await settled()
    },
  }
}
/**
 * The timer fires after all promise steps that are already due.
 */
const settled = () => new Promise((done) => setTimeout(done))

test('a silent back office and a printer that is off leave connections for the register', async () => {
  const { asked, ask } = hanging()
  await ask('selforder:pending', 'kiosk:pending', 'print:receipt', 'printer:open-drawer', 'codes:resolve')
  await ask('db:order-items:add', 'db:receipts:create', 'viva:pay')
  expect(asked).toEqual([
    'selforder:pending',
    'print:receipt',
    'db:order-items:add',
    'db:receipts:create',
    'viva:pay',
  ])
})

// The drawer overtakes `kiosk:pending`, which has waited longer; that one starts only when nothing
// else is waiting.
test('what a person waits for comes before what is looked up again and again', async () => {
  const { asked, ask, answer } = hanging()
  await ask('selforder:pending', 'print:receipt', 'kiosk:pending', 'printer:open-drawer', 'codes:resolve')
  await answer('selforder:pending')
  expect(asked.at(-1)).toBe('printer:open-drawer')
  await answer('print:receipt')
  await answer('printer:open-drawer')
  expect(asked.slice(-2)).toEqual(['codes:resolve', 'kiosk:pending'])
})
