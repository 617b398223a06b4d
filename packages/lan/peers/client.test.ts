/*
 * Feeds `createPeerAsk` one canned answer per case and tells by `total` whether it was believed:
 * it has to be ok, verified and a record that names the asker's company or none.
 */
import { expect, test } from 'vitest'
import { createPeerAsk } from './client'

const signed = { ok: true, status: 200, verified: true, text: '{"company_id":"shop","total":5}' }

test.each([
  ['a till of the shop', signed, 5],
  ['one that names no company, and has its key', { ...signed, text: '{"total":5}' }, 5],
  ['somebody without its key', { ...signed, verified: false }, undefined],
  ['a till that refuses', { ...signed, ok: false, status: 403 }, undefined],
  [
    'a till that was moved to another shop',
    { ...signed, text: '{"company_id":"other","total":5}' },
    undefined,
  ],
  ['no till at all', { ...signed, text: '<html>' }, undefined],
])('who is believed when a till asks: %s', async (_, answer, total) => {
  const ask = createPeerAsk(
    async () => answer,
    () => 'shop',
  )
  // Without a `body` this takes the GET branch. An answer that isn't believed comes back as null,
  // which `?.` turns into the undefined of the table.
  expect((await ask('http://till/peer/state'))?.total).toBe(total)
})
