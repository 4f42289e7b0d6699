/** The whole kit on one page. */
import { expect, test } from 'vitest'
import { openKitPage } from '../components/kit-page.fixture'
import type { mirrorDocumentTheme as Mirror } from '../lib/theme-mirror'

declare const mirrorDocumentTheme: typeof Mirror

test('the look of the component library never shows through, and reduced motion stills everything', async () => {
  const page = await openKitPage('../gallery.fixture', 'Light', { reducedMotion: 'reduce' })
  const faults: Error[] = []
  page.on('pageerror', fault => faults.push(fault))

  const moving = await page.evaluate(() =>
    [...document.querySelectorAll('#root *')]
      .filter(element => {
        const { transitionDuration, animationDuration } = getComputedStyle(element)
        return /[1-9]/.test(transitionDuration + animationDuration)
      })
      .map(element => element.className),
  )
  expect([...new Set(moving)]).toEqual([])

  const changed = await page.evaluate(() => {
    const kit =
      '.lds-button, .lds-icon-button, .lds-toolbar-icon, .lds-action-surface, .lds-field *'
    const look = `color font-family font-size font-weight letter-spacing line-height text-transform background-color
      box-shadow border-top-width border-top-left-radius padding-top padding-left margin-top min-height opacity`
    const read = () =>
      [...document.querySelectorAll(kit)].map(element => {
        const style = getComputedStyle(element)
        return look.split(/\s+/).map(name => `${name}: ${style.getPropertyValue(name)}`)
      })
    const withLibrary = read()
    for (const sheet of document.querySelectorAll<HTMLStyleElement>('style[data-emotion]'))
      sheet.sheet!.disabled = true
    return read().flatMap((own, index) => own.filter(line => !withLibrary[index]!.includes(line)))
  })
  expect([...new Set(changed)]).toEqual([])
  expect(faults).toEqual([])
})

test('a mirror follows the theme of the document until it ends', async () => {
  const page = await openKitPage('../gallery.fixture', 'Stage')
  const themes = await page.evaluate(async () => {
    const host = document.createElement('div')
    const root = document.documentElement
    // Observers are called before the next task.
    const themeAfter = async (className: string) => {
      root.className = className
      await new Promise(resolve => setTimeout(resolve))
      return host.dataset.theme
    }
    root.className = 'dark'
    const stop = mirrorDocumentTheme(host)
    const seen = [host.dataset.theme, await themeAfter('light'), await themeAfter('a dark')]
    stop()
    return [...seen, await themeAfter('light')]
  })
  expect(themes).toEqual(['dark', 'light', 'dark', 'dark'])
})
