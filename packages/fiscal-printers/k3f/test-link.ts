/*
 * Puts a fixed list of questions to the printer within one session and joins the answers into a
 * single message. Each question turns its reply into text, and a failure becomes a "KO" text in
 * its place. The result is `ok: false` only when the session itself fails, so `ok: true` may still
 * carry KO entries.
 */
import { type Exec, type K3fLink, readCover } from '@zoltpos/escpos/k3f/link'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { pad2 } from '@zoltpos/pos-core/time'
import { readVatTable } from './vat-table'

/** Everything that a technician wants to know, in one line; a question without an answer doesn't end the test. */
export const testLink = (link: K3fLink) =>
  link
    .session(async (exec, renew) => {
      const texts: string[] = []
      for (const [code, ask] of QUESTIONS) {
        // The renewal is part of the chain, so its failure too is noted under this question's code
        // and the loop goes on.
        const text = await renew()
          .then(() => ask(exec))
          .catch((error) => `${code} KO (${messageOf(error)})`)
        texts.push(text)
      }
      return { ok: true, message: texts.join(' · ') }
    })
    .catch((error) => ({ ok: false, message: messageOf(error) }))

const QUESTIONS: [code: string, ask: (exec: Exec) => Promise<string>][] = [
  ['1013', async (exec) => (await exec('1013')).slice(4).trim() || 'modello sconosciuto'],
  ['1009', async (exec) => coverText(await exec('1009'))],
  ['1213', vatText],
  ['1511', async (exec) => registrationText(await exec('1511'))],
  ['1011', openDocumentText],
]

function coverText(reply: string): string {
  // An open cover hides the paper state: only one of the two is named.
  const { isOpen, isPaperOut } = readCover(reply)
  return isOpen ? 'coperchio APERTO' : isPaperOut ? 'carta ESAURITA' : 'pronta'
}

async function vatText(exec: Exec): Promise<string> {
  const { table } = await readVatTable(exec)
  if (!table) return 'tabella IVA NON leggibile (1213/7012) — vendita via mapping reparti'
  return `IVA: ${[...table].map(([department, rate]) => `${pad2(department)}=${rate}%`).join(' ')}`
}

function registrationText(reply: string): string {
  // Positions count from the fourth character of the reply: `yes(24)` looks at `reply[27]`, and
  // anything but '1' there reads as NO.
  const yes = (at: number) => (reply[3 + at] === '1' ? 'SI' : 'NO')
  return [
    `RT: matricola=${reply.slice(5, 16).trim() || '?'}`,
    `censito=${yes(24)}`,
    `attivato=${yes(25)}`,
    `IN SERVIZIO=${yes(26)}`,
    `simulazione=${yes(33)}`,
    `demo=${yes(34)}`,
  ].join(' ')
}

async function openDocumentText(exec: Exec): Promise<string> {
  const reply = await exec('1011')
  const isFiscal = reply[4] === '1'
  if (!isFiscal && reply[5] !== '1') return 'nessun documento aperto'
  // The type is only an extra: without an answer it stays empty, `named` is empty as well, and the
  // warning about the open document still goes out.
  const type = await exec('1021').then(
    (answer) => answer.slice(4, 6).trim(),
    () => '',
  )
  const named = type && ` (tipo ${type})`
  return `ATTENZIONE: documento ${isFiscal ? 'FISCALE' : 'non fiscale'} APERTO${named} — chiuderlo/annullarlo dal tastierino`
}
