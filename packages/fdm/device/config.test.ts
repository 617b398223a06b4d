/*
 * Covers how stored settings become a config, which gaps stop the till from signing, whose number
 * goes on an event, and what stays fixed once real events are signed. Each test starts with a
 * fresh store and an unpackaged app, in which the simulator is allowed. set writes under the fdm
 * prefix, and the tests then read the config back through readConfig.
 */
import { applyCloudFiscalConfig } from '@zoltpos/fiscal-engine/cloud-config'
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { beforeEach, expect, test } from 'vitest'
import { applyBeConfig } from '../settings'
import type { FdmTill } from '../till'
import { assertConfigured, employeeIdFor, readConfig } from './config'

let till: FdmTill
const open = (packaged = false) => {
  const app = { version: '1.0.0', packaged, clockProblem: () => null }
  till = { ...testTill(openTestStore()), app }
}
beforeEach(() => open())

const set = (fields: Record<string, string>) => {
  for (const [name, value] of Object.entries(fields)) till.settings.set(`fdm.${name}`, value)
}

// A row gives what is stored and the part of the config it must produce; toMatchObject ignores the
// rest. Out-of-range numbers move to the nearest limit, unreadable ones fall back to the default.
// The sce_locked row shows that the lock overrules both the simulator and a switched-off module.
test.each([
  [{ day_change_hour: '13' }, { dayChangeHour: 12 }],
  [{ day_change_hour: '-1' }, { dayChangeHour: 0 }],
  [{ day_change_hour: 'x' }, { dayChangeHour: 5 }],
  [{ timeout_ms: '500' }, { timeoutMs: 2000 }],
  [{ timeout_ms: 'abc' }, { timeoutMs: 8000 }],
  [{ username: 'u', token: 't' }, { auth: { kind: 'basic', username: 'u', password: '' } }],
  [{ token: 't' }, { auth: { kind: 'bearer', token: 't' } }],
  [{ auth: 'bearer' }, { auth: { kind: 'none' } }],
  [{ language: 'it' }, { language: 'FR' }],
  [{ mode: 'simulator' }, { mode: 'simulator' }],
  [
    { mode: 'simulator', sce_locked: '1', sce_enabled: '0' },
    { mode: 'production', sceEnabled: true },
  ],
  [{ vatNo: 'be 0123.456.749' }, { vatNo: 'BE0123456749' }],
])('settings %j are read as %j', (stored, config) => {
  set(stored)
  expect(readConfig(till)).toMatchObject(config)
})

test('what is missing is named, and no simulator steps in', () => {
  // A packaged app gets production although simulator is stored, and that is why the plain http
  // URL counts as missing.
  open(true)
  set({ mode: 'simulator', url: 'http://fdm', vatNo: 'BE0123456749', posId: 'CZLT001ABCDEFG' })
  expect(() => assertConfigured(readConfig(till))).toThrow('Configuration FDM incomplète : url, estNo')
  // estNo is still missing here, yet the refusal of the test module comes first.
  set({ url: 'https://eu.sdk.fdm.example/graphql' })
  expect(() => assertConfigured(readConfig(till))).toThrow('FDM de test (SDK) refusé')
})

test('nobody signs with a colleague’s number', () => {
  set({ employeeId: '00000000097' })
  // Ada has no number of her own, so signing for her must fail even though a valid one is
  // configured.
  till.db.write((tx) =>
    tx.prepare("INSERT INTO staff (id, name, pin_hash, role) VALUES ('ada', 'Ada', 'x', 'waiter')").run(),
  )
  expect(employeeIdFor(till, readConfig(till), null)).toBe('00000000097')
  expect(() => employeeIdFor(till, readConfig(till), 'ada')).toThrow('INSZ')
})

test('once real events are signed, neither screen nor back office can undo the module', () => {
  set({ sce_locked: '1', posId: 'CZLT001ABCDEFG', password: 'old' })
  // The returned names are the fields that were refused. The empty password isn't among them, and
  // the stored one survives.
  expect(
    applyBeConfig(till, { sceEnabled: false, mode: 'simulator', password: '', legalName: 'Bar' }),
  ).toEqual(['sceEnabled', 'mode'])
  till.db.write((tx) =>
    applyCloudFiscalConfig(tx, till.vault, {
      fdm: { posId: 'CZLT001OTHER01', terminalId: 'POS-9', sce_enabled: false, token: '' },
      rt: { host: '10.0.0.9' },
    }),
  )
  // The lock holds back the POS id and the switch, while the terminal id from the same message
  // still gets through.
  expect(readConfig(till)).toMatchObject({ sceEnabled: true, posId: 'CZLT001ABCDEFG', terminalId: 'POS-9' })
  expect(till.settings.get('fdm.password')).toBe('old')
  expect(till.settings.get('rt.host')).toBe('10.0.0.9')
})
