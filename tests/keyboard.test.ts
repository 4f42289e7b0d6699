/** The keyboard stays where the user types, whatever opens, loads or becomes active meanwhile. */
import { afterEach, describe, expect, test } from 'vitest'
import { openOtherWindow, readOtherWindows } from '../devshell/platform/other-windows.ts'
import { SAMPLE_SITE } from '../sandbox/services/browsing.ts'
import { agentAddress, connectAgent } from './agent.ts'
import { shareClient } from './client.ts'
import { openText, showOwnDevice, TEXT_EDITOR } from './documents.ts'
import { BALL, floatingWindowsOf, QUICK_ANSWER } from './floating-windows.ts'
import type { MainProcess } from './harness/main-process.ts'
import { OWN_DEVICE, writeArtifact } from './previews.ts'

/** In the client: answers the system dialog. */
declare let pressButton: () => void

/**
 * The id goes into the pattern unescaped, so it must hold no characters that a regular expression
 * reads as syntax.
 */
const PAGE = RegExp(OWN_DEVICE.id)
const MENU = /menu\.html$/
const TAB = /^https:\/\/sites\./
const OVERLAY = /desktop-overlay/

// The setup runs once per platform, and the tests in the block share its client, page and other
// window. What a test leaves behind reaches the next one unless afterEach or the test itself
// undoes it.
describe.each(['win32', 'darwin'] as const)('on %s', async platform => {
  const { workspace, client } = await shareClient({ platform, signedIn: true })
  const page = await showOwnDevice(workspace, client)
  await page.run(() => {
    const field = Object.assign(document.createElement('input'), { id: 'chat' })
    // The fixed places keep the targets clear of what the tests lay over the page: the button ends
    // at y 180 (160 + 20), and the notice further down starts at y 300.
    field.style.cssText = 'position:fixed; left:80px; top:120px; width:200px'
    const button = Object.assign(document.createElement('button'), { id: 'open' })
    button.style.cssText = 'position:fixed; left:80px; top:160px; width:200px; height:20px'
    document.body.append(field, button)
  })
  openOtherWindow({}, workspace.machine)
  const ball = floatingWindowsOf(client)
  await page.click('#ball-context')
  await page.waitFor(() => document.querySelector('#ball-state')!.textContent === '已开启')

  // Names no target: the keys go to whatever has the keyboard at that moment, and landed() then
  // shows where that was.
  const type = (text: string) => client.evaluate(({ user }, text) => user.type(text), text)
  // Looks up the frame by its address and the element's place in it before it clicks, so the frame
  // must exist by then.
  const click = (address: RegExp, selector: string) =>
    client.evaluate(
      async ({ findFrame, user }, { address, selector }) =>
        user.click(await user.find(findFrame(address)!, selector)),
      { address, selector },
    )
  const turnAway = () => client.evaluate(({ user }) => user.turnToOtherProgram())
  const turnBack = () =>
    client.evaluate(async ({ mainWindow }) => {
      // The pause lets the window's focus event be handled before the next key. The test of a key
      // that comes before this event focuses the window itself to go without the pause.
      mainWindow().focus()
      await new Promise(resolve => setTimeout(resolve, 10)) // nobody types sooner
    })
  const isActive = () => client.evaluate(({ mainWindow }) => mainWindow().isFocused())
  // `visible` has to follow the spread, or the value in the sample payload would win.
  const setDialog = (visible: boolean) =>
    page.run(`orvoDesktopOfficePreview.setModal({
      ...sample.overlays.payloads.share, visible: ${visible} })`)

  /** What has been typed so far into the page, the document and the other program. */
  async function landed() {
    // Needs an open document, because it reads the editor's own page. The test that ends with its
    // document closed reads the chat field directly instead.
    const editor = await client.page(TEXT_EDITOR)
    return [
      await page.run(`document.querySelector('#chat').value`),
      await editor.run(`document.querySelector('#editor').value`),
      readOtherWindows(workspace.machine).at(-1)!.text,
    ]
  }

  // Holds only the latest document. A test that opens two must keep the first id and release that
  // one itself, since close() knows just this one.
  let opened = ''
  // Gives each document its own file, 0.txt, then 1.txt. The files start out empty, so whatever
  // the editor holds later was typed.
  let count = 0
  /** As an agent does it, unless the user has just clicked. */
  async function open() {
    const view = await openText(client, writeArtifact(workspace, `${count++}.txt`, ''))
    opened = view.resourceId
  }
  async function openByUser() {
    // The click has to come immediately before the opening: it is what sets this apart from an
    // agent's open().
    await click(PAGE, '#open')
    await open()
  }
  async function close() {
    await page.run(`orvoDesktopLocalPreview.release('${opened}')`)
    // Released doesn't mean gone yet, so this polls until no frame has the editor's address. A
    // second document left open would make it fail.
    const views = () =>
      client.evaluate(({ findFrame }, address) => !!findFrame(address), TEXT_EDITOR)
    await expect.poll(views).toBe(false)
  }

  afterEach(async () => {
    // Also runs after a test that has closed its document itself, and then releases the same id a
    // second time.
    await close()
    await page.run(`document.querySelector('#chat').value = ''`)
    const [other] = readOtherWindows(workspace.machine)
    // Keeps the window's other properties and empties only its text, so that the next test again
    // expects '' there.
    workspace.machine.write('other-windows', [{ ...other, text: '' }])
  })

  test('a document takes it when the user opens it, and not when an agent does', async () => {
    await click(PAGE, '#chat')
    await type('a')
    // Not awaited, so that 'b' is typed while the document is still opening. 'abc' in the chat
    // then proves that no key went astray before, during or after it.
    const opening = open()
    await type('b')
    await opening
    await type('c')
    expect(await landed()).toEqual(['abc', '', ''])

    // Closes the agent's document first, so that landed() can only read the one the user opens.
    // The chat keeps its 'abc', as it is emptied only after the test.
    await close()
    await openByUser()
    await type('d')
    expect(await landed()).toEqual(['abc', 'd', ''])
  })

  test.each([
    ['the chat', PAGE, '#chat', 0],
    ['his document', TEXT_EDITOR, '#editor', 1],
  ])(
    'what an agent opens right after a click into %s leaves it there',
    async (_name, address, selector, place) => {
      await openByUser()
      const own = opened
      await click(address, selector)
      await open()
      await type('a')
      // `place` is the index in what landed() returns: 0 for the chat, 1 for the document.
      expect((await landed())[place]).toBe('a')
      // The agent's document has replaced this one in `opened`. Left open, its frame would keep
      // the close() in afterEach waiting until the poll fails.
      await page.run(`orvoDesktopLocalPreview.release('${own}')`)
    },
  )

  test.each([
    ['a document takes it', 'a file dialog', 'a'],
    ['what an agent opens leaves it alone', 'another program', ''],
  ])('%s when the user comes back from %s after a while', async (_name, place, typed) => {
    // This click alone would let the document take the keyboard. The cases differ in how the time
    // after it is spent: within a file dialog it still counts, in another program it no longer
    // does.
    await click(PAGE, '#open')
    const isDialog = place === 'a file dialog'
    if (!isDialog) await turnAway()
    await client.evaluate(async ({ dialog, mainWindow, user }, isDialog) => {
      // The 10 ms let the dialog open before the clock jumps, so that the time passes while it is
      // showing.
      const stay = new Promise(resolve => setTimeout(resolve, 10)).then(() => {
        const now = performance.now.bind(performance)
        // Puts the client's clock 3 seconds ahead without waiting for them. It is never put back,
        // so a second run wraps the first and the clock is then 6 seconds ahead. Differences
        // between later readings stay right.
        performance.now = () => now() + 3000
        return { paths: ['chosen.txt'] }
      })
      if (!isDialog) return void (await stay)
      user.answerDialog(stay)
      await dialog.showOpenDialog(mainWindow(), {})
    }, isDialog)
    if (!isDialog) await turnBack()
    await open()
    await type('a')
    expect(await landed()).toEqual(['', typed, ''])
  })

  test('a tap on a touchscreen takes it as a click does', async () => {
    await click(PAGE, '#chat')
    await open()
    await client.evaluate(({ findFrame, webContents }, address) => {
      const frame = findFrame(address)!
      // The lookup by address yields a frame, but focus and input events belong to the web
      // contents that own it.
      const editor = webContents.getAllWebContents().find(one => one.mainFrame === frame)!
      editor.focus()
      editor.emit('input-event', {}, { type: 'gestureTap' })
    }, TEXT_EDITOR)
    // Leaving and returning shows that the tap was remembered as the user's choice. Without this
    // the focus() call alone could explain where 'a' lands.
    await turnAway()
    await turnBack()
    await type('a')
    expect(await landed()).toEqual(['', 'a', ''])
  })

  /** Resolves when the page has handled the tap. */
  const tapOpen = () =>
    client.evaluate(async ({ findFrame, mainWindow, user }, address) => {
      const { x, y } = await user.find(findFrame(address)!, '#open')
      const { webContents, getContentBounds } = mainWindow()
      // The element's place is on the screen, while the touch command counts from the window's
      // content. With content at 100, 50 a point at 280, 220 becomes 180, 170.
      const place = { x: x - getContentBounds().x, y: y - getContentBounds().y }
      webContents.debugger.attach()
      for (const [type, touchPoints] of [
        ['touchStart', [place]],
        ['touchEnd', []],
      ] as const)
        await webContents.debugger.sendCommand('Input.dispatchTouchEvent', { type, touchPoints })
      webContents.debugger.detach()
    }, PAGE)

  test("a tap into the workspace's frame is a click there", async () => {
    await tapOpen()
    await open()
    await type('a')
    expect(await landed()).toEqual(['', 'a', ''])
  })

  test('a tap of which a busy workspace hears late counts, unless the user types elsewhere by then', async () => {
    // Blocks the page's thread from the moment the touch arrives. `once` limits this to the next
    // tap, so each step has to call it anew.
    const makeBusy = (ms = 1000) =>
      page.run(`addEventListener('touchstart', () => {
        const end = performance.now() + ${ms}
        while (performance.now() < end);
      }, { once: true, passive: true })`)
    await makeBusy()
    await tapOpen()
    await open()
    await type('a')
    expect(await landed()).toEqual(['', 'a', ''])

    await makeBusy()
    const tapped = tapOpen()
    // After 300 ms the touch has reached the page, which stays busy until about 1000. The click
    // into the editor therefore comes before the page has handled the tap.
    await new Promise(resolve => setTimeout(resolve, 300))
    await click(TEXT_EDITOR, '#editor')
    await tapped
    await type('b')
    expect(await landed()).toEqual(['', 'ab', ''])

    await makeBusy()
    const tappedAgain = tapOpen()
    await new Promise(resolve => setTimeout(resolve, 300))
    await turnAway()
    await tappedAgain
    // The late tap must not bring the window back in front of the program the user has turned to.
    expect(await isActive()).toBe(false)
    await turnBack()

    // Busy for longer here, because 'c' has to be typed within that time: it starts at about 300
    // ms of 3000. 'd' follows once the tap is handled, and both belong in the document.
    await makeBusy(3000)
    const tappedWhileTyping = tapOpen()
    await new Promise(resolve => setTimeout(resolve, 300))
    await type('c')
    await tappedWhileTyping
    await type('d')
    expect(await landed()).toEqual(['', 'abcd', ''])
  })

  test('pages that an agent loads leave it alone, also when he brings them to the front', async () => {
    await openByUser()
    await page.run(`orvoDesktopBrowser.registerSession('task')`)
    const agent = await connectAgent(agentAddress(workspace.ports.cdp, 'task'))
    const { targetId } = await agent.call('Target.createTarget')
    const tab = await agent.attach(targetId)
    await type('a')
    await tab.send('Page.navigate', { url: `${SAMPLE_SITE}/search` })
    // Waits for the tab to show up in the client, so that 'a' is typed before the page loads and
    // 'b' after it.
    await client.page(TAB)
    await type('b')
    await tab.send('Page.bringToFront')
    await type('c')
    expect(await landed()).toEqual(['', 'abc', ''])

    // Chromium gives a page that has crashed the focus as soon as it loads again.
    void tab.send('Page.crash').catch(() => {})
    // A rejected call becomes text that the poll can search, so this waits until the tab reports
    // its crash.
    await expect.poll(() => tab.evaluate('1').catch(String)).toContain('PAGE_CRASHED')
    const asked = new Promise<void>(resolve =>
      workspace.route('GET sites.orvodesk.test/endless', () => {
        resolve()
        // Never answers, which holds the page in the middle of loading. That is why the navigation
        // below isn't awaited: `asked` tells when the request has arrived.
        return new Promise(() => {})
      }),
    )
    void tab.send('Page.navigate', { url: `${SAMPLE_SITE}/endless` }).catch(() => {})
    await asked
    await type('d')
    expect(await landed()).toEqual(['', 'abcd', ''])

    await turnAway()
    await tab.send('Page.bringToFront')
    await type('e')
    expect(await landed()).toEqual(['', 'abcd', 'e'])
    agent.socket.close()
  })

  test('it comes back with the window, unless the user clicks elsewhere in it', async () => {
    await openByUser()
    await type('a')
    await turnAway()
    await type('b')
    await turnBack()
    await type('c')
    expect(await landed()).toEqual(['', 'ac', 'b'])
    await turnAway()
    // Clicks while the other program is still active, so the same click brings the window back and
    // chooses the chat over the document.
    await click(PAGE, '#chat')
    await type('d')
    expect(await landed()).toEqual(['d', 'ac', 'b'])
  })

  test('a key that comes with the window, before its event, changes nothing', async () => {
    await openByUser()
    await turnAway()
    await client.evaluate(async ({ mainWindow, user }) => {
      // Typed in the same call as the focus, without the pause of turnBack(). This 'a' is expected
      // in none of the three places, and 'b' in the document as if nothing had happened.
      mainWindow().focus()
      await user.type('a')
    })
    await turnBack()
    await type('b')
    expect(await landed()).toEqual(['', 'b', ''])
  })

  test('the chat gets it when a document closes by the answer in a system dialog', async () => {
    await openByUser()
    await client.evaluate(({ dialog, mainWindow, user }) => {
      const pressed = new Promise<{ button: string }>(resolve => {
        // Kept as a global in the client, so that a later call can answer the dialog.
        pressButton = () => resolve({ button: 'OK' })
      })
      user.answerDialog(pressed)
      // Not awaited, because the dialog stays open until the button is pressed and the document
      // has to close before that.
      void dialog.showMessageBox(mainWindow(), { message: 'Save?' })
    })
    await close()
    await client.evaluate(() => pressButton())
    await page.run(`document.querySelector('#chat').focus()`)
    await type('a')
    expect(await page.run(`document.querySelector('#chat').value`)).toBe('a')
  })

  test('a dialog gets it once its window is active, and the page when the dialog closes', async () => {
    await openByUser()
    await turnAway()
    await setDialog(true)
    await client.evaluate(({ mainWindow }) => mainWindow().emit('resize')) // this puts the dialog on top again
    await type('a')
    expect(await isActive()).toBe(false)
    await turnBack()
    await type('b')
    // 'a' went to the other program although the dialog opened meanwhile. 'b' is in none of the
    // three places, because by then the dialog had the keyboard.
    expect(await landed()).toEqual(['', '', 'a'])
    await setDialog(false)
    await page.run(`document.querySelector('#chat').focus()`)
    await type('c')
    expect(await landed()).toEqual(['c', '', 'a'])
  })

  test('a dialog of the page gives it back to where the user has typed', async () => {
    await openByUser()
    await type('a')
    await click(PAGE, '#chat')
    // The page is told a little too early that its dialog has changed.
    const hasKeyboard = ({ mainWindow }: MainProcess) => mainWindow().webContents.isFocused()
    await page.click('#overlay-show')
    await expect.poll(() => client.evaluate(hasKeyboard)).toBe(false)
    // Goes to the dialog, so landed() shows no trace of it below.
    await type('b')
    await click(/desktop-overlay/, 'button')
    // The document doesn't get the keyboard, although it is the topmost view.
    await expect.poll(() => client.evaluate(hasKeyboard)).toBe(true)
    expect(await landed()).toEqual(['', 'a', ''])
  })

  test('a notice of the page has it only while he types there, whatever dialog came before', async () => {
    await openByUser()
    await type('a')
    await page.click('#overlay-show')
    const overlay = await client.page(OVERLAY)
    await overlay.waitFor(`!!document.querySelector('button')`)
    const height = () =>
      client.evaluate(({ mainWindow }, address) => {
        const views = mainWindow().contentView.children as Electron.WebContentsView[]
        const shown = views.find(one => address.test(one.webContents.getURL()) && one.getVisible())
        // Undefined as long as no overlay is visible, which is how the polls below recognise a
        // hidden one.
        return shown?.getBounds().height
      }, OVERLAY)
    // Without a height it hides the notice. Either way it returns only when the client shows the
    // wanted state, so the next key can't come too early.
    const notify = async (wanted?: number) => {
      const bounds = { x: 80, y: 300, width: 200, height: wanted ?? 9 }
      const layout = { id: 'sample', mode: 'notification', visible: !!wanted, bounds }
      await page.run(`orvoDesktopOverlay.layout(${JSON.stringify(layout)})`)
      await expect.poll(height).toBe(wanted)
    }
    await expect.poll(height).toBeGreaterThan(200)
    await click(OVERLAY, 'button')
    await expect.poll(height).toBe(undefined)
    await click(PAGE, '#chat')
    await type('b')

    // Gives the notice a field whose text can be read, in place of the dialog's content.
    await overlay.run(`document.body.innerHTML = '<input>'`)
    await notify(100)
    await type('c')
    await click(OVERLAY, 'input')
    await type('d')
    await notify(150)
    await type('e')
    expect(await overlay.run(`document.querySelector('input').value`)).toBe('de')
    await notify()
    await type('f')
    // 'b' and 'c' went to the chat, as the notice merely appeared. 'd' and 'e' went into the
    // notice after the click, even across its change of height from 100 to 150, and 'f' returned
    // to the chat when it was hidden.
    expect(await landed()).toEqual(['bcf', 'a', ''])
  })

  test.each([
    ['the program', ['', '', 'b']],
    ['the document', ['', 'b', '']],
  ])('quick chat gives it back to %s over which it was opened', async (below, typed) => {
    await openByUser()
    if (below === 'the program') await turnAway()
    await ball.pressShortcut()
    await ball.shown(QUICK_ANSWER)
    await type('a')
    await ball.pressShortcut()
    await ball.hidden(QUICK_ANSWER)
    await type('b')
    expect(await landed()).toEqual(typed)
    const chat = await client.page(QUICK_ANSWER)
    expect(await chat.run('draft.value')).toBe('a')
    // The draft outlives the hiding of the window, so it would turn up in the next test that reads
    // it.
    await chat.run(`draft.value = ''`)
  })

  test.each([
    ['takes it from a user who waits', '', 'b', ''],
    ['takes it from a user who types his question at once', 'a', 'b', ''],
    ['leaves it to a user who has gone on', 'click', '', 'ab'],
  ])('quick chat that is ready late %s', async (_name, meanwhile, asked, written) => {
    await openByUser()
    const last = await ball.windowOf(QUICK_ANSWER)
    // Destroys the window left by an earlier test, so that the shortcut has to load it again and
    // meets the delay. If there is none, id 0 finds no window and nothing happens.
    await client.evaluate(
      ({ BrowserWindow }, id) => BrowserWindow.fromId(id)?.destroy(),
      last?.id ?? 0,
    )
    workspace.behaviour.answers['/'] = { delayMs: 1000 }
    await ball.pressShortcut()
    // A modifier key on its own, as the shortcut may leave behind, must not count as the user
    // typing on.
    await client.evaluate(({ mainWindow }) =>
      mainWindow().webContents.emit('before-input-event', {}, { type: 'keyDown', key: 'Alt' }),
    )
    if (meanwhile === 'click') await click(TEXT_EDITOR, '#editor')
    // 'click' also passes this check, so that case clicks and then types 'a', which makes 'ab'
    // with the later 'b'. In the case of 'a' alone, the key is expected neither in the draft nor
    // in the three places.
    if (meanwhile) await type('a')
    await ball.shown(QUICK_ANSWER)
    delete workspace.behaviour.answers['/']
    await type('b')
    // Joined, because only the text matters here and not which of the three places holds it.
    expect((await landed()).join('')).toBe(written)
    expect(await (await client.page(QUICK_ANSWER)).run('draft.value')).toBe(asked)
    await ball.pressShortcut()
    await ball.hidden(QUICK_ANSWER)
  })

  test("the ball's menu goes when the user turns to another program", async () => {
    await openByUser()
    await ball.click(BALL, '#ball', 'right')
    await ball.shown(MENU)
    await turnAway()
    await expect.poll(() => ball.windowOf(MENU)).toBeNull()
  })

  test('a window that closes to the tray leaves it to the next program', async () => {
    await openByUser()
    await client.evaluate(({ mainWindow }) => mainWindow().close())
    await type('a')
    expect(await landed()).toEqual(['', '', 'a'])
    // The window was only hidden, and the tests share it, so it has to be shown again.
    await client.evaluate(({ mainWindow }) => mainWindow().show())
  })
})
