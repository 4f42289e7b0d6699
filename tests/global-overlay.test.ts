/** The overlay with which a workspace page covers the native views of its window. */
import { describe, expect, test } from 'vitest'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { type Page, quit, shareClient } from './client.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'

const DEVICE = SAMPLE_DEVICES[1]!.url
const OVERLAY = /desktop-overlay\.html/
const BELOW =
  'data:text/html,<body style="height: 100vh" onclick="window.clicks++"><script>clicks = 0</script>'

/** In the client: those that the overlay was given, in order. */
declare let heights: number[]

const layOut = (page: Page, change: object = {}) => {
  const bounds = { x: 10, y: 20, width: 100, height: 50 }
  const input = { id: 'one', mode: 'modal', bounds, visible: true, ...change }
  return page.run(`orvoDesktopOverlay.layout(${JSON.stringify(input)})`)
}

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { client } = await shareClient({ platform, signedIn: true, prepare: serveProbePage })
  const probe = (parent?: Page) => openProbePage(client, DEVICE, parent)

  /** The main window's native views, the lowest first. */
  const views = () =>
    client.evaluate(({ mainWindow }) =>
      (mainWindow().contentView.children as Electron.WebContentsView[]).map(view => ({
        isOverlay: view.webContents.getURL().startsWith('https:'),
        isVisible: view.getVisible(),
        isFocused: view.webContents.isFocused(),
        bounds: view.getBounds(),
      })),
    )

  async function openOverlay(page: Page, id = 'one') {
    await page.run(`new Promise(resolve => {
      window.overlay = orvoDesktopOverlay.open('${id}')
      addEventListener('message', ({ source }) => source === overlay && resolve())
    })`)
    return client.page(OVERLAY)
  }

  test("a framed page's dialog lies above a native view, and takes clicks only while it shows", async () => {
    const page = await client.devicePage()
    const addView = () =>
      client.evaluate(async ({ mainWindow, WebContentsView }, address) => {
        const view = new WebContentsView()
        view.setBounds({ ...mainWindow().getContentBounds(), x: 0, y: 0 })
        mainWindow().contentView.addChildView(view)
        await view.webContents.loadURL(address)
      }, BELOW)
    await addView()
    await page.click('#overlay-show')
    await expect
      .poll(views)
      .toMatchObject([{ isFocused: false }, { isVisible: true, isFocused: true }])
    const overlay = await client.page(OVERLAY)
    expect(
      await overlay.run(`Object.keys(window).filter(name => name.startsWith('orvo'))`),
    ).toEqual(['orvoGlobalOverlayHost'])
    expect(client.output()).not.toContain('Unable to load preload script')
    const frame = await (await client.page()).run(`document.querySelector('iframe').offsetTop`)
    expect((await views())[1]!.bounds.y).toBeCloseTo(frame as number, -0.5)

    const button = await client.evaluate(async ({ findFrame, mainWindow, user }, address) => {
      const window = mainWindow()
      window.contentView.addChildView(window.contentView.children[0]!)
      window.emit('resize')
      const point = await user.find(findFrame(address)!, 'button')
      await user.click(point)
      return point
    }, OVERLAY)
    await expect
      .poll(views)
      .toMatchObject([{ isFocused: false }, { isOverlay: true, isVisible: false }]) // he hasn't worked in the view
    await client.evaluate(({ user }, point) => user.click(point), button)
    expect(await (await client.page(/^data:/)).waitFor('clicks')).toBe(1)

    await page.click('#overlay-show')
    await expect.poll(views).toMatchObject([{}, { isVisible: true }])
    await probe() // the top page leaves, not the frame that owns the overlay
    expect(await views()).toMatchObject([{ isOverlay: false }])
    await client.evaluate(({ mainWindow }) => {
      const { contentView } = mainWindow()
      contentView.removeChildView(contentView.children[0]!)
    })
  })

  test('only a modal or popover takes the keyboard and switches the drag regions off', async () => {
    const page = await probe()
    await page.run(`document.body.style.webkitAppRegion = 'drag'`)
    const region = () => page.run('getComputedStyle(document.body).webkitAppRegion')
    await openOverlay(page)
    expect(await layOut(page, { mode: 'popover' })).toEqual({ active: true })
    expect(await views()).toMatchObject([{ isFocused: true, bounds: { x: 10, y: 20, width: 100 } }])
    await expect.poll(region).toBe('no-drag')
    await layOut(page, { mode: 'notification' })
    expect(await views()).toMatchObject([{ isVisible: true, isFocused: false }])
    await expect.poll(region).toBe('drag')
  })

  test('hiding waits for a paint, but neither for ever nor against a new show', async () => {
    const page = await probe()
    const overlay = await openOverlay(page)
    await overlay.run('void (window.requestAnimationFrame = () => {})')
    await layOut(page)
    const hideAndShow = `Promise.all([false, true].map(visible => orvoDesktopOverlay.layout(
      { id: 'one', mode: 'modal', bounds: { x: 0, y: 0, width: 9, height: 9 }, visible })))`
    expect(await page.run(hideAndShow)).toEqual([{ active: false }, { active: true }])
    expect(await views()).toMatchObject([{ isVisible: true }])
    expect(await layOut(page, { visible: false })).toEqual({ active: false })
    expect(await views()).toMatchObject([{ isVisible: false }])
  })

  test('the overlay obeys one frame, stays on its document, and goes with its owner', async () => {
    const top = await probe()
    const [owner, other] = [await probe(top), await probe(top)]
    await openOverlay(top, 'earlier')
    const overlay = await openOverlay(owner)
    await top.waitFor('overlay.closed')
    await layOut(owner)
    await expect.poll(views).toMatchObject([{ isVisible: true }])
    expect(await layOut(top, { visible: false })).toEqual({ active: false })
    await layOut(other, { close: true })

    await overlay.run(
      `open('https://a.test/'); open('orvodesk://router'); location = 'https://b.test/'`,
    )
    await expect
      .poll(() => client.evaluate(({ shell }) => shell.opened))
      .toEqual(['https://a.test/', 'https://b.test/'])
    await other.run(`location = '/probe?moved'`)
    await client.page(/probe\?moved/)
    expect(await views()).toMatchObject([{ isVisible: true }])
    await owner.run(`location = '/probe?left'`)
    await expect.poll(views).toEqual([])

    const removed = await probe(top)
    await openOverlay(removed)
    await layOut(removed)
    await top.run('document.body.lastChild.remove()')
    await expect.poll(() => layOut(top, { id: 'another' }).then(views)).toEqual([])
  })

  test("the menu's Reload takes the emptied overlay away, and its own reload doesn't", async () => {
    const page = await probe()
    const overlay = await openOverlay(page)
    await layOut(page)
    await overlay.run('window.isOld = true; void setTimeout(() => location.reload())')
    await overlay.waitFor('!window.isOld')
    expect(await views()).toMatchObject([{ isVisible: true }])
    await client.evaluate(({ webContents }) => webContents.getFocusedWebContents()!.reload())
    await expect.poll(views).toEqual([])
    expect(await layOut(page)).toEqual({ active: false })
  })

  test('a foreign frame cannot lay it out through the top page, and a trusted one can', async () => {
    const top = await probe()
    const owner = await probe(top)
    await openOverlay(owner)
    await layOut(owner, { mode: 'notification' })
    await expect.poll(views).toMatchObject([{ isVisible: true }])
    const foreign = await openProbePage(client, 'https://elsewhere.test', top)
    await client.evaluate(({ mainWindow }) => {
      const view = mainWindow().contentView.children[0]!
      const { setBounds } = view
      heights = []
      view.setBounds = bounds => {
        heights.push(bounds.height)
        setBounds.call(view, bounds)
      }
    })
    for (const [page, height] of [[foreign, 700] as const, [owner, 80] as const])
      await page.run(message => parent.postMessage(message, '*'), {
        action: 'orvo-global-overlay-layout',
        ...{ id: 'one', mode: 'modal', visible: true, bounds: { x: 0, y: 0, width: 9, height } },
      })
    await expect.poll(() => client.evaluate(() => heights)).toEqual([expect.closeTo(80, -1)])
  })

  test("an overlay that shows doesn't hold up the quit", async () => {
    const page = await probe()
    await openOverlay(page)
    await layOut(page)
    expect(await quit(client)).toBe(0)
  })
})
