/*
 * Runs templates through renderTicket and compares the blocks, mostly as the plain strings that
 * onPaper makes of them. The cases follow the stages of rendering: conditionals and old literals,
 * dropped lines, values put in, then blocks, tags and inline styles. Where a style matters, the
 * raw blocks are checked instead, because onPaper keeps only the text.
 */
import { expect, test } from 'vitest'
import { defaultTemplate } from './default-template'
import { renderTicket, type TicketContext } from './template'
import { onPaper } from './testing'

/**
 * Has no phone and no language: the first makes "Tel" lines disappear, the second leaves the
 * labels in French. The time is built from local parts, as it is printed, so the result doesn't
 * depend on the time zone.
 */
const shop: TicketContext = {
  business_name: 'Da Mario',
  address: 'Rue Haute',
  street_number: '4',
  postal_code: '1000',
  city: 'Bruxelles',
  vat_number: 'BE0123456789',
  pos_name: 'POS',
  cashier_code: '07',
  ticket_number: 12,
  timestamp: new Date(2027, 0, 4, 19, 5),
}

const print = (template: string, context: TicketContext = {}) => onPaper(renderTicket(template, context))

test('a shop without a template prints the whole sale, and leaves out what it has no value for', () => {
  const sale = {
    ...shop,
    basket: [{ name: 'Pizza', qty: 2, unit_price: 9, line_total: 18 }],
    basket_total: 16,
    deductions: { gross: 18, total: 16, manual: 2 },
    payment_info: ['Espèces : 16,00 EUR'],
    client: { name: 'Ann', loyalty_points_before: 3, loyalty_points_after: 19 },
    qr_url: 'https://shop.test/r/1',
  }
  expect(print(defaultTemplate, sale)).toEqual([
    'Da Mario',
    'Rue Haute 4',
    '1000 Bruxelles',
    'VAT : BE0123456789',
    '[feed]',
    'C-07 P-POS T-12 | 04/01/2027 19:05',
    '***',
    'Pizza | 18,00 EUR',
    '  2 x 9,00 EUR',
    'Total brut | 18,00 EUR',
    'Remise | -2,00 EUR',
    'TOTAL | 16,00 EUR',
    '***',
    'Client : Ann',
    'Points : 3 -> 19',
    '***',
    'Da Mario',
    '***',
    'Espèces : 16,00 EUR',
    '04/01/2027 19:05',
    '***',
    '[qr https://shop.test/r/1]',
    'Ticket en ligne — scannez le QR',
    'Merci de votre visite !',
    '',
    '[cut]',
  ])
})

// Each name would do harm if it were read as template: as a tag, the end of an attribute, a
// replacement pattern such as "$&", another placeholder, a line break or a whole block.
test.each(['Bar "Le 7"', '<b>Bar</b>', 'Bar <cut/>', 'A & B $& $1', '50 %total%', 'Bar\n<cut/>', '%basket%'])(
  'the name %j changes nothing but itself',
  (business_name) => {
    // A value can land in styled text, in a column, in a QR code or bare on its line, and each of
    // these is parsed by a different branch.
    const template = '<c>%name%</c>\n<two left="%name%" right="x"/>\n<qr data="%name%"/>\n%name%'
    expect(print(template, { business_name, basket_total: 5 })).toEqual([
      business_name,
      `${business_name} | x`,
      `[qr ${business_name}]`,
      business_name,
    ])
  },
)

// A line goes when it has known placeholders and all are blank; an unknown one neither saves it
// nor condemns it. Tags such as cut and feed count only when they fill the line from its first
// character, so " <cut/>" and two feeds in a row are stripped to an empty text, which stays
// because "x" stands before it.
test.each([
  ['Tel : %tel%', []],
  ['Tel : %tel% %unknown%', []],
  ['%unknown%', ['%unknown%']],
  ['%address% %nbr%', ['Rue Haute 4']],
  ['Merci de votre visite !', ['Thanks for your visit!']],
  ['x\n <cut/>', ['x', '']],
  ['x\n<feed/><feed/>', ['x', '']],
  ['x\n<qr data=""/>', ['x', '']],
  ['%basket%\n%basket%', ['Tea | 2,00 EUR', 'Tea | 2,00 EUR']],
  ['%if_qr%never closed', ['%if_qr%never closed']],
  ['%HH:MM% %HH:SS%', ['19:05 19:05']],
  ['\n  \n', []],
])('the template %j', (template, expected) => {
  const basket = [{ name: 'Tea', qty: 1, unit_price: 2, line_total: 2 }]
  expect(print(template, { ...shop, basket, lang: 'EN' })).toEqual(expected)
})

// Tags are peeled from the outside in, so the inner of two alignments wins. The match is greedy:
// "<b>a</b> and <b>b</b>" begins and ends with the tag and is bold throughout, while "<b>a</b> and
// b" isn't. In "3 < 4" no letter follows the sign, so it is no tag.
test.each([
  ['<c><b>a</b></c>', { text: 'a', align: 'C', bold: true }],
  ['<C>a</c>', { text: 'a', align: 'C' }],
  ['<c><r>a</r></c>', { text: 'a', align: 'R' }],
  ['<large><u>a</u></large>', { text: 'a', size: 'large', underline: true }],
  ['<i>a</i>', { text: 'a', bold: true }],
  ['<b>a</b> and <b>b</b>', { text: 'a and b', bold: true }],
  ['<b>a</b> and b', { text: 'a and b', bold: false }],
  ['3 < 4', { text: '3 < 4' }],
])('the line %j', (line, expected) => {
  expect(renderTicket(line, {})).toMatchObject([{ kind: 'text', ...expected }])
})

// Register 0 is a real register and must not fall through to the name or to "?".
test.each([
  [{ ticket_random_id: 42 }, 'P-? 0042'],
  [{ register_number: 0 }, 'P-0 ----'],
])('a ticket without a number or a register: %j', (context, expected) => {
  expect(print('P-%pos_number% %ticket_number%', context)).toEqual([expected])
})

// The layout is taken out of the context before its callback renders; otherwise the callback would
// call the layout again without end.
test('a fiscal layout takes over and gets the rest rendered without it', () => {
  const fiscal_compose: TicketContext['fiscal_compose'] = (template, render) => [
    { kind: 'text', text: 'signed' },
    ...render(template),
  ]
  expect(print('%name%', { ...shop, fiscal_compose })).toEqual(['signed', 'Da Mario'])
})
