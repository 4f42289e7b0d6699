/** Browser tabs beside the workspace page, as the page, the user and an agent use them. */
import fs from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeEach, expect, test } from 'vitest'
import { installSampleRecorder } from '../sandbox/recorder.ts'
import { html } from '../sandbox/routes.ts'
import { loginOf, SAMPLE_DEVICES, SAMPLE_USER } from '../sandbox/samples.ts'
import { SAMPLE_DOWNLOAD, SAMPLE_SITE as SITE } from '../sandbox/services/browsing.ts'
import { agentAddress, connectAgent } from './agent.ts'
import { type Page, quit, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'
import { ENTRY, loginAtCore, setLogin } from './login.ts'

/**
 * The order of the sample devices matters here: the first serves as the cloud workspace, whose
 * page gets no browser interface, and the second as this computer's workspace, whose page does.
 */
const [CLOUD, COMPUTER] = [SAMPLE_DEVICES[0]!, SAMPLE_DEVICES[1]!]
const TAB = /^https:\/\/sites\./
/**
 * The identifier shared by most tabs that a page opens itself. Its form is checked: the ownership
 * test shows that browser:a_b, with an underscore, is refused as an invalid argument.
 */
const browserId = 'browser:one'
/**
 * Tests compare these numbers unchanged with what the view reports, for example x 300 and width
 * 400. That holds only at a zoom of 1, to which the first test returns the shared client.
 */
const bounds = { x: 300, y: 100, width: 400, height: 300 }

/**
 * One client serves all tests of the file, so its dialogs, output, cookies and zoom carry over
 * from test to test. For that reason the tests count dialogs from a number taken beforehand and
 * not from zero.
 */
const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  prepare(workspace) {
    serveProbePage(workspace)
    withSampleCore(workspace)
    installSampleRecorder(workspace.stateFolder)
  },
})
const { cdp: port } = workspace.ports

/** A new top page with this computer's workspace, which records the events that it receives. */
let page: Page
// The helpers below name page as a default argument. Such a default is read at the time of the
// call, so they follow whatever page this hook, or a test, has assigned last.
beforeEach(async () => {
  page = await listeningPage()
})

/**
 * Waits until the probe page has found its interface, and only then subscribes. The array told is
 * a global of that page, starts empty and grows by one state per event with the newest last; later
 * calls of run read it by name. With a parent, the page is opened under that one.
 */
async function listeningPage(parent?: Page) {
  const opened = await openProbePage(client, COMPUTER.url, parent)
  await opened.waitFor('window.found')
  await opened.run('told = []; void orvoDesktopBrowser.subscribe(state => told.push(state))')
  return opened
}

// biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
const ask = (operation: string, input: unknown, asking = page): Promise<any> =>
  asking.run(`orvoDesktopBrowser.${operation}(${JSON.stringify(input)})`)
/**
 * Fields in more replace the defaults, so a test can choose another browserId or add a sessionId.
 * The input travels as JSON, which drops fields that are undefined: a sessionId of undefined is
 * the same as none.
 */
const open = (address: string, more = {}, asking = page) =>
  ask('open', { browserId, bounds, initialUrl: SITE + address, ...more }, asking)
/**
 * Looks only at the newest state, of whichever tab it came from, and waits until loading is over.
 * A state that already matches passes at once, so after a reload to the same title this alone
 * doesn't prove that the page was loaded again.
 */
const reaches = (state: object) =>
  expect.poll(() => page.run('told.at(-1)')).toMatchObject({ loading: false, ...state })

/**
 * Reads the child views of the main window in the client itself, so it shows what is really placed
 * there and not what the page was told. A closed tab is missing from the list, while a hidden one
 * stays in it with isVisible false.
 */
const views = () =>
  client.evaluate(({ mainWindow }) =>
    mainWindow().contentView.children.map(view => ({
      isVisible: view.getVisible(),
      ...view.getBounds(),
    })),
  )

/**
 * The page has to register the session before the agent connects, since the agent's address is
 * made from the session's name. Passing another page as registering lets a test hand the same
 * session to a new owner.
 */
async function agentOf(sessionId: string, registering = page) {
  expect(await ask('registerSession', sessionId, registering)).toEqual({
    succ: true,
    apiVersion: 2,
  })
  return connectAgent(agentAddress(port, sessionId))
}

test('the sample page shows a logged-in tab beside its content, which follows the zoom and has a history', async () => {
  // This test uses the sample page and its own buttons instead of the probe page, so placement and
  // history are driven by the content of a workspace page.
  await client.show(`${ENTRY}/?vm_id=${COMPUTER.id}`)
  const device = await client.devicePage()
  await device.click('#browser-open')
  const tab = await client.page(TAB)
  await expect.poll(() => tab.text('#login')).toBe('已登录')
  expect(
    await tab.run(`[navigator.userAgent.split(' ').at(-1), typeof orvoDesktopBridge]`),
  ).toEqual(['ORVODESK_IN_APP_BROWSER', 'undefined'])

  // The expected place is worked out from the window and from the top of the workspace's frame, so
  // it doesn't depend on the size of the window in which the test runs.
  const window = await client.evaluate(({ mainWindow }) => mainWindow().getContentBounds())
  const top = await (await client.page()).run<number>(`document.querySelector('iframe').offsetTop`)
  // Only y grows with the zoom, because offsetTop is in CSS pixels while the view is placed in
  // window pixels: a top of 40 gives 60 at a zoom of 1.5. The x stays at 60 percent of the window.
  // The precisions allow a difference of less than 5 pixels for x and about 2.5 for y.
  const besideContent = (zoom: number) => [
    {
      isVisible: true,
      x: expect.closeTo(window.width * 0.6, -1),
      y: expect.closeTo(top * zoom, -0.7),
    },
  ]
  const zoomTo = (factor: number) =>
    client.evaluate(
      ({ mainWindow }, factor) => mainWindow().webContents.setZoomFactor(factor),
      factor,
    )
  await expect.poll(views).toMatchObject(besideContent(1))
  await zoomTo(1.5)
  await expect.poll(views).toMatchObject(besideContent(1.5))
  // The return to 1 checks that the tab follows in both directions, and it is also needed by the
  // later tests, which share this client and expect unscaled bounds.
  await zoomTo(1)
  await expect.poll(views).toMatchObject(besideContent(1))

  // The click goes through the client's user input, not through a script in the page. The next
  // title and the way back then show that the link made an entry in the tab's history.
  await client.evaluate(
    async ({ findFrame, user }, tab) => user.click(await user.find(findFrame(tab)!, '#next')),
    TAB,
  )
  await expect.poll(() => device.text('#browser-title')).toBe('搜索')
  await device.click('#browser-back')
  await expect.poll(() => device.text('#browser-title')).toBe('示例网站')

  // Only the workspace's frame reloads, as when the user chooses another device.
  await device.run('location.reload()').catch(() => {})
  // The top page is still there, so the tab has to end with the frame that opened it. A view left
  // over here would lie on the workspace that the user chooses next.
  await expect.poll(views).toEqual([])
})

test('a tab that fails is hidden until a reload succeeds; a download leaves it on its page', async () => {
  // The route reads this flag at each request, so the same address can fail and then recover
  // without a new route. While it is set, the connection is dropped without any reply, which gives
  // a failed load and not an error page from the server.
  let isBroken = true
  workspace.route('GET sites.orvodesk.test/flaky', (_question, response) =>
    isBroken ? void response.destroy() : html('<title>mended</title>'),
  )
  await open('/flaky')
  await reaches({ error: { code: 'LOAD_FAILED' } })
  // The view keeps its bounds while it is hidden, so it can be shown again in the same place
  // without another layout call from the page.
  expect(await views()).toEqual([{ isVisible: false, ...bounds }])
  isBroken = false
  // The reload has to fetch the address that failed. Since the failure was the tab's first load,
  // nothing lies behind it afterwards: canGoBack is false, and going back answers without success.
  await ask('action', { browserId, action: 'reload' })
  await reaches({ title: 'mended', canGoBack: false })
  expect(await ask('action', { browserId, action: 'back' })).toEqual({ succ: false })

  // Now a link fails from a page that had loaded well. The reload must fetch the address of the
  // link, with its query, and not the page before it.
  isBroken = true
  await (await client.page(/flaky$/)).run(`location.assign('/flaky?link')`)
  await reaches({ error: { code: 'LOAD_FAILED' } })
  isBroken = false
  await ask('action', { browserId, action: 'reload' })
  await reaches({ title: 'mended', url: `${SITE}/flaky?link` })

  // Answers to dialogs are queued ahead of the action that raises them. The read of the file
  // throws until the download has written it, and the poll simply tries again.
  const file = path.join(workspace.home, 'report.csv')
  await client.evaluate(({ user }, file) => user.answerDialog({ paths: [file] }), file)
  await ask('navigate', { browserId, url: `${SITE}/report` })
  await expect.poll(() => fs.readFileSync(file, 'utf8')).toBe(SAMPLE_DOWNLOAD)
  // A download starts as a navigation but brings no new page. The tab must therefore return to the
  // address it had, stay visible and report that loading is over.
  await reaches({ url: `${SITE}/flaky?link` })
  await expect.poll(views).toEqual([{ isVisible: true, ...bounds }])
})

test("a page that redirects itself is shown, and an advert's address is not the tab's", async () => {
  const site = (address: string, content: string) =>
    workspace.route(`GET sites.orvodesk.test${address}`, () => html(content))
  // The first page replaces itself while it is still loading, which breaks off its own load. The
  // filter over all recorded states proves that this was not even briefly reported as an error.
  site('/login', `<script>location.replace('/form')</script>`)
  site('/form', '<title>form</title><iframe src="/search"></iframe>')
  await open('/login')
  await reaches({ title: 'form' })
  expect(await page.run('told.filter(state => state.error)')).toEqual([])

  const tab = await client.page(/\/form$/)
  // The frame changes its own address without loading anything. Once the client finds the frame
  // under the new address, the mail link gives the tab a further reason to report its state, which
  // must still carry the address of the main page.
  await tab.run(`frames[0].history.replaceState(null, '', '/advert')`)
  await client.page(/\/advert$/)
  await tab.run(`location.href = 'mailto:a@a.test'`)
  await reaches({ url: `${SITE}/form` })
  // Opening with the same browserId answers with the state of the existing tab. Loading must be
  // false in it, so the mail link has not left the tab waiting for a page that doesn't come.
  expect((await open('/form')).state).toMatchObject({ loading: false })
  expect(await views()).toMatchObject([{ isVisible: true }])

  // The tab has no session, so the new window's address is loaded in the tab itself, and the state
  // comes under the same browserId.
  await tab.run(`void window.open('/search')`)
  await reaches({ browserId, url: `${SITE}/search` })
})

test('only its owner drives a tab, and only with web addresses', async () => {
  await open('/', { sessionId: 'mine' })
  // A second page under the same top page, with the same address but without ownership of the tab.
  // It shows that ownership belongs to the single page and not to its site.
  const sibling = await listeningPage(page)
  const refused = (code: string) => ({ succ: false, error: { code } })
  const NO = { succ: false }
  const opening = { browserId, initialUrl: SITE }
  await ask('registerSession', 'mine')
  // The rows run in order on one open tab, so the successful close has to stay last. The name
  // constructor is one that plain objects inherit, so a bare lookup in a table of actions would
  // find it. A sibling that lists the session gets an empty list and no refusal. Close takes a
  // bare identifier as well as an object.
  const cases: [Page, string, unknown, object][] = [
    [page, 'open', { ...opening, initialUrl: 'about:blank' }, refused('INVALID_ARGUMENT')],
    [page, 'open', { ...opening, browserId: 'browser:a_b' }, refused('INVALID_ARGUMENT')],
    [page, 'open', { ...opening, sessionId: 'a\u00a0b' }, refused('INVALID_SESSION')],
    [page, 'open', { ...opening, sessionId: 'other' }, refused('FORBIDDEN')],
    [page, 'registerSession', 'x'.repeat(257), refused('INVALID_SESSION')],
    [page, 'navigate', { browserId, url: 'file:///etc/hosts' }, refused('INVALID_URL')],
    [page, 'navigate', { browserId }, refused('FORBIDDEN')],
    [page, 'action', { browserId, action: 'constructor' }, NO],
    [sibling, 'open', opening, refused('FORBIDDEN')],
    [sibling, 'navigate', { browserId, url: SITE }, refused('INVALID_URL')],
    [sibling, 'layout', { browserId, bounds }, NO],
    [sibling, 'close', browserId, NO],
    [sibling, 'list', 'mine', { succ: true, apiVersion: 2, tabs: [] }],
    [page, 'close', { browserId }, { succ: true }],
  ]
  // The operation and its input are the message of the assertion, so a failure names its row of
  // the table.
  for (const [asking, operation, input, answer] of cases)
    expect(await ask(operation, input, asking), JSON.stringify([operation, input])).toEqual(answer)

  // Waiting for the overlay interface shows that the client has already prepared the framed page.
  // Without that wait, a missing browser interface could just mean that the test looked too early.
  for (const site of [CLOUD.url, ENTRY]) {
    const framed = await openProbePage(client, site, page)
    await framed.waitFor('!!window.orvoDesktopOverlay')
    expect(await framed.run('typeof orvoDesktopBrowser')).toBe('undefined')
  }
})

test('the entry site has single tabs on its document page, and elsewhere can only put them away', async () => {
  await openProbePage(client, ENTRY)
  // From here on ask and open speak for the top page of the entry site. Nothing subscribes to
  // states there, so this test relies on direct answers and doesn't use reaches.
  page = await client.page()
  // Changes the address without loading a document, so the interface and the open tab survive.
  // What is allowed therefore has to depend on the address at the time of each call.
  const moveTo = (address: string) => page.run(`history.pushState(null, '', '${address}')`)
  expect(await page.run('[orvoDesktopBrowser.apiVersion, "list" in orvoDesktopBrowser]')).toEqual([
    1,
    false,
  ])
  expect(await open('/')).toMatchObject({ error: { code: 'FORBIDDEN' } })
  await moveTo('/chat')
  // Even at /chat a tab with a session is refused. The same call without one succeeds, and its
  // answer carries version 2 although the interface on this page names version 1.
  expect(await open('/', { sessionId: 'any' })).toMatchObject({ error: { code: 'FORBIDDEN' } })
  expect(await open('/')).toMatchObject({ succ: true, apiVersion: 2 })
  await moveTo('/')
  // Away from /chat the page may not place the tab any more, but hiding and closing still work.
  // Otherwise a tab could stay on the screen after its page has moved on.
  expect(await ask('layout', { browserId, bounds })).toEqual({ succ: false })
  expect(await ask('layout', { browserId, visible: false })).toEqual({ succ: true })
  expect(await ask('close', browserId)).toEqual({ succ: true })
})

test('an agent opens a tab, clicks, types, takes a picture and follows pop-ups', async () => {
  const agent = await agentOf('task/1')
  // The agent makes the tab without an address and without the page's help. The page learns of it
  // through its subscription, where the first state comes as updated and only the second as
  // created.
  const { targetId } = await agent.call('Target.createTarget')
  const { send, evaluate, sessionId } = await agent.attach(targetId)
  await send('Page.enable')
  await send('Page.navigate', { url: `${SITE}/search` })
  await reaches({ targetId, title: '搜索' })
  const told = await page.run<{ event: string; browserId: string }[]>('told')
  expect(told.slice(0, 2).map(({ event }) => event)).toEqual(['updated', 'created'])
  // Events of the page must carry the identifier of the attachment, because one connection can
  // hold several and tells them apart by it.
  expect(agent.heard).toContainEqual(
    expect.objectContaining({ method: 'Page.loadEventFired', sessionId }),
  )
  // Until its page places it, it has a usual size out of sight.
  expect(await views()).toEqual([{ isVisible: false, x: -1280, y: 0, width: 1280, height: 800 }])
  expect(await evaluate('innerWidth')).toBe(1280)
  // The page didn't choose this browserId, so it takes it from the first state it was told. After
  // the layout the page's own width falls from 1280 to 400, so the size reaches the content and
  // not only the view.
  await ask('layout', { browserId: told[0]!.browserId, bounds })
  await expect.poll(() => evaluate('innerWidth')).toBe(bounds.width)

  // Sends the mouse events as the agent's commands, not as the user's input. The rectangle is
  // turned into a plain object so that it can come back as a value, and the 5 pixels move the
  // point from the corner into the element.
  async function click(selector: string) {
    const { x, y } = await evaluate(
      `document.querySelector('${selector}').getBoundingClientRect().toJSON()`,
    )
    for (const type of ['mousePressed', 'mouseReleased'])
      await send('Input.dispatchMouseEvent', {
        type,
        x: x + 5,
        y: y + 5,
        button: 'left',
        clickCount: 1,
      })
  }
  await click('input')
  await send('Input.insertText', { text: 'weather' })
  await click('button')
  await reaches({ title: '搜索结果', url: `${SITE}/search?q=weather` })
  const { data } = await send('Page.captureScreenshot')
  // A PNG file begins with one byte that is not text, followed by the letters PNG. Reading bytes 1
  // to 3, with 4 as the excluded end, recognizes the format without decoding the picture.
  expect(Buffer.from(data, 'base64').toString('latin1', 1, 4)).toBe('PNG')

  // In a tab with a session a pop-up becomes a tab of its own, which names its opener. This
  // differs from a tab without a session, where it takes the page's place.
  await evaluate(`void open('/')`)
  await reaches({ openerId: targetId, title: '示例网站' })
  // A pop-up that is only a download goes when the user has answered the save dialog.
  await evaluate(`void open('/report')`)
  // Searches all events and not just the last, because events of other tabs may follow the
  // closing.
  await page.waitFor(`told.some(({ event, url }) => event === 'closed' && url.endsWith('/report'))`)
  // He has cancelled it, so the page may ask again only when somebody has done something there.
  await click('h1')
  const file = path.join(workspace.home, 'blob.txt')
  await client.evaluate(({ user }, file) => user.answerDialog({ paths: [file] }), file)
  await evaluate(`void open(URL.createObjectURL(new Blob(['made here'])))`)
  await expect.poll(() => fs.readFileSync(file, 'utf8')).toBe('made here')
  // Two views are left: the tab that opened the pop-ups and the one showing the start page. Both
  // pop-ups that only brought a download are gone.
  expect(await views()).toHaveLength(2)

  // Emptied so that the last three messages belong to the closing. Events have a method and
  // replies a result, hence the choice between them. The reply must come last, so an agent that
  // has it has already heard of the end of the target.
  agent.heard.length = 0
  await agent.call('Target.closeTarget', { targetId })
  expect(agent.heard.map(({ method, result }) => method ?? result).slice(-3)).toEqual([
    'Target.targetDestroyed',
    'Target.detachedFromTarget',
    { success: true },
  ])

  // If a page closes itself, its tab closes too.
  const [popup] = (await agent.call('Target.getTargets')).targetInfos
  void (await agent.attach(popup.targetId)).send('Page.close').catch(() => {})
  await expect.poll(views).toEqual([])
})

/** A page that asks not to be left, with a link and a button that leave it. */
const EDITOR = `<title>editor</title><input type="checkbox"><input id="text"> <a href="/search">away</a>
  <button onclick="setTimeout(() => location.assign('/search'), 500)">later</button>
  <script>onbeforeunload = () => false</script>`

/**
 * Clicks the element first, which gives it the focus, and then types wherever the focus is. With
 * the default empty text it is only a click.
 */
const asUser = (tab: RegExp, selector: string, text = '') =>
  client.evaluate(
    async ({ findFrame, user }, { tab, selector, text }) => {
      await user.click(await user.find(findFrame(tab)!, selector))
      await user.type(text)
    },
    { tab, selector, text },
  )

/**
 * Takes its point from the bounds of the window and not from an element in the tab. It stands for
 * the user turning to something outside the tab.
 */
const clickBeside = () =>
  client.evaluate(({ mainWindow, user }) => user.click(mainWindow().getContentBounds()))

/**
 * Sends only the pressing of the key, to whatever has the focus in the client. It throws if
 * nothing there has the focus.
 */
const press = (keyCode: string) =>
  client.evaluate(
    ({ webContents }, keyCode) =>
      webContents.getFocusedWebContents()!.sendInputEvent({ type: 'keyDown', keyCode }),
    keyCode,
  )

test('a pop-up takes the place of a page without a session, but not while the user types there', async () => {
  const search = /search$/
  await open('/search')
  await reaches({ title: '搜索' })
  const tab = await client.page(search)
  await asUser(search, '[name=q]', 'a')
  await tab.run(`void open('/')`)
  // The pop-up has been decided on once this line is written, so the next letter is typed after
  // the decision. The result ab shows that the page, its field and the focus all remained.
  await expect.poll(client.output).toContain('the user is typing')
  await client.evaluate(({ user }) => user.type('b'))
  expect(await tab.run('document.forms[0].q.value')).toBe('ab')

  // A click on the heading takes the focus out of the field. The same call that was held back
  // before now replaces the page.
  await asUser(search, 'h1')
  await tab.run(`void open('/')`)
  await reaches({ title: '示例网站' })
})

// Each row gives the handler of the text field and the step that moves the focus from the field to
// the button. The first does it within the page by a key, the second by loading a page whose
// button takes the focus itself.
test.each([
  ['Escape', `onkeydown="event.key === 'Escape' && go.focus()"`, () => press('Escape')],
  ['a new page', `oninput="location.assign('/next')"`, () => reaches({ title: 'next' })],
])(
  'a space presses a button that got the focus by %s, and its pop-up opens',
  async (_name, handler, leave) => {
    const button = `<button id="go" onclick="window.open('/search')" autofocus>go</button>`
    const naming = `onfocus="document.title = 'next'"` // so that the user waits for the focus
    // Only the first space is replaced, so the extra attribute lands directly after the tag's
    // name. The title becomes next when the button gets the focus, and the test waits for that
    // title.
    workspace.route('GET sites.orvodesk.test/next', () => html(button.replace(' ', ` ${naming} `)))
    workspace.route('GET sites.orvodesk.test/code', () =>
      html(`<title>code</title>${button}<input ${handler}>`),
    )
    await open('/code')
    await reaches({ title: 'code' })
    await asUser(/code$/, 'input', '1')
    await leave()
    // The user has just typed in this tab, but the space now goes to a button. The pop-up it
    // causes must open and not be held back as if he were still typing.
    await client.evaluate(({ user }) => user.type(' '))
    await reaches({ title: '搜索' })
  },
)

test('what the user has done in a tab goes only when he says so, and an agent is refused without a question', async () => {
  workspace.route('GET sites.orvodesk.test/editor', () => html(EDITOR))
  // Status 204 means that there is no content, so the browser stays on the page it has. This
  // serves below as a navigation that ends without a new page and without an error.
  workspace.route('GET sites.orvodesk.test/empty', () => ({ status: 204 }))
  const questions = () => client.evaluate(({ user }) => user.dialogs.length)
  const agent = await agentOf('writing')
  await open('/editor', { sessionId: 'writing' })
  const { send, evaluate } = await agent.attach((await ask('list', 'writing')).tabs[0].targetId)
  await reaches({ title: 'editor' })
  // Every later count is relative to this one: three questions that the user cancels and one that
  // he answers with leaving make asked + 4 at the end.
  const asked = await questions()
  const editor = /editor$/
  const stays = { url: `${SITE}/editor`, title: 'editor', loading: false }

  await asUser(editor, '#text', 'draft')
  const draft = () => evaluate(`document.querySelector('#text').value`)
  await expect.poll(draft).toBe('draft') // Chromium drops what is typed while a page asks not to be left
  const navigation = send('Page.navigate', { url: `${SITE}/search` })
  // The agent gets an error at once and the count of questions stays the same, so an agent can't
  // make the client ask the user on its behalf.
  await expect(navigation).rejects.toThrow('PAGE_IN_USE')
  expect(await questions()).toBe(asked)

  // Neither what the agent does there meanwhile, nor a click elsewhere, hides that the user leaves.
  await asUser(editor, 'button')
  await clickBeside()
  const waiting = { expression: 'new Promise(() => {})', awaitPromise: true }
  void send('Runtime.evaluate', waiting).catch(() => {})
  await expect.poll(questions).toBe(asked + 1)
  await asUser(editor, '#text')
  // The workspace page asks for this navigation and the next reload, not the tab's own content.
  // Both must raise the question too, and since no answer is queued the user stays, with his draft
  // unchanged.
  await ask('navigate', { browserId, url: `${SITE}/search` })
  await expect.poll(questions).toBe(asked + 2)
  await reaches(stays)
  await clickBeside()
  await ask('action', { browserId, action: 'reload' })
  await expect.poll(questions).toBe(asked + 3)
  await reaches(stays)
  expect(await draft()).toBe('draft')
  for (const method of ['Page.reload', 'Page.close'])
    await expect(send(method)).rejects.toThrow('PAGE_IN_USE')
  // A navigation that the user has stopped is no failed load. If it were reported as one, the tab
  // would be hidden although its page is still there.
  expect(await page.run('told.filter(state => state.error)')).toEqual([])
  expect(await views()).toMatchObject([{ isVisible: true }])

  // This is the only queued consent, and the click on the link uses it up. The loads that follow
  // must get by without any question.
  await client.evaluate(({ user }) => user.answerDialog({ button: '离开' }))
  await asUser(editor, 'a')
  await reaches({ title: '搜索' })
  await ask('navigate', { browserId, url: `${SITE}/empty` })
  await reaches({ title: '搜索', url: `${SITE}/search` })
  expect(await page.run('told.filter(state => state.error)')).toEqual([])

  // Where only the agent has worked, it leaves, whatever the user does elsewhere.
  const leave = () => send('Page.navigate', { url: `${SITE}/search` })
  // The agent leaves once by command and once by script in the page. Its own focus, click and key
  // come first and must not count as the user's work, and neither may the user's click outside the
  // tab.
  for (const leaveAsAgent of [leave, () => evaluate(`void location.assign('/search')`)]) {
    await send('Page.navigate', { url: `${SITE}/editor` })
    await reaches(stays)
    await evaluate(`document.querySelector('#text').focus()`)
    for (const type of ['mousePressed', 'mouseReleased'])
      await send('Input.dispatchMouseEvent', { type, x: 15, y: 15, button: 'left', clickCount: 1 })
    await send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'a' })
    await clickBeside()
    await leaveAsAgent()
    await reaches({ title: '搜索' })
  }
  await send('Page.navigate', { url: `${SITE}/editor` })
  await reaches(stays)
  // Ticking a box is enough to count as the user's work, though he has typed nothing. The agent is
  // refused again, and the final count shows that no question was raised.
  await asUser(editor, '[type=checkbox]')
  await expect(leave()).rejects.toThrow('PAGE_IN_USE')
  expect(await questions()).toBe(asked + 4)
})

/** Does all that a page may do to keep the user busy, without his doing or after one click. */
const NUISANCE = `<title>nuisance</title><button onclick="annoy()">go</button><script>
  onbeforeunload = () => false
  const add = (tag, more) => document.body.appendChild(Object.assign(document.createElement(tag), more))
  const acts = [
    () => open('/nuisance-popup'),
    () => add('a', { href: '/report' }).click(),
    () => alert('!'),
    () => confirm('?') || prompt('?'),
    () => Notification.requestPermission(),
    () => navigator.geolocation.getCurrentPosition(() => {}),
    () => document.documentElement.requestFullscreen(),
    () => document.documentElement.requestPointerLock(),
    () => history.pushState(null, ''),
    () => history.back(),
    () => add('iframe', { src: '/endless' }),
    () => location.assign('/endless'),
  ]
  const annoy = () => acts.forEach(act => setInterval(act, 100))
</script>`
/**
 * Starts five downloads at once and closes itself after half a second, so the client has to deal
 * with save dialogs whose page is about to go. The body tag is written out because the script
 * appends to it at once.
 */
const NUISANCE_POPUP = `<title>pop-up</title><body><script>
  for (let count = 0; count < 5; count++)
    document.body.appendChild(Object.assign(document.createElement('a'), { href: '/report' })).click()
  setTimeout(close, 500)
</script>`

test.each(['hidden', 'visible'])(
  'while a page in a %s tab does all it may, the user works on in the chat, and all of it ends with the tab',
  async place => {
    workspace.route('GET sites.orvodesk.test/nuisance', () => html(NUISANCE))
    workspace.route('GET sites.orvodesk.test/nuisance-popup', () => html(NUISANCE_POPUP))
    // The promise never settles, so a request to this address stays open until the client gives it
    // up.
    workspace.route('GET sites.orvodesk.test/endless', () => new Promise(() => {}))
    await page.run(
      `void document.body.append(Object.assign(document.createElement('textarea'), { id: 'chat' }))`,
    )
    // Types letter by letter and clicks the chat before each one. If the page in the tab covered
    // the chat or blocked the client, a letter would be missing. It returns the whole text of the
    // field, so later calls add to what is there.
    const write = (text: string) =>
      client.evaluate(
        async ({ findFrame, user }, { text, url }) => {
          const chat = findFrame(url)!
          for (const letter of text) {
            await user.click(await user.find(chat, '#chat'))
            await user.type(letter)
            await new Promise(resolve => setTimeout(resolve, 100)) // a person's speed
          }
          return chat.executeJavaScript(`document.querySelector('#chat').value`)
        },
        { text, url: RegExp(new URL(COMPUTER.url).host) },
      )
    const before = await client.evaluate(({ user }) => user.dialogs.length)
    const questions = () =>
      client.evaluate(
        ({ user }, before) => user.dialogs.slice(before).map(({ kind }) => kind),
        before,
      )
    // He cancels whatever he is asked, and wants no more of it where he has the choice.
    const cancelAll = (count: number) =>
      client.evaluate(({ user }, count) => {
        for (let left = count; left > 0; left--) user.answerDialog({ checkboxChecked: true })
      }, count)

    if (place === 'visible') {
      await cancelAll(3)
      await open('/nuisance')
      await reaches({ title: 'nuisance' })
      await asUser(/nuisance$/, 'button')
    } else {
      // This tab is never placed by the page, so it stays hidden, and the agent starts the
      // nuisance without any click by the user. No message box at all may appear in this case.
      const agent = await agentOf('nuisance')
      const { targetId } = await agent.call('Target.createTarget', { url: `${SITE}/nuisance` })
      await page.waitFor(`told.some(({ title }) => title === 'nuisance')`)
      await (await agent.attach(targetId)).send('Runtime.evaluate', { expression: 'annoy()' })
    }
    expect(await write('working on')).toBe('working on')
    const asked = await questions()
    // Whether to leave the page, and two boxes of its own, of which the second offers silence.
    expect(asked.filter(kind => kind === 'message')).toHaveLength(place === 'visible' ? 3 : 0)
    expect(asked.filter(kind => kind === 'save').length).toBeLessThanOrEqual(5)

    // Looks the tab up by its title, since the newest state may belong to one of the pop-ups.
    // Closing this one tab must also take away the views that came from it.
    await ask('close', await page.run(`told.find(({ title }) => title === 'nuisance').browserId`))
    await expect.poll(views).toEqual([])
    await write(' still') // what the page has sent may still be on its way
    // Counts dialogs and requests to the sample sites, the two things by which a page that lives
    // on would show itself. The page acts every 100 milliseconds, and writing the six characters
    // of the last text takes at least 600, so several rounds would have changed the counts.
    const signsOfLife = async () => [
      await questions(),
      workspace.requests.filter(({ url }) => String(url).includes('sites.')).length,
    ]
    const last = await signsOfLife()
    await write(' going')
    expect(await signsOfLife()).toEqual(last)
  },
)

test("an agent's commands stay in its tab and on the web, and fail while its page has crashed", async () => {
  const agent = await agentOf('careful')
  const { targetId } = await agent.call('Target.createTarget', { url: SITE })
  const { send, evaluate } = await agent.attach(targetId)
  await reaches({ title: '示例网站' })
  // Commands that reach beyond the tab, such as those for the whole browser or all of its cookies,
  // are answered as if they didn't exist. Navigation exists, but refuses addresses that are not of
  // the web.
  const refused: [string, object, string][] = [
    ['Browser.grantPermissions', { permissions: ['videoCapture'] }, "wasn't found"],
    ['Browser.crash', {}, "wasn't found"],
    ['SystemInfo.getInfo', {}, "wasn't found"],
    ['Tracing.start', {}, "wasn't found"],
    ['Target.getBrowserContexts', {}, "wasn't found"],
    ['Storage.getCookies', {}, "wasn't found"],
    ['Network.clearBrowserCookies', {}, "wasn't found"],
    ['Storage.clearDataForOrigin', { origin: SITE, storageTypes: 'all' }, "wasn't found"],
    ['Page.navigate', { url: 'file:///etc/hosts' }, 'INVALID_URL'],
    ['Page.navigate', { url: 'chrome-extension://undefined/' }, 'INVALID_URL'],
  ]
  for (const [method, params, reason] of refused)
    await expect(send(method, params), method).rejects.toThrow(reason)
  // The address is over 10,000 characters long, from 2,500 times four letters, and must still
  // load. The cookies of the page itself may be read, although those of the whole store were
  // refused above.
  await send('Page.navigate', { url: `${SITE}/?${'long'.repeat(2500)}` })
  expect((await send('Network.getCookies')).cookies).not.toEqual([])
  // The tab is hidden, and such a movement waits for the page's next frame.
  await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 9, y: 9 })

  // The user is asked about the downloads of his own tab.
  const folder = path.join(workspace.home, 'for the agent')
  fs.mkdirSync(folder)
  // A file of the same name is already in the folder, so the download must be saved beside it as
  // report (2).csv.
  fs.writeFileSync(path.join(folder, 'report.csv'), "the user's own")
  await send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: folder })
  await evaluate(`void (location.href = '/report')`)
  const saved = path.join(folder, 'report (2).csv')
  await expect
    .poll(() => fs.existsSync(saved) && fs.readFileSync(saved, 'utf8'))
    .toBe(SAMPLE_DOWNLOAD)
  const asked = await client.evaluate(({ user }) => user.dialogs.length)
  // This tab belongs to the page and has no session. The folder that the agent has set for its own
  // tab must not apply here, so exactly one dialog appears.
  await open('/report')
  await expect.poll(() => client.evaluate(({ user }) => user.dialogs.length)).toBe(asked + 1)

  // Still waiting when the page crashes. It must then fail with a reason, because an agent would
  // otherwise wait for a reply that can't come.
  const hanging = send('Runtime.evaluate', {
    expression: 'new Promise(() => {})',
    awaitPromise: true,
  })
  void send('Page.crash').catch(() => {})
  await expect(hanging).rejects.toThrow('PAGE_CRASHED')
  await expect(evaluate('1')).rejects.toThrow('PAGE_CRASHED')
  const behavior = { behavior: 'allow', downloadPath: folder, eventsEnabled: true }
  await expect(send('Browser.setDownloadBehavior', behavior)).rejects.toThrow('PAGE_CRASHED')
  expect((await ask('list', 'careful')).tabs).toMatchObject([{ error: { code: 'LOAD_FAILED' } }])
  // A reload is the way out of a crash. While the page comes back, evaluations may still fail, so
  // the poll treats a failure as an empty title and tries again.
  await send('Page.reload')
  await expect.poll(() => evaluate('document.title').catch(() => '')).toBe('示例网站')
  expect((await ask('list', 'careful')).tabs[0].error).toBeUndefined()
  const hasKeyboard = () =>
    client.evaluate(
      ({ mainWindow, webContents }) =>
        webContents.getFocusedWebContents() === mainWindow().webContents,
    )
  // After the crash and the reload of a hidden tab the keyboard must still belong to the main
  // window, or the user's typing would go to a page he can't see.
  expect(await hasKeyboard()).toBe(true)
})

test('a page that an agent gets at the second try is shown', async () => {
  let isBroken = true
  workspace.route('GET sites.orvodesk.test/unsteady', (_question, response) =>
    isBroken ? void response.destroy() : html('<title>steady</title>'),
  )
  const agent = await agentOf('patient')
  await open('/', { sessionId: 'patient' })
  await reaches({ title: '示例网站' })
  const { send } = await agent.attach((await ask('list', 'patient')).tabs[0].targetId)
  const load = () => send('Page.navigate', { url: `${SITE}/unsteady` })
  // The failed load is a normal reply with an error text, not a rejected command. The second try
  // must clear the error that hid the tab, so that its view becomes visible again.
  expect(await load()).toMatchObject({ errorText: 'net::ERR_EMPTY_RESPONSE' })
  isBroken = false
  await load()
  await reaches({ title: 'steady' })
  await expect.poll(views).toMatchObject([{ isVisible: true }])
})

test('a file chooser opens only for a user who sees the tab, not for its agent in a hidden one', async () => {
  workspace.route('GET sites.orvodesk.test/upload', () =>
    html(`<title>upload</title><input type="file"><script>
      const [input, told] = [document.querySelector('input'), []]
      input.oncancel = input.onchange = ({ type }) => told.push(type)</script>`),
  )
  const choosers = () =>
    client.evaluate(({ user }) => user.dialogs.filter(({ kind }) => kind === 'open').length)
  const before = await choosers()
  const agent = await agentOf('uploading')
  const { targetId } = await agent.call('Target.createTarget', { url: `${SITE}/upload` })
  const { send, evaluate } = await agent.attach(targetId)
  await reaches({ title: 'upload' })
  const answers: string[] = []
  // Here told is the upload page's own list, not the workspace page's. With an answer the list
  // must grow by that event; without one it must stay as it was, since the agent has intercepted
  // the chooser.
  const click = async (answer?: string) => {
    await evaluate('input.click()')
    if (answer) answers.push(answer)
    await expect.poll(() => evaluate('told')).toEqual(answers)
  }
  await click('cancel')
  // The agent's own interception goes, and the client's stays.
  await send('Page.enable')
  await send('Page.setInterceptFileChooserDialog', { enabled: true })
  await click()
  await expect
    .poll(() => agent.heard.filter(({ method }) => method === 'Page.fileChooserOpened').length)
    .toBe(2)
  // Neither ending the agent's interception nor disabling the whole domain may let a dialog
  // through. In a hidden tab the page gets a cancel event each time, and the count of choosers
  // doesn't change.
  await send('Page.setInterceptFileChooserDialog', { enabled: false })
  await click('cancel')
  await send('Page.disable')
  await click('cancel')
  expect(await choosers()).toBe(before)

  const [{ browserId }] = (await ask('list', 'uploading')).tabs
  // Placing the tab makes it visible, and now the user's click opens a dialog. The queued file
  // turns the page's event into change.
  await ask('layout', { browserId, bounds })
  const file = path.join(workspace.home, 'chosen.txt')
  fs.writeFileSync(file, '')
  await client.evaluate(({ user }, file) => user.answerDialog({ paths: [file] }), file)
  await asUser(/upload$/, 'input')
  await expect.poll(() => evaluate('told.at(-1)')).toBe('change')
  expect(await choosers()).toBe(before + 1)

  // Hidden again, the tab goes back to cancelling without a dialog. The earlier change is added to
  // the expected list first, because the page's list still holds it.
  await ask('layout', { browserId, visible: false })
  answers.push('change')
  await click('cancel')
  expect(await choosers()).toBe(before + 1)
})

test('what a form has brought is loaded again when the user agrees to send the form once more', async () => {
  const READY_TITLE = `<script>
    addEventListener('DOMContentLoaded', () => setTimeout(() => (document.title = 'ready')))
  </script>`
  let orders = 0
  workspace.route('GET sites.orvodesk.test/order', () =>
    html('<title>order</title><form method="post"><button>order</button></form>'),
  )
  workspace.route('GET sites.orvodesk.test/endless', () => new Promise(() => {}))
  workspace.route('POST sites.orvodesk.test/order', () => {
    // Only the second order gets a picture that never arrives, so that page never finishes
    // loading. Its title is set by a script once the document is parsed, which gives the test
    // something to wait for.
    const picture = ++orders === 2 ? `<img src="/endless">${READY_TITLE}` : ''
    // The page asks not to be left only after something has been typed in it. The reloads before
    // that therefore raise just the question about sending the form again.
    const input = '<input oninput="onbeforeunload = () => false">'
    return html(`<title>${orders} ordered</title>${input}${picture}`)
  })
  await open('/order')
  await reaches({ title: 'order' })
  await (await client.page(/order$/)).run('document.forms[0].submit()')
  await reaches({ title: '1 ordered' })
  const reload = () => ask('action', { browserId, action: 'reload' })
  // No answer is queued, so the user declines and the page stays as it was. The count confirms it
  // later: had the form been sent here, the last title would not be 3 ordered.
  await reload()
  await reaches({ title: '1 ordered' })
  const agree = () => client.evaluate(({ user }) => user.answerDialog({ button: '重新提交' }))
  await agree()
  await reload()
  await page.waitFor(`told.at(-1).title === 'ready'`) // its picture never ends
  await agree()
  // The page is still waiting for its picture at this point, so this also checks a reload of a
  // form's result that hasn't finished loading.
  await reload()
  await reaches({ title: '3 ordered' })

  // The page asks not to be left, and the user stays.
  await asUser(/order$/, 'input', 'a')
  const asked = await client.evaluate(({ user }) => user.dialogs.length)
  await agree()
  await clickBeside() // as on the button that reloads
  await reload()
  // Two questions come: one about sending the form, for which consent is queued, and one about
  // leaving, which the user cancels. The number of orders stays at 3, so nothing was sent.
  await expect.poll(() => client.evaluate(({ user }) => user.dialogs.length)).toBe(asked + 2)
  await reaches({ title: '3 ordered' })
  expect(orders).toBe(3)
})

test("a click in another site's frame lets its page ask again where to save", async () => {
  workspace.route('GET sites.orvodesk.test/framing', () =>
    html('<title>framing</title><iframe src="https://other.test/framed"></iframe>'),
  )
  workspace.route('GET other.test/framed', () => html(`<a href="${SITE}/report">report</a>`))
  const saves = () =>
    client.evaluate(({ user }) => user.dialogs.filter(({ kind }) => kind === 'save').length)
  const before = await saves()
  await open('/framing')
  await reaches({ title: 'framing' })
  // The first dialog is cancelled, since no answer is queued. The second appears only if the click
  // in the frame counts as the user's doing for the page around it.
  for (const count of [1, 2]) {
    await asUser(/framed$/, 'a')
    await expect.poll(saves).toBe(before + count)
  }
})

test("pages that the user hasn't touched show him three message boxes, and then go on without", async () => {
  workspace.route('GET sites.orvodesk.test/boxes', ({ request }) => {
    // The first address has no number and counts as 0, and each page up to 4 replaces itself with
    // the next. Six pages run, each with an alert, but only three boxes may appear, so the limit
    // must not start afresh with each page.
    const count = Number(URL.parse(request.url!, SITE)?.searchParams.get('n') ?? 0)
    const next = count < 5 ? `location.replace('/boxes?n=${count + 1}')` : ''
    return html(`<title>box ${count}</title><button onclick="alert(1); alert(2)">say</button>
      <script>prompt(''); alert('!'); ${next}</script>`)
  })
  const boxes = () =>
    client.evaluate(({ user }) => user.dialogs.filter(({ kind }) => kind === 'message').length)
  const before = await boxes()
  await open('/boxes')
  await reaches({ title: 'box 5' })
  expect(await boxes()).toBe(before + 3)
  // Each click by the user allows the two boxes of the button again: 3 and 2 make 5, and 2 more
  // make 7.
  for (const count of [5, 7]) {
    await asUser(/boxes/, 'button')
    await expect.poll(boxes).toBe(before + count)
  }
})

test('an agent that closes its tab is refused while the page holds what the user has typed there', async () => {
  workspace.route('GET sites.orvodesk.test/editor', () => html(EDITOR))
  const agent = await agentOf('closing')
  // The first round closes a tab that nobody has touched, although its page asks not to be left.
  // In the second the user has typed, and closing works only after the page has taken back its
  // objection, even though the draft is still there.
  for (const isInUse of [false, true]) {
    const { targetId } = await agent.call('Target.createTarget', { url: `${SITE}/editor` })
    await reaches({ title: 'editor' })
    const close = () => agent.call('Target.closeTarget', { targetId })
    if (isInUse) {
      const { browserId } = (await ask('list', 'closing')).tabs[0]
      await ask('layout', { browserId, bounds })
      await asUser(/editor$/, '#text', 'draft')
      await expect(close()).rejects.toThrow('PAGE_IN_USE')
      await (await client.page(/editor$/)).run('void (onbeforeunload = null)')
    }
    expect(await close()).toEqual({ success: true })
    expect(await views()).toEqual([])
  }
})

test('a form that opens a tab sends its data there, or in the tab without a session', async () => {
  workspace.route('GET sites.orvodesk.test/shop', () =>
    html(`<title>shop</title><form method="post" target="_blank" action="/order">
      <input name="order" value="4711"></form>`),
  )
  workspace.route('POST sites.orvodesk.test/order', async ({ request }) =>
    html(`<title>${await text(request)}</title>`),
  )
  await agentOf('shopping')
  // With a session the form's answer comes in a new tab, and the shop's tab is then closed.
  // Without one it comes in the same tab. The title repeats the body received, so order=4711
  // proves that the form's data came along.
  for (const sessionId of ['shopping', undefined]) {
    await open('/shop', { sessionId, browserId: `browser:${sessionId}` })
    await reaches({ title: 'shop' })
    await (await client.page(/shop$/)).run(`document.forms[0].submit()`)
    await reaches({ title: 'order=4711' })
    if (sessionId) await ask('close', `browser:${sessionId}`)
  }
})

test('two agents on one tab: each gets its script contexts, and one that dies holds up no requests', async () => {
  const [first, second] = [await agentOf('shared'), await agentOf('shared')]
  const { targetId } = await first.call('Target.createTarget', { url: SITE })
  await reaches({ title: '示例网站' })
  const [dying, living] = [await first.attach(targetId), await second.attach(targetId)]
  // The first agent leaves several things behind: a binding, paused requests, ignored input and
  // print media. The rest of the test shows which of them must end with its connection.
  await dying.send('Runtime.enable')
  await dying.send('Runtime.addBinding', { name: 'kept' })
  await dying.send('Fetch.enable')
  await dying.send('Input.setIgnoreInputEvents', { ignore: true })
  await dying.send('Emulation.setEmulatedMedia', { media: 'print' })
  second.heard.length = 0
  await living.send('Runtime.enable')
  // The domain is already enabled for the tab by the first agent. The second must still be told of
  // the existing contexts when it enables it, but not a second time when it repeats the call.
  expect(second.heard[0]).toMatchObject({ method: 'Runtime.executionContextCreated' })
  second.heard.length = 0
  await living.send('Runtime.enable')
  expect(second.heard).toHaveLength(1) // the reply
  // Not awaited, because the first agent's interception pauses the request and only that agent's
  // end lets it go on.
  void living.send('Page.navigate', { url: `${SITE}/search` })
  await expect
    .poll(() => second.heard)
    .toContainEqual(expect.objectContaining({ method: 'Fetch.requestPaused' }))
  // Cuts the connection without the closing handshake, as when the agent's process dies.
  first.socket.terminate()
  await reaches({ title: '搜索' })
  // The binding stays for the other agent, even on the new page. The print media and the ignored
  // input must be gone, or the user's letter would not reach the field.
  expect(await living.evaluate('typeof kept')).toBe('function')
  await expect.poll(() => living.evaluate(`matchMedia('print').matches`)).toBe(false)
  await ask('layout', { browserId: await page.run('told.at(-1).browserId'), bounds })
  await asUser(/search$/, '[name=q]', 'a')
  await expect.poll(() => living.evaluate('document.forms[0].q.value')).toBe('a')
})

test("an agent neither sees nor drives another session's tab or the user's own", async () => {
  const [agent, other] = [await agentOf('one'), await agentOf('two')]
  const foreign = (await other.call('Target.createTarget', { url: SITE })).targetId
  const { sessionId } = await other.attach(foreign)
  const own = (await open('/search')).state.targetId
  await page.waitFor(`told.some(({ title }) => title === '搜索')`)

  // Five methods on two targets give ten refusals, all with the same error. The agent thus can't
  // tell a tab that belongs to somebody else from one that doesn't exist.
  const methods = ['getTargetInfo', 'activateTarget', 'closeTarget', 'attachToTarget']
  for (const targetId of [foreign, own])
    for (const method of [...methods.map(name => `Target.${name}`), 'Browser.getWindowForTarget'])
      await expect(agent.call(method, { targetId })).rejects.toThrow('CDP_TARGET_NOT_FOUND')
  await expect(agent.call('Page.reload', {}, sessionId)).rejects.toThrow('CDP_SESSION_NOT_FOUND')
  await expect(agent.call('Target.detachFromTarget', { sessionId })).rejects.toThrow(
    'CDP_SESSION_NOT_FOUND',
  )
  await expect(agent.call('Target.createTarget', { url: 'file:///' })).rejects.toThrow(
    'INVALID_URL',
  )
  // Both tabs are named in one call. The stranger changes none of them, while the owner changes
  // one, because the user's own tab is not part of its session either.
  const marking = { targetIds: [foreign, own], state: 'waiting' }
  expect(await agent.call('Orvo.setActorVisualState', marking)).toEqual({
    mode: 'embedded',
    updatedTargets: 0,
  })
  expect(await other.call('Orvo.setActorVisualState', marking)).toMatchObject({ updatedTargets: 1 })
  await agent.call('Target.getTargets')
  // Checks everything the agent has received, replies and events alike, for the prefix of tab
  // identifiers. It relies on those identifiers containing that text.
  expect(JSON.stringify(agent.heard)).not.toContain('target:')
  expect((await ask('list', 'two')).tabs).toMatchObject([
    { targetId: foreign, actorState: 'waiting' },
  ])
})

test('a session outlives a mail link and a download, and ends with another registration or a reload', async () => {
  const agent = await agentOf('task')
  await open('/', { sessionId: 'task' })
  // Here the main window itself follows the link. Both begin like a navigation, yet the page
  // stays, so the session must not be ended when a navigation merely starts. The listener is set
  // before the link is followed so that the event can't be missed.
  for (const link of ['mailto:a@a.test', `${SITE}/report`])
    await client.evaluate(async ({ mainWindow }, link) => {
      const { webContents } = mainWindow()
      const stopped = new Promise<void>(resolve => webContents.once('did-stop-loading', resolve))
      await webContents.executeJavaScript(`void (location.href = '${link}')`)
      await stopped
    }, link)
  // Registering the same session again from the same page changes nothing for the connected agent.
  // Only a registration from another page, as below, takes the session away from it.
  await ask('registerSession', 'task')
  expect((await agent.call('Target.getTargets')).targetInfos[0]).toMatchObject({ type: 'page' })

  const child = await listeningPage(page)
  // The child page takes over the name. The former agent is cut off with a reason, and the tabs of
  // the former registration go too, so the successor begins without them.
  const successor = await agentOf('task', child)
  expect(await agent.closed).toBe('1008 session revoked')
  expect(await views()).toEqual([])

  await successor.call('Target.createTarget')
  await client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
  expect(await successor.closed).toBe('1008 session revoked')
  expect(await views()).toEqual([])
})

test("an agent finds the recorder's background page, and is told when that crashes", async () => {
  // The recorder starts on its own time, so the test waits for its line in the output before it
  // asks for the extension's identifier.
  await client.written('recorder extension ready id=')
  const agent = await agentOf('recording')
  const version = await (
    await fetch(`http://127.0.0.1:${port}/json/version?sessionId=recording`)
  ).json()
  const targetId = `recorder:${(version as { recorderExtensionId: string }).recorderExtensionId}`
  expect(version).toMatchObject({
    capabilities: expect.arrayContaining(['embeddedRecorderV1']),
    webSocketDebuggerUrl: agentAddress(port, 'recording'),
  })
  const { targetInfos } = await agent.call('Target.getTargets')
  // The background page is listed as a service worker and is the only target, since this session
  // has no tabs. It can be attached to and evaluated, but an agent may not close it.
  expect(targetInfos).toMatchObject([{ targetId, type: 'service_worker' }])
  await expect(agent.call('Target.closeTarget', { targetId })).rejects.toThrow('NOT_CLOSABLE')
  const { evaluate, send } = await agent.attach(targetId)
  expect(await evaluate('recorder.isReady')).toBe(true)

  // The crash gets no useful reply, so that is ignored. The agent has to learn of the end through
  // the event for the target.
  void send('Page.crash').catch(() => {})
  await expect
    .poll(() => agent.heard)
    .toContainEqual({ method: 'Target.targetDestroyed', params: { targetId } })
})

test('tabs and sessions survive a renewed login; the sign-out closes them and takes the login out of the browser; the quit ends the rest', async () => {
  const agent = await agentOf('before')
  await open('/')
  await reaches({ title: '示例网站' })
  // Each round uses a different user string, so the new login differs from the one before it.
  // Waiting until the core receives it makes sure that the renewal is complete before the tabs are
  // counted.
  for (const renewal of [1, 2]) {
    const login = loginOf({ uid: `${SAMPLE_USER.uid}&renewal=${renewal}` })
    await setLogin(client, login)
    await expect.poll(async () => (await loginAtCore(workspace)).cookie).toContain(login.T)
  }
  expect(await views()).toHaveLength(1)
  await (await client.page()).command('ClearOrvoDeskAuthCookies')
  expect(await agent.closed).toBe('1008 session revoked')
  expect(await views()).toEqual([])
  // Reads the cookies of the tabs' own storage, which is separate from that of the main window.
  // The sign-out must empty it, or the next tab would still be logged in.
  const held = () =>
    client.evaluate(({ session }) =>
      session.fromPartition('persist:orvo-embedded-browser').cookies.get({}),
    )
  await expect.poll(held).toEqual([])
  await client.written('onLogout triggered')

  // A fresh page after the sign-out. Its tab shows the text for a visitor who is not logged in,
  // the counterpart of the first test.
  page = await listeningPage()
  const last = await agentOf('after')
  await open('/')
  await expect.poll(async () => (await client.page(TAB)).text('#login')).toBe('未登录')
  // Ends the client that all tests share, so this has to remain the last step of the last test.
  // The exit code 0 and the agent's closing reason show an orderly end with a session and a tab
  // still open.
  expect(await quit(client)).toBe(0)
  expect(await last.closed).toBe('1008 session revoked')
})
