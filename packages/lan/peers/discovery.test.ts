/*
 * Runs real tills over loopback UDP and TCP while strangers flood them with unsigned
 * announcements, and checks that tills with the shop's key still find and keep each other. A
 * hand-driven clock sets the rounds of announcements, while the sockets run in real time, hence
 * the repeated waiting. The number of connections a stranger holds shows how many questions the
 * tills have open to him.
 */
import { createSocket } from 'node:dgram'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { handClock } from '@zoltpos/runtime/clock'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ownUdpPort, type ShopTill, shopTill } from '../testing'

/** Somebody on the Wi-Fi who announces tills that never answer. */
async function stranger(host: number, discoveryPort: number) {
  const held = new Set<Socket>()
  const silent = createServer((socket) => {
    held.add(socket.on('error', () => {}).on('close', () => held.delete(socket)))
  })
  await new Promise<void>((listening) => silent.listen(0, '127.0.0.1', listening))
  const urls = [`http://127.0.0.1:${(silent.address() as AddressInfo).port}`]
  const shout = createSocket('udp4')
  // Each stranger sends from his own loopback address, because a till limits its open questions
  // per sender.
  await new Promise<void>((bound) => shout.bind(0, `127.0.0.${host}`, bound))
  shout.setBroadcast(true)
  onTestFinished(() => {
    shout.close()
    for (const socket of held) socket.destroy()
    silent.close()
  })
  let sent = 0
  const announce = () => {
    // A fresh id each time keeps it from being taken for a till already known, and without a
    // signature it falls under the limits for strangers.
    const announcement = JSON.stringify({ id: `stranger ${host} ${sent++}`, urls, scope: 'company-1' })
    shout.send(announcement, discoveryPort, '127.255.255.255')
  }
  return { held, announce }
}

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

  // Eight senders with up to 4 questions each could fill 32 places, but a till allows 16 in all.
  // Two tills thus reach 32 open connections together.
  const strangers = await Promise.all(Array.from({ length: 8 }, (_, at) => stranger(at + 2, discoveryPort)))
  const held = () => strangers.reduce((sum, { held }) => sum + held.size, 0)
  const shouting = setInterval(() => {
    for (const { announce } of strangers) announce()
  }, 2)
  try {
    // Both tills have as many questions open as they allow themselves.
    await vi.waitFor(() => expect(held()).toBeGreaterThanOrEqual(32))
    stops.push(late.lan.discovery.start())
    // A busy machine loses what it is told once.
    await vi.waitFor(async () => {
      await clock.advance(5000)
      expect([bar, terrace, late].map(found)).toEqual([2, 2, 2])
    })
    // Terrace no longer announces itself. Six rounds of 5 s make 30 s, beyond the 20 s a till
    // stays listed, so its signed answers to bar must keep it there.
    stops[1]!()
    for (let round = 0; round < 6; round++) {
      await clock.advance(5000)
      expect(await bar.lan.door.ask(`${terrace.url}/peer/state`)).not.toBeNull()
      expect(bar.lan.door.list()).toContainEqual(expect.objectContaining({ url: terrace.url }))
    }
  } finally {
    clearInterval(shouting)
    for (const stop of stops) stop()
    for (const { lan } of [bar, terrace, late]) await lan.stopServer()
  }
})

test('one stranger alone doesn’t keep a till from asking the others', async () => {
  const discoveryPort = ownUdpPort()
  const { lan } = await shopTill({ clock: handClock(), discoveryPort })
  onTestFinished(lan.stopServer)
  onTestFinished(lan.discovery.start())
  const [loud, quiet] = [await stranger(2, discoveryPort), await stranger(3, discoveryPort)]
  await vi.waitFor(() => {
    // Datagrams can get lost, so many are sent per try; four open questions are the most one
    // sender gets.
    for (let time = 0; time < 20; time++) loud.announce()
    expect(loud.held.size).toBeGreaterThanOrEqual(4)
  })
  quiet.announce()
  // The loud one fills only 4 of the 16 places, so a single announcement from another address is
  // still looked into.
  await vi.waitFor(() => expect(quiet.held.size).toBe(1))
})
