/*
 * Checks which address the till takes for its back office when the environment names none: its own
 * if that is https or on this machine, otherwise the default.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { primaryBase } from './addresses'

test.each([
  ['https://shop.test/', 'https://shop.test'],
  ['http://127.0.0.1:4000', 'http://127.0.0.1:4000'],
  ['http://shop.test', 'https://api.zoltpos.example'],
  ['javascript:1', 'https://api.zoltpos.example'],
  ['', 'https://api.zoltpos.example'],
])('with the own address "%s" the back office is %s', (own, base) => {
  const { settings } = testTill(openTestStore())
  settings.set('device.api_url', own)
  // What the back office calls so is another thing.
  settings.set('cloud.api_url', 'https://elsewhere.test')
  // The environment is empty on purpose: ZOLTPOS_API_URL would win over the setting.
  expect(primaryBase({}, settings)).toBe(base)
})
