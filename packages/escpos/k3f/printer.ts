/*
 * Asks a fiscal printer for its state, opens its drawer, writes to its display and prints free
 * text, each by short commands over a link that the caller owns. Single exchanges take their turn
 * through `link.session`. A text document holds `link.alone` and talks through `rawSession` inside
 * it, because a queued `session` there would wait for the very job it belongs to. Link failures
 * come back as values, not rejections.
 */
import { RtError } from '@zoltpos/pos-core/fiscal-italy/rt-error'
import { messageOf } from '@zoltpos/pos-core/message-of'
import { k3fLine, lun } from './frames'
import { clearPrinter } from './left-open'
import { type K3fLink, readCover } from './link'

/** What the printer does besides fiscal documents. A failure is an answer here. */

export interface NonFiscalLine {
  text: string
  /** Font of the line, "1" to "6". */
  pitch?: string
}

type K3fAnswer = { ok: true } | { ok: false; message: string; code?: string }

const answerOf = (work: Promise<unknown>): Promise<K3fAnswer> =>
  work.then(
    () => ({ ok: true }),
    (error) => ({
      ok: false,
      message: messageOf(error),
      ...(error instanceof RtError && { code: error.code }),
    }),
  )

interface K3fStatus {
  ok: boolean
  online: boolean
  message: string
  /** Cover and paper, a digit each. */
  printerStatus?: string
  serial?: string
  raw?: string
}

export const status = (link: K3fLink): Promise<K3fStatus> =>
  link
    .session(async (exec) => {
      const raw = await exec('1009')
      // Cover and paper are the fifth and sixth characters: a reply that starts with `100910`
      // means an open cover with paper present, and `printerStatus` becomes `10`.
      const { isOpen, isPaperOut } = readCover(raw)
      // A refused or unreadable serial number leaves the field undefined, so it can't turn a
      // printer that answered into an offline one.
      const serial = await exec('1008').then(
        (reply) => /^1008..(\d{8})/.exec(reply)?.[1],
        () => undefined,
      )
      const message = isOpen ? 'Coperchio aperto' : isPaperOut ? 'Carta esaurita' : 'Pronta'
      return {
        ok: !isOpen && !isPaperOut,
        online: true,
        printerStatus: raw.slice(4, 6),
        serial,
        message,
        raw,
      }
    })
    .catch((error) => ({ ok: false, online: false, message: messageOf(error) }))

export const openDrawer = (link: K3fLink) => answerOf(link.session((exec) => exec('70081')))

const DISPLAY_WIDTH = 20

/**
 * Both lines travel as one string, so the first needs its padding: a text of 6 characters gets 14
 * spaces, or the second line would begin in the first row.
 */
export const showDisplay = (link: K3fLink, ...lines: [string, string]) =>
  answerOf(
    link.session((exec) =>
      exec(`7007${lines.map((line) => k3fLine(line, DISPLAY_WIDTH).padEnd(DISPLAY_WIDTH)).join('')}`),
    ),
  )

/** Gives the display back to the printer. */
export const releaseDisplay = (link: K3fLink) => answerOf(link.session((exec) => exec('7007')))

export const printNonFiscal = (link: K3fLink, lines: readonly NonFiscalLine[]) =>
  answerOf(
    link.alone(() =>
      link.rawSession(async (exec, renew) => {
        // Some firmware wants the longer form.
        const open = () => exec('40011').catch(() => exec('400110000000000'))
        // Reached when both forms were refused. The opening is tried once more after clearing, and
        // a second failure ends the job before any line is sent.
        await open().catch(async () => {
          await clearPrinter(exec, renew, link)
          await open()
        })
        try {
          for (const { text, pitch = '1' } of lines) await exec(`4003${pitch}${lun(k3fLine(text, 42))}`)
        } finally {
          // Left open, it would stand in the way of the next sale.
          await renew().catch(() => {})
          // Errors are swallowed here because a throw inside `finally` would replace the one that
          // stopped the printing.
          await exec('4004').catch(() => {})
          await exec('3013').catch(() => {})
        }
      }),
    ),
  )
