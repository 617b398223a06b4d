/*
 * Puts the settings an earlier version may have left into a fresh store, migrates them twice and
 * checks the switch and the notice. Each row gives those settings, then the expected switch and
 * the expected notice.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test } from 'vitest'
import { isRdpConsentNoticePending, isRdpEnabled, migrateRdpConsent } from './consent'

test.each([
  ['a refusal stands unless somebody agreed later', { rdp_optin: '0', 'rdp.enabled': '1' }, true, false],
  ['a refusal stands', { rdp_optin: '0', 'rdp.server_installed': '1' }, false, false],
  ['a switch that is off stays off', { 'rdp.enabled': '0', 'rdp.server_installed': '1' }, false, false],
  ['an earlier yes counts', { rdp_optin: '1' }, true, false],
  ['a server of old was a yes, of which the shop is told', { 'rdp.server_installed': '1' }, true, true],
  ['nobody was ever asked', {}, false, false],
])('a consent to remote assistance that 1.1 left: %s', (_, earlier, enabled, notice) => {
  const till = testTill(openTestStore())
  for (const [key, value] of Object.entries(earlier)) till.settings.set(key, value)
  expect(migrateRdpConsent(till)).toEqual({ refused: !enabled })
  expect([isRdpEnabled(till.settings), isRdpConsentNoticePending(till.settings)]).toEqual([enabled, notice])
  // Only once: what somebody decides afterwards counts.
  till.settings.set('rdp.enabled', !enabled)
  // The switch may be off by now, yet refused is false: it speaks only for the run that did the
  // migration, and the marker ends this one early.
  expect(migrateRdpConsent(till)).toEqual({ refused: false })
  expect(isRdpEnabled(till.settings)).toBe(!enabled)
})
