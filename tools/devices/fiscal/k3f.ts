import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { type K3fMemory, k3fDevice, newMemory } from './k3f-device'

/** How the next command with this code is answered; all commands when it names none. */
export interface K3fFault {
  code?: string
  /** It waits until a command with this code has come. */
  after?: string
  /** How many commands it hits; all until it is taken back when absent. */
  times?: number
  /** Refuses with this number and does nothing. */
  refuse?: string
  /** Says that it didn't understand the frame. */
  nak?: true
  /** What becomes of the answer to a command that was carried out: none comes, or the line breaks. */
  reply?: 'none' | 'hang up'
  /** The line breaks before anything is carried out. */
  deaf?: true
  delayMs?: number
}

interface Options {
  /** 0 takes any free port. */
  port?: number
  /** Keeps what was printed between two runs. */
  file?: string
  now?: () => number
  /** The till now waits for an answer that never comes. */
  onSilence?: () => void
}

const [STX, ETX, ACK, NAK] = [0x02, 0x03, 0x06, 0x15]

/** A Custom K3F for development and tests: speaks its frames, and misbehaves when asked to. */
export async function startK3f({ port = 0, file, now = Date.now, onSilence }: Options = {}) {
  const memory: K3fMemory = file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : newMemory()
  const device = k3fDevice(memory, now)
  const commands: string[] = []
  const sequences: string[] = []
  const waiting = new Set<{ code: string; done: () => void }>()
  const faults: K3fFault[] = []
  const watching: (() => void)[] = []
  const lines = new Set<Socket>()
  const state = { connections: 0, unconfirmed: 0, singleBytes: false }

  function faultFor(command: string): K3fFault {
    const fault = faults.find(({ code = '', after }) => !after && command.startsWith(code))
    for (const waits of faults) if (waits.after && command.startsWith(waits.after)) waits.after = undefined
    if (fault?.times && --fault.times === 0) faults.splice(faults.indexOf(fault), 1)
    return fault ?? {}
  }

  async function write(line: Socket, bytes: Buffer) {
    if (!state.singleBytes) return void line.write(bytes)
    for (const byte of bytes) {
      line.write(Buffer.of(byte))
      await new Promise((next) => setImmediate(next))
    }
  }

  async function hear(line: Socket, frame: Buffer) {
    const text = frame.toString('latin1', 1, frame.length - 1)
    const body = text.slice(0, -2)
    const sum = [...Buffer.from(body, 'latin1')].reduce((total, code) => total + code, 0) % 100
    const command = body.slice(3)
    const fault = faultFor(command)
    if (fault.nak || Number(text.slice(-2)) !== sum) return write(line, Buffer.of(NAK))
    commands.push(command)
    sequences.push(body.slice(0, 2))
    for (const each of waiting) {
      if (command.startsWith(each.code) && waiting.delete(each)) each.done()
    }
    if (fault.deaf) return void line.destroy()
    const answer = fault.refuse ? `${command.slice(0, 4)}ERR${fault.refuse}` : device.answer(command)
    if (file) writeFileSync(file, JSON.stringify(memory))
    for (const heard of watching) heard()
    if (fault.delayMs) await new Promise((next) => setTimeout(next, fault.delayMs))
    if (fault.reply === 'hang up') return void line.destroy()
    if (fault.reply === 'none') return onSilence?.()
    state.unconfirmed++
    await write(line, Buffer.from(`\x02${body.slice(0, 2)}0${answer}00\x03`, 'latin1'))
  }

  const server = createServer((line) => {
    state.connections++
    lines.add(line)
    let bytes = Buffer.alloc(0)
    let busy = Promise.resolve()
    line.on('error', () => {})
    line.on('close', () => lines.delete(line))
    line.on('data', (more) => {
      bytes = Buffer.concat([bytes, more])
      for (;;) {
        while (bytes[0] === ACK) {
          state.unconfirmed--
          bytes = bytes.subarray(1)
        }
        const end = bytes.indexOf(ETX)
        if (bytes[0] !== STX || end < 0) return
        const frame = bytes.subarray(0, end + 1)
        bytes = bytes.subarray(end + 1)
        busy = busy.then(() => hear(line, frame))
      }
    })
  })
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    server.listen(port, '127.0.0.1', done)
  })

  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    device,
    state,
    /** Everything that it was told, without framing. */
    commands,
    /** The number that each of them carried. */
    sequences,
    papers: memory.papers,
    onChange: (heard: () => void) => void watching.push(heard),
    /** The next command with this code has arrived. */
    hears: (code: string) => new Promise<void>((done) => void waiting.add({ code, done })),
    fault(fault: K3fFault) {
      const kept = { ...fault }
      faults.push(kept)
      return () => void (faults.includes(kept) && faults.splice(faults.indexOf(kept), 1))
    },
    async close() {
      for (const line of lines) line.destroy()
      await new Promise((done) => server.close(done))
    },
  }
}
