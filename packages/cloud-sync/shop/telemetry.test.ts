/*
 * Covers the path from reading machine facts to the telemetry that is sent: how long facts are
 * kept, what a failed reading costs, how a record is shaped from partial facts, and what a speed
 * test reports when it is refused.
 */
import { openTestStore } from '@zoltpos/local-db/testing'
import { testTill } from '@zoltpos/till/testing'
import { expect, test, vi } from 'vitest'
import { startConnected } from '../../../tools/back-office/testing'
import { accepted, testCloud } from '../line/testing'
import type { FactFamily } from './machine-facts'
import { runSpeedTest } from './speed-test'
import { sendTelemetry, telemetryRecord } from './telemetry'

test('facts are read anew only when they are old, and one that fails costs only itself', async () => {
  const cloud = testCloud(({ path }) => accepted(path))
  const till = testTill(openTestStore(), { cloud })
  // Text that isn't JSON must not stop the sending; update_failure is just left undefined.
  till.settings.set('update.last_failure', 'no JSON')
  const read = vi.fn(async (family: FactFamily) => {
    if (family === 'disk') throw new Error('no df here')
    return family === 'hardware' ? { system: { model: 'T-1', manufacturer: 'x'.repeat(99) } } : {}
  })
  const device = { version: '1.1.0', read, fiscalState: () => ({ missing: ['url'] }) }
  const sent = () => cloud.asked.filter(({ path }) => path === '/api/pos/telemetry').map(({ body }) => body)
  // Both ask before any reading is done and share it: four calls, one for each family, instead of
  // eight.
  await Promise.all([sendTelemetry(till, device), sendTelemetry(till, device)])
  expect(read).toHaveBeenCalledTimes(4)
  expect(sent()[1]).toMatchObject({
    app_version: '1.1.0',
    system_model: 'T-1',
    system_manufacturer: 'x'.repeat(80),
    disks: undefined,
    update_failure: undefined,
    fiscal_state: { missing: ['url'] },
  })
  // Past the 15 minutes of network and battery, but within the 30 of disk and the 24 hours of
  // hardware. The failed disk reading was kept as empty facts, so it isn't tried again yet.
  await till.clock.advance(16 * 60_000)
  await sendTelemetry(till, device)
  expect(read.mock.calls.slice(4)).toEqual([['network'], ['battery']])
  expect(sent()[2]).toMatchObject({ speedtest_at: expect.any(String) })
})

test('a battery without a percentage still tells whether it charges; what is no disk is left out', () => {
  // Only /dev/sda1 passes as a disk, so the total is 10 and not 40. No entry has an available
  // size, and that sum of 0 becomes undefined.
  const fsSize = ['/dev/sda1', '/dev/loop3', 'overlay', '/snap/x'].map((fs) => ({ fs, size: 10, use: 49.6 }))
  const record = telemetryRecord({ battery: { hasBattery: true, isCharging: true }, fsSize }, 0)
  expect(record).toMatchObject({
    battery_percent: undefined,
    battery_charging: true,
    total_disk_bytes: 10,
    free_disk_bytes: undefined,
    disks: [{ fs: '/dev/sda1', use_percent: 50 }],
  })
  expect(telemetryRecord({ fsSize: fsSize.slice(1) }, 0)).toMatchObject({
    disks: undefined,
    total_disk_bytes: undefined,
    battery_charging: undefined,
  })
})

test('a speed test measures what really travelled; a refusal has no speed', async () => {
  const { office, till } = await startConnected()
  const good = await runSpeedTest(till)
  expect(good.down_mbps).toBeGreaterThan(0)
  expect(good.up_mbps).toBeGreaterThan(0)
  // The pings go to /api/health and still succeed; only the two transfers are refused.
  office.fault({ path: '/api/diag', status: 404 })
  expect(await runSpeedTest(till)).toMatchObject({
    ping_ms: expect.any(Number),
    down_mbps: undefined,
    up_mbps: undefined,
  })
})
