/** Popups, menus and dialogs in a real browser: where they stand, who takes the focus, and what closes them. */
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { openKitPage } from './kit-page.fixture'
import type { Layout } from './scenes.fixture'

interface TestPage {
  log: unknown[]
  setLayout: (layout: Layout | null) => void
}

const log = (page: Page) => page.evaluate(() => (globalThis as unknown as TestPage).log)
const place = (page: Page, layout: Layout) =>
  page.evaluate(next => (globalThis as unknown as TestPage).setLayout(next), layout)
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent)

/** The names of all open popups and dialogs, from the lowest to the topmost. */
const overlays = (page: Page) =>
  page.evaluate(() =>
    Array.from(document.querySelectorAll('body > :is([role=menu], [role=dialog], [role=listbox])'))
      .map(element => ({
        level: Number(getComputedStyle(element).zIndex),
        name: element.ariaLabel ?? element.querySelector('h2')?.textContent,
      }))
      .sort((one, other) => one.level - other.level)
      .map(({ name }) => name),
  )

describe('a popup beside its anchor, in a window of 800 by 600', () => {
  const cases: [string, Layout, { x: number; y: number; width?: number; height?: number }][] = [
    ['below', { anchor: [100, 100, 80, 30], popup: [200, 100] }, { x: 100, y: 136 }],
    [
      'above, at the end',
      {
        anchor: [300, 200, 80, 30],
        popup: [200, 100],
        options: { placement: 'top', align: 'end' },
      },
      { x: 180, y: 94 },
    ],
    [
      'centred, kept inside the window',
      { anchor: [10, 100, 80, 30], popup: [200, 100], options: { align: 'center' } },
      { x: 8, y: 136 },
    ],
    [
      'pushed up where it may not change sides',
      { anchor: [100, 500, 80, 30], popup: [200, 300] },
      { x: 100, y: 292 },
    ],
    [
      'above, where there is more room',
      {
        anchor: [100, 500, 80, 30],
        popup: [200, 300],
        options: { constrainToAnchorSpace: true },
      },
      { x: 100, y: 194 },
    ],
    [
      'shorter, where neither side has the room',
      {
        anchor: [100, 200, 80, 30],
        popup: [200, 900],
        options: { constrainToAnchorSpace: true, resolveCssMinimum: true },
      },
      { x: 100, y: 236, height: 356 },
    ],
    [
      'inside what clips its anchor',
      {
        clip: [0, 0, 400, 300],
        anchor: [300, 200, 80, 30],
        popup: [200, 150],
        options: { constrainToAnchorSpace: true, collisionBoundary: 'anchor-clipping' },
      },
      { x: 200, y: 44 },
    ],
    [
      'on the left, where the right has no room',
      {
        anchor: [600, 100, 80, 30],
        popup: [200, 100],
        options: { placement: 'right', flipOnOverflow: true },
      },
      { x: 394, y: 100 },
    ],
    [
      'on the right all the same, where the left has none either',
      {
        anchor: [100, 100, 580, 30],
        popup: [200, 100],
        options: { placement: 'right', flipOnOverflow: true },
      },
      { x: 592, y: 100 },
    ],
    [
      'as wide as its anchor',
      { anchor: [100, 100, 320, 30], popup: [10, 10], options: { matchAnchorWidth: true } },
      { x: 100, y: 136, width: 320 },
    ],
    [
      'too wide for the window',
      { anchor: [300, 100, 80, 30], popup: [1000, 10] },
      { x: 8, y: 136 },
    ],
  ]

  test('stands where its options say', async () => {
    const page = await openKitPage('./scenes.fixture', 'Placement')
    const found: unknown[] = []
    for (const [name, layout, expected] of cases) {
      await place(page, layout)
      const box = await page.locator('[data-lattice-popover-portal]').boundingBox()
      const keys = Object.keys(expected) as (keyof typeof expected)[]
      found.push([name, Object.fromEntries(keys.map(key => [key, Math.round(box![key])]))])
    }
    expect(found).toEqual(cases.map(([name, , expected]) => [name, expected]))
  })

  test('stays in view and can be scrolled to its end when the window gets smaller', async () => {
    const page = await openKitPage('./scenes.fixture', 'Placement')
    const layout: Layout = { anchor: [600, 300, 80, 30], popup: [150, 500] }
    await place(page, layout)
    await page.setViewportSize({ width: 500, height: 300 })
    const popup = page.locator('[data-lattice-popover-portal]')
    const shape = () =>
      popup.evaluate(element => {
        const { right, bottom } = element.getBoundingClientRect()
        element.scrollTop = 9999
        return { right, bottom, isAtEnd: element.scrollTop + element.clientHeight >= 500 }
      })
    await expect.poll(shape).toEqual({ right: 492, bottom: 292, isAtEnd: true })
  })

  test('follows its anchor, whatever moves it', async () => {
    const page = await openKitPage('./scenes.fixture', 'Placement')
    await place(page, { anchor: [100, 100, 300, 30], popup: [100, 100] })
    const popup = page.locator('[data-lattice-popover-portal]')
    const standsAt = async () => {
      const { x, y } = (await popup.boundingBox())!
      return [x, y]
    }
    for (const [left, top] of [
      [101, 100],
      [101, 250],
      [350, 40],
    ]) {
      await page.locator('#anchor').evaluate(
        (anchor, [x, y]) => {
          anchor.style.left = `${x}px`
          anchor.style.top = `${y}px`
        },
        [left, top],
      )
      await expect.poll(standsAt).toEqual([left, top! + 36])
    }
  })

  test('goes with its anchor where it was told to', async () => {
    const page = await openKitPage('./scenes.fixture', 'Placement')
    const layout: Layout = {
      anchor: [100, 100, 80, 30],
      popup: [100, 100],
      options: { closeWhenAnchorInvalid: true },
    }
    await place(page, layout)
    expect(await log(page)).toEqual([])
    await page.locator('#anchor').evaluate(anchor => {
      anchor.style.display = 'none'
    })
    await expect.poll(() => log(page)).toContain('close')
  })
})

describe('a menu', () => {
  test('is worked by keyboard alone, and gives the focus back', async () => {
    const page = await openKitPage('./scenes.fixture', 'Menus')
    const { keyboard } = page
    const steps: [string, string][] = [
      ['Tab', 'menu'],
      ['Enter', '第一项'],
      ['ArrowUp', '第三项'],
      ['ArrowDown', '第一项'],
      ['End', '第三项'],
      ['Home', '第一项'],
      ['Escape', 'menu'],
      ['Space', '第一项'],
      ['Space', 'menu'],
      ['Enter', '第一项'],
      ['ArrowDown', '第二项'],
    ]
    const seen: unknown[] = []
    for (const [key] of steps) {
      await keyboard.press(key)
      seen.push([key, await focused(page)])
    }
    expect(seen).toEqual(steps)
    expect(await log(page)).toEqual(['first'])

    // A row whose action fails closes the menu all the same.
    await keyboard.press('Enter')
    expect([await overlays(page), await focused(page)]).toEqual([[], 'menu'])
  })

  test('at the pointer follows a second click, and closes on a press elsewhere', async () => {
    const page = await openKitPage('./scenes.fixture', 'Menus')
    await page.click('#target', { button: 'right', position: { x: 5, y: 5 } })
    await page.click('#target', { button: 'right', position: { x: 300, y: 8 } })
    const target = (await page.locator('#target').boundingBox())!
    const box = (await page.locator('[role=menu]').boundingBox())!
    expect([box.x, box.y]).toEqual([target.x + 300, target.y + 8])
    expect(await focused(page)).toBe('复制')
    await page.keyboard.press('ArrowUp')
    await page.keyboard.press('Enter')
    expect([await log(page), await overlays(page), await focused(page)]).toEqual([
      ['delete'],
      [],
      'target',
    ])

    await page.click('#target', { button: 'right' })
    await page.mouse.click(700, 500)
    expect([await log(page), await overlays(page)]).toEqual([['delete'], []])
  })
})

describe('popovers', () => {
  test('take one Escape each, the topmost first, and none while text is composed', async () => {
    const page = await openKitPage('./scenes.fixture', 'Popovers')
    await page.click('#outer')
    const input = page.locator('[data-lattice-popover-portal] input')
    expect(await input.evaluate(element => element === document.activeElement)).toBe(true)

    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Input.imeSetComposition', {
      text: '中',
      selectionStart: 1,
      selectionEnd: 1,
    })
    await page.keyboard.press('Escape')
    expect(await overlays(page)).toEqual(['外层'])
    await devtools.send('Input.insertText', { text: '中' })

    await page.click('#inner')
    expect(await overlays(page)).toEqual(['外层', '内层'])
    await page.keyboard.press('Escape')
    expect([await overlays(page), await focused(page)]).toEqual([['外层'], 'inner'])
    await page.keyboard.press('Escape')
    expect([await overlays(page), await focused(page)]).toEqual([[], 'outer'])
  })

  test('stay open for presses inside, and close on those outside', async () => {
    const page = await openKitPage('./scenes.fixture', 'Popovers')
    await page.click('#outer')
    await page.click('#inner')
    await page.click('text=内容')
    expect(await overlays(page)).toEqual(['外层', '内层'])
    await page.mouse.click(500, 400)
    expect(await overlays(page)).toEqual([])
  })

  test('close on a scroll that moves their opener, or follow it', async () => {
    const page = await openKitPage('./scenes.fixture', 'Popovers')
    const scrollTo = (selector: string, top: number) =>
      page.locator(selector).evaluate((element, offset) => element.scrollTo(0, offset), top)
    await page.click('#other')
    const before = (await page.locator('[data-lattice-popover-portal]').boundingBox())!.y
    await scrollTo('#scroller', 10)
    await expect
      .poll(async () => (await page.locator('[data-lattice-popover-portal]').boundingBox())!.y)
      .toBe(before - 10)
    await scrollTo('#unrelated', 10)
    await page.keyboard.press('Escape')
    await page.click('#outer')
    await scrollTo('#scroller', 40)
    await expect.poll(() => overlays(page)).toEqual([])
  })
})

describe('a dialog', () => {
  test('takes the focus, shares it with its popups, and gives it back', async () => {
    const page = await openKitPage('./scenes.fixture', 'Dialogs')
    await page.click('#open')
    await expect.poll(() => focused(page)).toBe('name')
    await page.click('#color')
    await page.keyboard.type('#fff')
    expect([await focused(page), await page.inputValue('#value')]).toEqual(['value', '#fff'])
    await page.keyboard.press('Escape')
    expect([await overlays(page), await focused(page)]).toEqual([['设置'], 'color'])

    await page.click('#font')
    await page.hover('text=字体2')
    await page.mouse.wheel(0, 100)
    const scrolled = () => page.locator('role=listbox').evaluate(list => list.scrollTop)
    await expect.poll(scrolled).toBe(100)
    await page.click('text=字体9')
    expect([await overlays(page), await page.textContent('#font')]).toEqual([['设置'], '字体9'])
    await page.keyboard.press('Escape')
    await expect.poll(() => focused(page)).toBe('open')
  })

  test('closes alone, the topmost first', async () => {
    const page = await openKitPage('./scenes.fixture', 'Dialogs')
    await page.click('#open')
    await page.click('#more')
    expect(await overlays(page)).toEqual(['设置', '更多设置'])
    await page.keyboard.press('Escape')
    await expect.poll(() => overlays(page)).toEqual(['设置'])
    await expect.poll(() => focused(page)).toBe('more')
    await page.mouse.click(10, 500)
    await expect.poll(() => overlays(page)).toEqual([])
  })

  test('stays open for an Escape that ends a composition', async () => {
    const page = await openKitPage('./scenes.fixture', 'Dialogs')
    await page.click('#open')
    await page.focus('#name')
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Input.imeSetComposition', {
      text: '中',
      selectionStart: 1,
      selectionEnd: 1,
    })
    await page.keyboard.press('Escape')
    expect(await overlays(page)).toEqual(['设置'])
  })
})

test('closed overlays listen to nothing and observe nothing', async () => {
  const page = await openKitPage('./scenes.fixture', 'EveryOverlay')
  await page.evaluate(() => {
    const held = new Set<string>()
    const { addEventListener, removeEventListener } = EventTarget.prototype
    const ids = new Map<unknown, number>()
    const keyOf = (target: unknown, type: string, listener: unknown, options: unknown) => {
      if (!ids.has(listener)) ids.set(listener, ids.size)
      const capture =
        typeof options === 'object' ? (options as AddEventListenerOptions)?.capture : options
      return `${target === window ? 'window' : target} ${type} ${ids.get(listener)} ${Boolean(capture)}`
    }
    const isGlobal = (target: unknown) => target === window || target === document
    EventTarget.prototype.addEventListener = function (type, listener, options) {
      const target = this ?? window
      if (isGlobal(target)) held.add(keyOf(target, type, listener, options))
      addEventListener.call(target, type, listener, options)
    }
    EventTarget.prototype.removeEventListener = function (type, listener, options) {
      const target = this ?? window
      held.delete(keyOf(target, type, listener, options))
      removeEventListener.call(target, type, listener, options)
    }
    for (const Observer of [
      ResizeObserver,
      IntersectionObserver,
      MutationObserver,
    ] as (typeof ResizeObserver)[]) {
      const { observe, disconnect } = Observer.prototype
      const numbers = new Map<unknown, string>()
      Observer.prototype.observe = function (...args) {
        if (!numbers.has(this)) numbers.set(this, `${Observer.name} ${numbers.size}`)
        held.add(numbers.get(this)!)
        observe.apply(this, args)
      }
      Observer.prototype.disconnect = function () {
        held.delete(numbers.get(this)!)
        disconnect.call(this)
      }
    }
    Object.assign(globalThis, { held })
  })
  const held = () => page.evaluate(() => [...(globalThis as unknown as { held: Set<string> }).held])
  const openers = await page.locator('.opener').all()
  for (const opener of openers) {
    await opener.click()
    expect((await overlays(page)).length).toBe(1)
    expect(await held()).not.toEqual([])
    // In the first milliseconds Radix's drawer hears no key.
    const closeAll = async () => {
      await page.keyboard.press('Escape')
      return overlays(page)
    }
    await expect.poll(closeAll).toEqual([])
    await expect.poll(held).toEqual([])
  }
})
