/** The orders of events that a real page gives only now and then. */
import { EventEmitter } from 'node:events'
import path from 'node:path'
import { setImmediate as settle } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createBrowser } from './browser.fixture'
import { sanitizeBounds } from './presentation'

/**
 * Written as the manager passes it on: `loadURL` is checked against this exact string, and a media
 * file counts as playing only if the page's address equals the requested one.
 */
const ADDRESS = 'https://a.test/clip'
const browserId = 'browser:a'

type Scene = ReturnType<typeof openTab>

/**
 * Opens a tab whose load hangs until `reject` is called. Right after the return the tab still
 * waits for the login cookies and ignores its page's loading events, so a test that plays those
 * events awaits `settle()` first.
 */
function openTab(browser = createBrowser()) {
  browser.manager.open({ browserId, initialUrl: ADDRESS }, browser.owner)
  const view = browser.views.at(-1)!
  const page = view.webContents
  // The chain holds the requested address, by which the manager sees that the tab's own navigation
  // has become a download.
  const download = Object.assign(createDownload(''), { getURLChain: () => [ADDRESS] })
  return {
    ...browser,
    view,
    page,
    // The manager counts these starts during a load. After a second one, an abort is put down to
    // the page having navigated elsewhere and not to a failure.
    start: () => page.emit('did-start-navigation', { url: ADDRESS, isMainFrame: true }),
    download: () => browser.session.emit('will-download', {}, download, page),
    // Sets `errno` alone, which is enough: a net error is recognised by either its code or its
    // number.
    reject: (errno: number) => view.load.reject(Object.assign(new Error('load'), { errno })),
    // The address is set in two places because the media check compares the script's answer with
    // both the requested URL and `getURL()`. The event comes last, since it is what marks the tab
    // ready.
    showDocument(isMedia: boolean) {
      page.getURL.mockReturnValue(ADDRESS)
      page.mainFrame.executeJavaScript.mockResolvedValue({ url: ADDRESS, isMedia })
      page.emit('dom-ready')
    },
  }
}

// -3 is an abort and -2 a generic failure. Electron rejects with either when a load becomes a
// download, so the events around the rejection must decide. "hidden" means that nothing is shown
// and no error is told. In the row that stops loading before the download, the stop marks the tab
// as failed at first, and the download has to take that back.
test.each<[string, 'shown' | 'hidden' | 'failed', (scene: Scene) => unknown[]]>([
  ['an abort', 'failed', tab => [tab.start(), tab.reject(-3)]],
  [
    'an abort by a redirecting script',
    'shown',
    tab => [tab.start(), tab.start(), tab.reject(-3), tab.showDocument(false)],
  ],
  ['a media file whose load is rejected', 'shown', tab => [tab.showDocument(true), tab.reject(-2)]],
  [
    'another document whose load is rejected',
    'failed',
    tab => [tab.showDocument(false), tab.reject(-2)],
  ],
  [
    'a download, then the rejection',
    'hidden',
    tab => [tab.download(), tab.page.emit('did-stop-loading'), tab.reject(-2)],
  ],
  [
    'the end of loading, then the download',
    'hidden',
    tab => [tab.page.emit('did-stop-loading'), tab.download()],
  ],
  [
    'a failing child frame',
    'shown',
    tab => [tab.showDocument(false), tab.page.emit('did-fail-load', {}, -105, '', '', false)],
  ],
])('after %s the tab is %s', async (_name, outcome, play) => {
  // The first `settle()` lets the cookie wait end and `loadURL` begin; without it the played
  // events would be dropped. The second gives the rejection time to be judged, which for a media
  // file includes running a script in the page.
  const tab = openTab()
  await settle()
  play(tab)
  await settle()
  expect(tab.told.at(-1)?.error).toEqual(outcome === 'failed' ? { code: 'LOAD_FAILED' } : undefined)
  expect(tab.view.setVisible).toHaveBeenLastCalledWith(outcome === 'shown')
})

test.each(['fails', 'is overtaken by a stop'])(
  'nothing loads when the wait for the login %s',
  async how => {
    // The login is held back for the first load only. The later reload gets the default mock,
    // which resolves at once.
    const browser = createBrowser()
    const login = Promise.withResolvers<void>()
    browser.syncAuthCookies.mockReturnValueOnce(login.promise)
    const { manager, owner, page, told, view } = openTab(browser)
    await settle()
    // Comes while the cookies are still awaited, so it belongs to the blank page and must not make
    // the tab visible.
    page.emit('dom-ready')
    expect(view.setVisible).toHaveBeenLastCalledWith(false)
    if (how === 'fails') login.reject(new Error('store'))
    else manager.action(browserId, owner, 'stop')
    // Does nothing after the rejection, as a promise settles once. After a stop it ends the wait,
    // and `load` must then notice that the generation has moved on and leave without loading.
    login.resolve()
    await settle()
    expect(page.loadURL).not.toHaveBeenCalled()
    expect(told.at(-1)).toMatchObject({ loading: false, error: { code: 'LOAD_FAILED' } })

    // No page has ever loaded here, so a reload navigates to the requested address anew and waits
    // for the cookies again. The `undefined` below is the absent form.
    manager.action(browserId, owner, 'reload')
    await settle()
    expect(page.loadURL).toHaveBeenCalledExactlyOnceWith(ADDRESS, undefined)
  },
)

// The window and session outlive the tabs, so one listener per tab would pile up on them. The
// session is hardened once, however many tabs use it.
test('200 tabs share one watch of their window and session, and leave none behind', () => {
  const { manager, owner, session, views, win } = createBrowser()
  for (let count = 0; count < 200; count++)
    manager.open({ browserId: `browser:${count}`, initialUrl: ADDRESS }, owner)
  expect([win.listenerCount('closed'), session.listenerCount('will-download')]).toEqual([1, 1])
  expect(session.setPermissionCheckHandler.mock.lastCall?.[0]()).toBe(false)
  // The single listener has to reach all 200 tabs, and a page must be closed once, not twice.
  win.emit('closed')
  expect(views.filter(view => view.webContents.close.mock.calls.length === 1)).toHaveLength(200)
  manager.dispose()
  // The keyboard follows the window for as long as that lives.
  expect([...win.eventNames(), ...session.eventNames()]).toEqual(['blur', 'focus', 'sheet-end'])
})

// In `will-prevent-unload`, `preventDefault()` means that the page is left in spite of its
// objection. Not calling it keeps the page. An attached debugger is what marks the agent's
// presence here.
test('while the user does nothing, a page that asks to stay is left for an agent only', () => {
  const { page } = openTab()
  const leave = vi.fn()
  page.emit('will-prevent-unload', { preventDefault: leave })
  expect(leave).not.toHaveBeenCalled()
  page.debugger.attach()
  page.emit('will-prevent-unload', { preventDefault: leave })
  expect(leave).toHaveBeenCalled()
})

test.each(['Page.reload', 'Page.close'])(
  "an agent learns that the user's answer has kept the page from its %s, however late that comes",
  async method => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { manager, page } = openTab()
    const target = { targetId: '', webContents: page as never }
    // The send function answers at once, yet the command must not resolve with that: whether the
    // page really went is known only from later events.
    const answer = manager.runCommand({ target, method, params: {} }, async () => ({}))
    // The expectation is attached before the events are played, so that the rejection finds a
    // handler whenever it comes.
    const refused = expect(answer).rejects.toThrow('PAGE_IN_USE')
    page.emit('did-stop-loading') // of a navigation before
    await vi.advanceTimersByTimeAsync(5000)
    // The click makes the objection one that the user is asked about. His answer, index 0 from the
    // dialog mock, keeps the page, and the agent's command has to fail even though five seconds
    // have passed.
    page.emit('before-mouse-event', {}, { type: 'mouseDown' })
    page.emit('will-prevent-unload', { preventDefault() {} })
    page.emit('did-stop-loading')
    await refused
  },
)

// The page emits nothing after the click, neither an end nor an objection, so both commands can
// end only by running out of time. Twenty seconds on the fake clock must be enough for that.
test('an agent hears of an error when a page in which the user has clicked is too busy to close or reload', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { manager, owner, page, view } = openTab()
  manager.open({ browserId, initialUrl: ADDRESS, sessionId: 'task' }, owner)
  // Nothing has loaded, so the manager keeps the view hidden. This makes `getVisible` say that the
  // user can see the page he clicks in.
  view.setVisible(true)
  page.emit('before-mouse-event', {}, { type: 'mouseDown' })
  const target = { targetId: '', webContents: page as never }
  const refused = [
    manager.closeTarget(manager.list('task')[0]!.targetId, 'task'),
    manager.runCommand({ target, method: 'Page.reload', params: {} }, async () => ({})),
  ].map(answer => expect(answer).rejects.toThrow('PAGE_IN_USE'))
  await vi.advanceTimersByTimeAsync(20_000)
  await Promise.all(refused)
})

test('a page shows three message boxes in a row to a user who does nothing, and more after a pause', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { page } = openTab()
  // The preference is read before the event, because it decides about the dialog at hand, while
  // the event counts that dialog towards the next ones.
  const isShown = (pause: number) => {
    vi.advanceTimersByTime(pause)
    const { disableDialogs } = page.getLastWebPreferences()
    page.emit('-run-dialog', { dialogType: 'alert' })
    return !disableDialogs
  }
  // The first three boxes use up the limit. The fifth comes 100 seconds after the last one shown
  // but 50 after the refused fourth, and is refused too: the pause of 60 seconds runs from the
  // last attempt. Only the 61 seconds before the sixth start a new count of three.
  const pauses = [1000, 1000, 1000, 50_000, 50_000, 61_000, 1000, 1000, 1000]
  expect(pauses.map(isShown)).toEqual([true, true, true, false, false, true, true, true, false])
})

// Dialogs are off in an agent's tab from the start. A click of the user's turns them on, and a
// click that arrives while the agent's press is being sent turns them off again.
test("an agent's tab shows the message boxes that the user has just brought up, and no others", async () => {
  const { manager, owner, views } = createBrowser()
  manager.open({ browserId, initialUrl: ADDRESS, sessionId: 'task' }, owner)
  const page = views[0]!.webContents
  views[0]!.setVisible(true)
  const isShown = () => !page.getLastWebPreferences().disableDialogs
  const click = () => page.emit('before-mouse-event', {}, { type: 'mouseDown' })
  const shown = [isShown()]
  click()
  shown.push(isShown())
  const target = { targetId: manager.list('task')[0]!.targetId, webContents: page as never }
  const press = { target, method: 'Input.dispatchMouseEvent', params: { type: 'mousePressed' } }
  // Emitting the click from within the send function puts it inside the running command, as with
  // Electron, which reports an agent's clicks like the user's.
  await manager.runCommand(press, async () => click())
  expect([...shown, isShown()]).toEqual([false, true, false])
})

test('a click in the chat lets a page ask whether to leave it once, and only if the client leaves it', async () => {
  const { manager, owner, page, win, askWhetherToLeave } = openTab()
  await settle()
  // Ends the navigation that opening the tab began. Were it still pending, the `did-start-loading`
  // below would not begin a new one, and the tab would still count as being left by the client.
  page.emit('did-stop-loading')
  const leave = () => page.emit('will-prevent-unload', { preventDefault() {} })
  win.webContents.emit('before-mouse-event', {}, { type: 'mouseDown' })
  page.emit('did-start-loading') // a frame of the page, which may never end
  leave()
  expect(askWhetherToLeave).not.toHaveBeenCalled()
  // Marks the tab at once as left by the client, before any cookies or loading, so the earlier
  // click in the chat now counts for this page. Of the three objections that follow, one leads to
  // a question.
  manager.navigate(browserId, owner, `${ADDRESS}/2`)
  for (let count = 0; count < 3; count++) leave()
  expect(askWhetherToLeave).toHaveBeenCalledOnce()
})

test.each([
  ['mousePressed', true],
  ['mouseWheel', false],
])(
  "while an agent's %s hangs, the first click is taken for its own: %s; the next one is the user's",
  (type, isFirstByAgent) => {
    const { manager, page, view } = openTab()
    view.setVisible(true)
    page.debugger.attach()
    const target = { targetId: '', webContents: page as never }
    const command = { target, method: 'Input.dispatchMouseEvent', params: { type } }
    // The command never returns, so time alone can't tell whose click comes next. A `mousePressed`
    // accounts for one click and no more; a wheel command accounts for none, so there even the
    // first click is the user's.
    void manager.runCommand(command, () => new Promise(() => {}))
    // True if the page was left without regard to its objection, which happens when the click
    // before it was taken for the agent's.
    const isLeftAfterClick = () => {
      page.emit('before-mouse-event', {}, { type: 'mouseDown' })
      const leave = vi.fn()
      page.emit('will-prevent-unload', { preventDefault: leave })
      return leave.mock.calls.length > 0
    }
    expect([isLeftAfterClick(), isLeftAfterClick()]).toEqual([isFirstByAgent, false])
  },
)

/**
 * The save path tells the manager how far a download is: as long as there is none, the save dialog
 * counts as open. Tests add the methods that their own path through the code calls.
 */
const createDownload = (savePath: string) =>
  Object.assign(new EventEmitter(), {
    getURLChain: () => [],
    getURL: () => '',
    getSavePath: () => savePath,
  })

// The session's limit of 50 includes the first tab, so 49 of the 60 requests succeed. The family's
// own limit would have let 50 pop-ups through and left 51 tabs. A tab that the agent itself asks
// for is not held back, hence the 51st.
test('a page that opens tabs without end gets 50 for its session', async () => {
  const { manager, owner, views } = createBrowser()
  manager.registerSession('task', owner)
  manager.createForSession('task', ADDRESS)
  // The handler that the manager gave to the page. It denies the window at once and opens the tab
  // in a `setImmediate`, so the views can be counted only after `settle()`.
  const askForTab = views[0]!.webContents.setWindowOpenHandler.mock.lastCall![0]
  for (let count = 0; count < 60; count++) askForTab({ url: ADDRESS })
  await settle()
  expect(views).toHaveLength(50)
  manager.createForSession('task', ADDRESS)
  expect(views).toHaveLength(51)
})

// At most five save dialogs may be open over all tabs together, which is why the downloads
// alternate between two. A download with a save path has been answered and no longer counts, so
// then all eight pass.
test.each([
  [5, ''],
  [8, '/home/a/saved.csv'],
])(
  'of 8 downloads in two tabs the user is asked about %i while their save path is "%s"',
  (count, savePath) => {
    const { manager, owner, session, views } = openTab()
    manager.open({ browserId: 'browser:b', initialUrl: ADDRESS }, owner)
    const refuse = vi.fn()
    for (let started = 0; started < 8; started++)
      session.emit(
        'will-download',
        { preventDefault: refuse },
        createDownload(savePath),
        views[started % 2]!.webContents,
      )
    expect(8 - refuse.mock.calls.length).toBe(count)
  },
)

// A download that ends without a save path is taken as the user's no, after which the tab may not
// ask. Moving the mouse doesn't lift that, but pressing a button does: asked, refused, refused,
// asked.
test('a page whose download the user has cancelled asks him again when somebody has clicked there', () => {
  const { page, session } = openTab()
  const isAsked = () => {
    const refuse = vi.fn()
    const item = createDownload('')
    session.emit('will-download', { preventDefault: refuse }, item, page)
    // For a refused download this has no effect, as the manager listens for the end only of those
    // it lets through.
    item.emit('done', {}, 'cancelled')
    return refuse.mock.calls.length === 0
  }
  const asked = [isAsked(), isAsked()]
  page.emit('input-event', {}, { type: 'mouseMove' })
  asked.push(isAsked())
  page.emit('input-event', {}, { type: 'mouseDown' })
  expect([...asked, isAsked()]).toEqual([true, false, false, true])
})

// The user is told of a loss only if he had chosen a file and the download didn't complete.
// Disposing forgets the downloads first, so the same cancellation during a quit stays silent.
test.each([
  ['breaks off', '/home/a/saved.csv', 'interrupted', 1],
  ['is complete', '/home/a/saved.csv', 'completed', 0],
  ['is refused by the user', '', 'cancelled', 0],
  ['ends with the client', '/home/a/saved.csv', 'cancelled', 0],
])('a download that %s', async (name, savePath, outcome, notices) => {
  const { manager, page, session, systemNotification } = openTab()
  // Electron calls it done only once it has been cancelled.
  const cancel = () => item.emit('done', {}, 'cancelled')
  const item = Object.assign(createDownload(savePath), { cancel })
  session.emit('will-download', {}, item, page)
  if (name === 'ends with the client') manager.dispose()
  item.emit(outcome === 'interrupted' ? 'updated' : 'done', {}, outcome)
  // An interrupted download is cancelled in a `setImmediate`, and the notice comes from the `done`
  // which that brings. Without this wait the first row would see no notice yet.
  await settle()
  expect(systemNotification).toHaveBeenCalledTimes(notices)
  if (notices) expect(systemNotification.mock.lastCall![0].body).toContain('saved.csv')
})

// A recent click by the user in either page makes the download his. Later, only having touched the
// pop-up itself does; otherwise the opener's agent decides. An agent's click after his takes the
// download away from him again.
test.each([
  ['his click there', ['pop-up'], true],
  ["his click in its opener's page", ['opener'], true],
  ["an agent's click after his", ['opener', 'agent'], false],
  ['a click of his some time ago', ['pop-up', 'pause'], true],
  ['a click in the opener some time ago', ['opener', 'pause'], false],
  ['nothing', [], false],
])(
  "the user is asked where to save a pop-up's download after %s",
  async (_name, steps, isAsked) => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { manager, owner, session, views } = createBrowser()
    manager.registerSession('task', owner)
    const opened = manager.createForSession('task', ADDRESS)
    const { targetId } = (opened as { state: { targetId: string } }).state
    // The third argument names the first tab as the opener, which makes this second tab its
    // pop-up.
    manager.createForSession('task', ADDRESS, targetId)
    const [opener, popup] = views.map(view => view.webContents)
    for (const view of views) view.setVisible(true)
    const target = { targetId, webContents: opener as never }
    // No folder is named, so the agent's downloads are refused. A call of `refuse` below therefore
    // shows that the download was put down to the agent. The wish is set on the opener alone, and
    // the pop-up has to inherit it.
    manager.leaveDownloads(target, { byId: false })
    const click = (page = opener) => page!.emit('before-mouse-event', {}, { type: 'mouseDown' })
    vi.advanceTimersByTime(1)
    for (const step of steps) {
      const press = { target, method: 'Input.dispatchMouseEvent', params: { type: 'mousePressed' } }
      if (step === 'agent') await manager.runCommand(press, async () => click())
      else if (step === 'pause') vi.advanceTimersByTime(60_000)
      else click(step === 'opener' ? opener : popup)
    }
    const refuse = vi.fn()
    const item = Object.assign(createDownload(''), { getFilename: () => 'a.csv' })
    session.emit('will-download', { preventDefault: refuse }, item, popup)
    expect(refuse).toHaveBeenCalledTimes(isAsked ? 0 : 1)
  },
)

// Neither file is on disk yet, so looking there wouldn't reveal the clash: the manager also keeps
// the names being written. It compares them in small letters, since many file systems take
// `Report.csv` and `report.csv` for the same file. The number starts at 2 and the second file
// keeps its own spelling.
test('downloads of an agent that come under one name at the same time get a file each', () => {
  const { manager, page, session, told } = openTab()
  const { targetId } = told[0]!
  manager.leaveDownloads({ targetId, webContents: page as never }, { folder: '/new', byId: false })
  const files = ['Report.csv', 'report.csv'].map(name => {
    const setSavePath = vi.fn()
    const item = Object.assign(createDownload(''), { getFilename: () => name, setSavePath })
    session.emit('will-download', { preventDefault() {} }, item, page)
    return path.basename(setSavePath.mock.lastCall![0])
  })
  expect(files).toEqual(['Report.csv', 'report (2).csv'])
})

// One `updated` event sets off both the cancelling and the agent's progress report. The cancelling
// is put off until all listeners have run; done at once, its `canceled` would arrive before
// `inProgress`.
test('an agent hears last that his download has broken off', async () => {
  const { manager, page, session, told } = openTab()
  const { targetId } = told[0]!
  const tell = vi.fn()
  const wanted = { folder: '/new', byId: false, tell }
  manager.leaveDownloads({ targetId, webContents: page as never }, wanted)
  const cancel = () => item.emit('done', {}, 'cancelled')
  const count = () => 1
  const item = Object.assign(createDownload(''), {
    getFilename: () => 'a.csv',
    getTotalBytes: count,
    getReceivedBytes: count,
    setSavePath() {},
    cancel,
  })
  session.emit('will-download', { preventDefault() {} }, item, page)
  item.emit('updated', {}, 'interrupted')
  await settle()
  // The first call is `downloadWillBegin`, which has no state. Electron's `cancelled` reaches the
  // agent spelled `canceled`.
  expect(tell.mock.calls.slice(1).map(([, { state }]) => state)).toEqual(['inProgress', 'canceled'])
})

test('no site learns who the user is by his certificates', () => {
  const { page } = openTab()
  const event = { preventDefault: vi.fn() }
  const answer = vi.fn()
  page.emit('select-client-certificate', event, ADDRESS, [{ subjectName: 'user' }], answer)
  expect(event.preventDefault).toHaveBeenCalled()
  // Called without an argument, the callback tells Electron to send no certificate.
  // `preventDefault()` alone would leave the site's request unanswered.
  expect(answer).toHaveBeenCalledExactlyOnceWith()
})

test('the tabs of a frame that was removed from its page go at the next opening', () => {
  const { frame, manager, owner, page } = openTab()
  // Changes the frame that the owner refers to, while the owner's own `detached` stays false. No
  // event announces the removal, so the old tab is closed when the next one is opened.
  frame.detached = true
  manager.open({ browserId: 'browser:b', initialUrl: ADDRESS }, { ...owner, routingId: 2 })
  expect(page.close).toHaveBeenCalled()
})

test.each([
  [{ x: 100, y: 50, width: 2000, height: 300 }, 1.25, [125, 62, 1075, 375]],
  [{ x: 5000, y: -5, width: '40', height: 'tall' }, 0, [1199, 0, 1, 1]],
  [undefined, Number.NaN, [0, 0, 1, 1]],
])('%j at zoom %d lies inside the window', (bounds, zoom, placed) => {
  expect(Object.values(sanitizeBounds({ width: 1200, height: 800 }, bounds, zoom))).toEqual(placed)
})
