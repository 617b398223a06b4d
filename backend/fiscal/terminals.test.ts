/*
 * Checks how a main till and a terminal close their days together. Each till signs with a demo
 * module of its own, and both share a network and a clock that moves only when a test advances it.
 * The terminal's cash movements reach the main till's Z report, and the terminal learns of the
 * closed day when its tick runs. The tests read the booking dates from the modules' logs and the
 * sums from the printed report lines.
 */
import { fdmTerminalTick } from '@zoltpos/fdm/reports/terminal-days'
import { meet, shopTill } from '@zoltpos/lan/testing'
import { onPaper } from '@zoltpos/receipt/testing'
import { handClock } from '@zoltpos/runtime/clock'
import { noErrand } from '@zoltpos/till/testing'
import { expect, onTestFinished, test } from 'vitest'
import { startFdm } from '../../tools/fdm/module'
import { belgianSide, connectToFdm } from './testing'

const DAY = 24 * 3_600_000

/** Two tills with one POS id, each with a module of its own, on one network. */
async function openTwo() {
  // One clock for both, or the two tills could disagree on the calendar day while their booking
  // dates are compared.
  const clock = handClock()
  const open = async (kind: 'pos' | 'terminal') => {
    const fdm = await startFdm()
    const shop = await shopTill({ clock, name: kind })
    onTestFinished(async () => {
      await shop.lan.stopServer()
      await fdm.close()
    })
    const side = belgianSide(shop.till)
    connectToFdm(side.channels, fdm)
    shop.till.settings.set('fdm.profile_id', kind)
    shop.till.settings.set('fdm.profile_kind', kind)
    shop.till.settings.set('fdm.terminalId', kind.toUpperCase())
    const { signCashMovement, signReports, reportLines } = side.module
    const moneyIn = (amount: number) =>
      signCashMovement({ type: 'in', amount, reason: null, staffId: null }, noErrand)
    return { ...shop, ...side, moneyIn, signReports, reportLines, log: fdm.log }
  }
  const [main, terminal] = [await open('pos'), await open('terminal')]
  meet([main, terminal])
  // The shop's first main till: nobody reported before it.
  main.till.settings.set('fdm.terminal_baseline', 'none')
  return { clock, main, terminal }
}

const z = { staffId: null }

test('the main till reports what its terminals signed, and they follow its day', async () => {
  const { clock, main, terminal } = await openTwo()
  await main.moneyIn(10)
  await terminal.moneyIn(5)
  // Only the refusal is tested here: a terminal can't close the day, and the Z that follows still
  // finds both movements, 10 + 5 = 15,00 in 2 events.
  await expect(terminal.signReports('z', z)).rejects.toThrow('caisse principale')

  const report = await main.signReports('z', z)
  // `signReports` can also give null or 'already', so this narrows the type before the event ids
  // are read.
  if (!report || report === 'already') throw new Error('no report')
  expect(onPaper(main.reportLines(report.turnover.eventId, report.user.eventId))).toEqual(
    expect.arrayContaining([
      'Rapport n° 1',
      'POSID CZLT001ABCDEFG - POS',
      'POSID CZLT001ABCDEFG - TERMINAL',
      'Event F (2) | 15,00',
    ]),
  )
  expect(await main.signReports('z', z)).toBe('already')

  // What the terminal sells before it hears of the Z still belongs to the closed day.
  await terminal.moneyIn(7)
  // The tick is what tells the terminal of the Z. The 7 signed before it is booked on 4 January,
  // the 8 signed after it on 5 January, though the clock hasn't moved.
  await fdmTerminalTick(terminal.fdm)
  await terminal.moneyIn(8)
  expect(terminal.log.map(({ input }) => input.bookingDate)).toEqual([
    '2027-01-04',
    '2027-01-04',
    '2027-01-05',
  ])

  await clock.advance(DAY)
  // Whoever practises an X closes no terminal's day with it.
  main.till.settings.set('fdm.training', '1')
  await main.signReports('x', z)
  main.till.settings.set('fdm.training', '0')
  // The 7 came too late for report 1, so it gets a supplementary report, number 2, dated 4
  // January. The 8 isn't in it, as it belongs to the next day.
  const [late, ...others] = await fdmTerminalTick(main.fdm)
  expect(late).toMatchObject({ bookingDate: '2027-01-04', supplementary: true, reportNo: 2 })
  expect(others).toEqual([])
  expect(onPaper(main.reportLines(late!.turnover.eventId, late!.user.eventId))).toEqual(
    expect.arrayContaining(['RAPPORT Z SUPPLÉMENTAIRE', 'Event F (1) | 7,00']),
  )
  // A second tick finds nothing left: a late movement is reported once.
  expect(await fdmTerminalTick(main.fdm)).toEqual([])
})

test('a main till that closes after lunch and after dinner keeps its terminals in step with the calendar', async () => {
  const { clock, main, terminal } = await openTwo()
  for (let day = 1; day <= 4; day++) {
    // 6 + 18 hours make one calendar day with two closings, so four rounds give eight sales.
    for (const hours of [6, 18]) {
      await main.moneyIn(10)
      await terminal.moneyIn(5)
      await main.signReports('z', z)
      await fdmTerminalTick(terminal.fdm)
      await clock.advance(hours * 3_600_000)
    }
  }
  // Two Zs a day must not push the booking date two days on. Sale 1 is booked on the 4th, sale 2,
  // six hours later, on the 5th, and sale 3, on the next calendar day, still on the 5th.
  const days = ['04', '05', '05', '06', '06', '07', '07', '08']
  expect(terminal.log.map(({ input }) => input.bookingDate.slice(-2))).toEqual(days)
  // The main till's log holds its reports as well, so the cash movements are picked out before the
  // dates are compared.
  const sold = main.log.filter(({ operation }) => operation === 'MONEY_IN_OUT')
  expect(sold.map(({ input }) => input.bookingDate.slice(-2))).toEqual(days)
})

test('without a terminal’s data the day closes only when somebody insists', async () => {
  const { main, terminal } = await openTwo()
  await main.moneyIn(10)
  await terminal.moneyIn(5)
  expect(await main.channels['fdm:terminals:check']()).toMatchObject({
    main: true,
    terminals: [{ terminalId: 'TERMINAL', status: 'ok' }],
  })
  // From here the main till can't reach the terminal. The 5 has already come across, while the 6
  // signed next stays behind.
  await terminal.lan.stopServer()
  await terminal.moneyIn(6)
  await expect(main.signReports('z', z)).rejects.toMatchObject({
    code: 'FDM_TERMINALS_MISSING',
    retryable: true,
  })
  // The forced report counts 10 + 5 = 15,00 in 2 events and names the terminal whose data is
  // incomplete, both in its result and on paper.
  const report = await main.signReports('z', { ...z, allowMissingTerminals: true })
  expect(report).toMatchObject({ missingTerminals: ['TERMINAL'] })
  const { turnover, user } = report as Exclude<typeof report, string | null>
  const paper = onPaper(main.reportLines(turnover.eventId, user.eventId))
  expect(paper).toEqual(
    expect.arrayContaining(['Event F (2) | 15,00', 'Terminal TERMINAL : données non reçues']),
  )
})
