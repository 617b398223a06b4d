/*
 * Plays random card payments against a terminal that loses messages, with a till that may die at
 * any wait, and checks that the payments on each order match what the cards paid. The fake
 * terminal's `sessions` are the truth; the till knows only the answers that reach it and its
 * stored open charges. Each step starts or resumes a charge, waits on the test clock, then either
 * restarts the till or usually lets the cashier settle.
 */
import type { PaymentLine } from '@zoltpos/pos-core/payments'
import { chargeId } from '@zoltpos/pos-core/payments'
import { declineCharges, openCharge } from '@zoltpos/terminals/card-charges'
import { type VivaLine, vivaTerminal } from '@zoltpos/terminals/viva'
import { expect, test } from 'vitest'
import { openCounter } from '../receipts/testing'

/** The same numbers in every run. */
function dice(seed: number) {
  // The state must never be 0, or every roll would be 0. Seed 1 starts at 7919, the next state is
  // 382258049, and its remainder by 3 is 2, so the first step picks `o3`.
  let state = seed
  return (sides: number) => {
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

interface Session {
  ref: string
  amount: number
  state: 'PROCESSING' | 'SUCCESS' | 'FAILURE'
}

/** A terminal on a bad line: requests get lost on their way there, and answers on their way back, or can't be read. */
function badTerminal(roll: (sides: number) => number) {
  const sessions = new Map<string, Session>()
  const line: VivaLine = async (method, path, body) => {
    // Thrown before the sessions are touched, so this payment never began. The loss after
    // `answer()` looks the same to the till, yet there the card may have been charged.
    if (roll(5) === 0) throw new Error('request lost')
    const answer = (): [number, unknown] => {
      if (method === 'POST') {
        const { sessionId, amount, merchantReference: ref } = body as Record<string, string>
        // A session id is taken once, so a repeated request can't charge the card again.
        if (sessions.has(sessionId!)) return [409, null]
        const busy = [...sessions.values()].find(({ state }) => state === 'PROCESSING')
        if (busy) {
          // Its guest doesn't wait for the till.
          if (roll(2)) busy.state = 'SUCCESS'
          return [200, { state: 'BUSY_ERROR' }]
        }
        sessions.set(sessionId!, { ref: ref!, amount: Number(amount), state: 'PROCESSING' })
        return [200, { state: 'PROCESSING' }]
      }
      const known = sessions.get(path.split('/').at(-1)!)
      if (!known) return [404, null]
      if (known.state === 'PROCESSING' && roll(2)) known.state = roll(4) ? 'SUCCESS' : 'FAILURE'
      return [
        200,
        { state: known.state, payloadData: { saleResponse: { amount: known.amount, eventId: 1003 } } },
      ]
    }
    const [status, told] = answer()
    if (roll(5) === 0) throw new Error('answer lost')
    if (roll(8) === 0) return { status: roll(2) ? 500 : 200, body: null }
    return { status, body: told }
  }
  const paidFor = (ref: string) =>
    [...sessions.values()]
      .filter((each) => each.ref === ref && each.state === 'SUCCESS')
      .map(({ amount }) => amount)
  return { line, sessions, paidFor }
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'lost answers, dead tills and other guests (%i): each card pays once, and all of it is on its order',
  async (seed) => {
    const roll = dice(seed * 7919)
    const shop = openCounter()
    const { line, sessions, paidFor } = badTerminal(roll)
    const ids = ['o1', 'o2', 'o3']
    // Sixty steps of at most 7.00 come to 420, so no order is ever paid in full.
    for (const id of ids) shop.order(id, [{ unit_price: 1000 }])
    // New till and database objects over the same store: what was kept in memory for the old
    // objects is lost, as in a restart, while what was written remains.
    const desk = () => ({ ...shop.till, db: { ...shop.till.db } })
    let till = desk()
    let terminal = vivaTerminal(till, () => line)
    for (const [key, value] of Object.entries({ enabled: '1', host: '192.168.1.5', port: '8443' }))
      till.settings.set(`viva.${key}`, value)
    const restart = () => {
      till = desk()
      terminal = vivaTerminal(till, () => line)
    }
    async function answerTo<T>(work: Promise<T>): Promise<T | 'till died'> {
      // Wrapped in an object, so that an answer of `null` still counts as an end.
      let end: { value: T } | undefined
      void work.then((value) => (end = { value }))
      for (let waited = 0; !end; waited++) {
        await till.clock.advance(1500)
        // The work is left unfinished, not cancelled.
        if (roll(12) === 0) return 'till died'
        if (waited > 200) throw new Error('no end')
      }
      return end.value
    }
    /** As the register does it; the cashier reads the truth off the terminal. */
    async function record(order: string, cents: number) {
      // Read before the payment is added. The id comes from the order and the time of the charge,
      // so recording the same charge twice gives the same id.
      const at = openCharge(till.db, order)?.at ?? till.clock.now()
      const payment = {
        id: chargeId({ orderId: order, at }),
        media: 'card',
        amount: cents / 100,
      } as PaymentLine
      await shop.orders['db:orders:add-payment'](order, payment)
    }
    async function settle(
      order: string,
      cents: number,
      answer: { ok: boolean; code?: string } | null,
      before: number,
    ) {
      if (answer?.ok) return record(order, cents)
      if (['DECLINED', 'BUSY', 'CANCELLED', 'TERMINAL_ERROR'].includes(answer?.code ?? '')) return
      // Whoever still looks for his card is waited for.
      for (const session of sessions.values()) if (session.state === 'PROCESSING') session.state = 'FAILURE'
      // More successful sessions than payments recorded before means that this card did pay.
      if (paidFor(order).length > before) await record(order, cents)
      else till.db.write((tx) => declineCharges(tx, order))
    }

    for (let step = 0; step < 60; step++) {
      const order = ids[roll(ids.length)]!
      const open = openCharge(till.db, order)
      // A payment already recorded for the open charge is left out, or it would hide that charge's
      // own success from the comparison in `settle`.
      const recorded = shop.orders['db:orders:money-taken'](order)!.payments.filter(
        ({ id }) => !open || id !== chargeId(open),
      ).length
      // Some guests pay the same amount.
      const cents = open?.cents ?? [500, 500, 700][roll(3)]!
      // A charge with an unknown outcome is resumed, not started afresh, since a second payment
      // could charge the card twice.
      const ask = open && !open.approved ? terminal.resume(order) : terminal.pay(cents, order)
      const answer = await answerTo(ask)
      if (answer === 'till died') restart()
      else if (roll(6)) await settle(order, cents, answer, recorded)
    }

    for (const order of ids) {
      const { payments } = shop.orders['db:orders:money-taken'](order)!
      const open = openCharge(till.db, order)
      // A card may have paid without the till having heard. That amount is allowed as long as its
      // charge is still open, because it can yet be recorded.
      const unheard = open && !open.approved && paidFor(order).length > payments.length ? [open.cents] : []
      expect([...payments.map(({ amount }) => Math.round(amount * 100)), ...unheard].sort()).toEqual(
        paidFor(order).sort(),
      )
    }
  },
)
