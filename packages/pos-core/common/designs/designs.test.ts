/*
 * Checks what the design validator accepts, fills in and refuses, and what the SVG check finds in
 * a drawing. Cases start from one small valid design or drawing and change a single thing, so that
 * the expected list holds just the complaints about that change. The messages are compared word
 * for word and in order, so a new wording or another order of checks shows up here.
 */
import { expect, test } from 'vitest'
import { checkSvg } from './check-svg'
import { utf8Length, validateDesign } from './validate-design'

/**
 * The wrapper is complete and harmless, so findings come from what is put inside.
 */
const svg = (inside = '') => `<svg viewBox="0 0 10 10">${inside}</svg>`
const layer = { id: 'a', svg: svg(), x: 0, y: 0, w: 10 }
const design = { id: 'bar', slot: 'login', revision: 1, name: ' Bar ', layers: [layer] }

const errorsOf = (value: unknown) => {
  const read = validateDesign(value)
  return read.ok ? [] : read.errors
}

// The name comes back trimmed, the angle of the background is filled in, and the unknown field
// extra is gone.
test('what a design leaves out has its default, and what is not known is dropped', () => {
  expect(
    validateDesign({ ...design, extra: 1, background: { from: '{{accent}}', to: 'transparent' } }),
  ).toEqual({
    ok: true,
    design: {
      id: 'bar',
      slot: 'login',
      revision: 1,
      name: 'Bar',
      aspect: [4, 5],
      background: { from: '{{accent}}', to: 'transparent', angle: 180 },
      perspective: 1400,
      tilt: { x: 0, y: 0 },
      zoom: 1,
      layers: [{ ...layer, depth: 0, rotate: 0, opacity: 1, shadow: 0, float: null }],
    },
  })
})

// An array replaces the whole design, an object only the fields it names. The name of 78 letters
// is refused because its length counts before trimming: with four spaces it has 82. The 25 empty
// layers give one error, since a list of the wrong length is not read any further.
test.each([
  [[], ['le design doit être un objet JSON']],
  [{ id: 'x'.repeat(48) }, []],
  [{ id: 'x'.repeat(49) }, ['id : lettres minuscules, chiffres et tirets (1–48)']],
  [{ id: 'bar-' }, ['id : lettres minuscules, chiffres et tirets (1–48)']],
  [{ slot: 'toString' }, ['slot : login']],
  [{ revision: 1.5 }, ['revision : entier ≥ 1']],
  [{ revision: undefined }, ['revision : entier ≥ 1']],
  [{ name: '   ' }, ['name : 1–80 caractères']],
  [{ name: `  ${'x'.repeat(78)}  ` }, ['name : 1–80 caractères']],
  [{ aspect: [16, 9] }, []],
  [{ aspect: [0, 9] }, ['aspect : [largeur, hauteur] positifs']],
  [{ aspect: [16, 9, 1] }, ['aspect : [largeur, hauteur] positifs']],
  [
    { background: { from: '#12345', to: '#fff' } },
    ['background : { from, to } en couleur #hex ou jeton, angle 0–360'],
  ],
  [{ perspective: '1400' }, ['perspective : 300–5000']],
  [{ tilt: { x: 26 } }, ['tilt : x et y entre −25 et 25 degrés']],
  [{ zoom: 2 }, ['zoom : 0,3–1,5']],
  [{ layers: Array(25).fill({}) }, ['layers : 1–24 couches']],
])('a design with %o: %o', (change, errors) =>
  expect(errorsOf(Array.isArray(change) ? change : { ...design, ...change })).toEqual(errors),
)

// A default stands in for an absent value but not for null, so depth: null is an error. For the
// weight, 800,000 times é at 2 bytes makes 1600 Ko, over the limit for one layer, though the text
// has far fewer characters than that.
test.each([
  [{ depth: null }, ['layers[0].depth : −600–600']],
  [{ w: undefined }, ['layers[0] : x et y entre −50 et 150, w entre 0,5 et 200 (%)']],
  [{ float: { amp: 5 } }, ['layers[0].float : amp 0–30, period 3–60 s, phase 0–1']],
  [{ svg: svg('é'.repeat(800_000)) }, ['layers[0].svg : trop lourd (1600 Ko)']],
  [{ svg: undefined }, ['layers[0].svg : doit être un élément <svg> complet']],
])('a layer with %o', (change, errors) =>
  expect(errorsOf({ ...design, layers: [{ ...layer, ...change }] })).toEqual(errors),
)

test('layers are told apart, and weighed together', () => {
  // Each layer is some 1,400,000 bytes and passes alone; three of them come to 4200 Ko and break
  // the limit for the whole.
  const heavy = svg('x'.repeat(1_400_000))
  expect(errorsOf({ ...design, layers: [layer, layer] })).toEqual(['layers[1].id : « a » en double'])
  expect(
    errorsOf({ ...design, layers: ['a', 'b', 'c'].map((id) => ({ ...layer, id, svg: heavy })) }),
  ).toEqual(['design trop lourd (4200 Ko, maximum 4000 Ko)'])
})

// A fragment passes with a space before it in a link, but not in quotes inside url(). The long
// address is cut after 40 characters: 21 of its start and 19 times x. The animate with > in its
// title shows that a > inside an attribute doesn't end the search for attributeName.
test.each([
  ['<path fill="url(#g)"/><use xlink:href=" #shape"/>', []],
  ['<image href="data:image/png;base64,iVBO Rw0=" />', []],
  [`<path fill="url('#g')"/>`, ['url() externe']],
  ['<path onload="x()"/><path onclick = "y()"/>', ['gestionnaire d’événement']],
  ['< script>', ['script']],
  ['<style>@import "a"</style>', ['élément interdit', '@import']],
  ['<foreignObject/><!ENTITY a "b">', ['foreignObject', 'DOCTYPE / ENTITY']],
  ['<a href="JavaScript :x"/>', ['javascript:', 'lien interdit (JavaScript :x)']],
  [
    `<use href='${'https://example.test/'.padEnd(60, 'x')}'/>`,
    [`lien interdit (https://example.test/${'x'.repeat(19)})`],
  ],
  ['<image href="data:image/svg+xml;base64,AA"/>', ['lien interdit (data:image/svg+xml;base64,AA)']],
  ['<animate title=">" attributeName="xlink:href" to="x"/>', ['animation de lien']],
  ['<animate attributeName="x"/><set to="1" attributeName=href />', ['animation de lien']],
])('a drawing of %s', (inside, findings) => expect(checkSvg(svg(inside))).toEqual(findings))

test('a drawing is one whole element', () => {
  const incomplete = 'doit être un élément <svg> complet'
  // The XML declaration counts twice: the text no longer begins with the svg element, and the
  // declaration is forbidden itself.
  expect(checkSvg(`<?xml version="1.0"?>${svg()}`)).toEqual([incomplete, 'instruction de traitement'])
  expect([checkSvg(null), checkSvg('<svgx></svg>'), checkSvg(` ${svg()}\n`)]).toEqual([
    [incomplete],
    [incomplete],
    [],
  ])
})

test('a drawing made to be slow to check is checked at once', () => {
  const began = performance.now()
  // Many beginnings of a forbidden construct that never gets finished. An expression that searched
  // the rest of the text from each of them would need time that grows with the square of the
  // length. Both drawings are below the limit for a layer, so a design may really contain them.
  checkSvg(svg('<set '.repeat(280_000)))
  checkSvg(svg(' on'.repeat(400_000)))
  // On a busy machine, too.
  expect(performance.now() - began).toBeLessThan(10_000)
})

// One letter for each length; the emoji is two UTF-16 units that make 4 bytes together.
test('letters weigh what UTF-8 makes of them', () =>
  expect(['a', 'é', '€', '😀'].map(utf8Length)).toEqual([1, 2, 3, 4]))
