import { createSocket } from 'node:dgram'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { handClock } from '@zoltpos/runtime/clock'
import { expect, test, vi } from 'vitest'
import { ownUdpPort, type ShopTill, shopTill } from '../testing'

test('however many strangers announce themselves, tills stay together and find the one that starts', async () => {
  const clock = handClock()
  const discoveryPort = ownUdpPort()
  const tills = [1, 2, 3].map(() => shopTill({ clock, discoveryPort }))
  const [bar, terrace, late] = (await Promise.all(tills)) as [ShopTill, ShopTill, ShopTill]
  const stops = [bar, terrace].map(({ lan }) => lan.discovery.start())
  const found = ({ lan }: ShopTill) => lan.door.list().length
  await vi.waitFor(async () => {
    await clock.advance(5000)
    expect([found(bar), found(terrace)]).toEqual([1, 1])
  })

  const held = new Set<Socket>()
  const silent = createServer((socket) => {
    held.add(socket.on('error', () => {}).on('close', () => held.delete(socket)))
  })
  await new Promise<void>((listening) => silent.listen(0, '127.0.0.1', listening))
  const urls = [`http://127.0.0.1:${(silent.address() as AddressInfo).port}`]
  const strangers = await Promise.all(
    Array.from({ length: 8 }, async (_, at) => {
      const socket = createSocket('udp4')
      await new Promise<void>((bound) => socket.bind(0, `127.0.0.${at + 2}`, bound))
      socket.setBroadcast(true)
      return socket
    }),
  )
  let sent = 0
  const shouting = setInterval(() => {
    for (const socket of strangers) {
      const announcement = JSON.stringify({ id: `stranger ${sent++}`, urls, scope: 'company-1' })
      socket.send(announcement, discoveryPort, '127.255.255.255')
    }
  }, 2)
  try {
    // Both tills have as many questions open as they allow themselves.
    await vi.waitFor(() => expect(held.size).toBeGreaterThanOrEqual(32))
    stops.push(late.lan.discovery.start())
    await vi.waitFor(() => expect([bar, terrace, late].map(found)).toEqual([2, 2, 2]))
    stops[1]!()
    for (let round = 0; round < 6; round++) {
      await clock.advance(5000)
      expect(await bar.lan.fetch(`${terrace.url}/peer/state`)).toMatchObject({ verified: true })
      expect(bar.lan.door.list()).toContainEqual(expect.objectContaining({ url: terrace.url }))
    }
  } finally {
    clearInterval(shouting)
    for (const stop of stops) stop()
    for (const socket of strangers) socket.close()
    for (const socket of held) socket.destroy()
    silent.close()
    for (const { lan } of [bar, terrace, late]) await lan.stopServer()
  }
})
