/*
 * Pushes display states in a row on one till and compares what each request carried, since what is
 * left out depends on the pushes before.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { accepted, testCloud, unreachable } from '../line/testing'
import { pushDisplayState } from './device-requests'

test('a picture of the customer’s display goes to the back office until that has it, and again after another one', async () => {
  const cloud = testCloud(() => unreachable)
  const till = testTill(openTestStore(), { cloud })
  const push = async (state: object) => {
    await pushDisplayState(till, state)
    return (cloud.asked.at(-1)!.body as { state: object }).state
  }
  const state = { mode: 'cart', logo_base64: 'logo', idle_gallery: ['a', 'b'] }
  expect(await push(state)).toEqual(state)
  cloud.reply = () => accepted()
  // The first push got no answer, so nothing counts as delivered and the pictures go again.
  expect(await push(state)).toEqual(state)
  expect(await push(state)).toEqual({ mode: 'cart' })
  // Null clears the logo there and forgets its digest here, so the next push carries the logo but
  // not the gallery.
  expect(await push({ logo_base64: null })).toEqual({ logo_base64: null })
  expect(await push(state)).toEqual({ mode: 'cart', logo_base64: 'logo' })
  // The token is part of the digest, so a new one makes every picture count as unsent.
  cloud.token = () => 'of another shop'
  expect(await push(state)).toEqual(state)
})
