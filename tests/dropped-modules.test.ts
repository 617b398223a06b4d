/*
 * Breaks off the first request for each script and style of the interface and lets later ones
 * through, then opens the till and a dialog.
 */
import { expect, onTestFinished, test } from 'vitest'
import { CASHIER, openScreen } from './screen'

test('the till, its pages and its dialogs open although each of their files was dropped once', async () => {
  const { page, close } = await openScreen({ route: '/pos', ...CASHIER })
  onTestFinished(close)
  const dropped = new Set<string>()
  await page.route('**/assets/*.{js,css}', (route) => {
    const file = route.request().url()
    if (dropped.has(file)) return route.continue()
    dropped.add(file)
    return route.abort('connectionreset')
  })
  await page.reload()
  await page.getByRole('button', { name: 'Special functions' }).click()
  await page.getByRole('dialog').waitFor()
  // Cuts the name out of the address, without the hash: "assets/index-AbCd1234.js" gives "index".
  // The list proves that these files were in fact dropped.
  const files = [...dropped].map((file) => /assets\/([\w-]+)-.{8}\./.exec(file)?.[1])
  expect(files).toEqual(
    expect.arrayContaining(['index', 'start', 'en', 'app', 'pos-screen', 'special-functions']),
  )
})
