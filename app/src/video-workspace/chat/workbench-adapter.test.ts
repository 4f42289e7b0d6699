/*
 * Runs the adapter in a real page against a made-up client whose answers each test sets
 * beforehand. A test puts a preview into the page, moves the page's clock or sends a status, and
 * then looks at the panel and at the recorded calls. Answers are queued by function name and used
 * up one by one, so they have to be set before the preview appears. Later tests cover reopening
 * after a repair and the cards for links to films.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { bundlePageScript, openChatPage } from './chat-page.fixture'
import type * as Adapter from './workbench-adapter.page'

/**
 * Both exist only inside the page, so they may be used only in functions that are passed to
 * evaluate.
 */
declare const adapter: typeof Adapter
declare const world: ReturnType<typeof playClient>

const FAILED = (code: string) => ({ succ: false, error: { code } })
/**
 * The promise is shared, so the script is bundled once for all tests.
 */
const script = bundlePageScript('workbench-adapter.page.ts', 'adapter')

/** Runs in the page: the client's half, which answers as it is told, and "later" only when the test says so. */
function playClient() {
  const calls: [name: string, input: unknown][] = []
  const answers: Record<string, unknown[]> = {}
  const late: Record<string, (answer: unknown) => void> = {}
  let tell = (_status: object) => {}
  const answer =
    (name: string, usual: unknown = { succ: true }) =>
    async (input: unknown) => {
      calls.push([name, input])
      // Takes the next queued answer, and the usual one once the queue is empty or was never set.
      const [next = usual] = answers[name]?.splice(0, 1) ?? []
      if (next !== 'later') return next
      // The call stays open until the test calls the stored function; a second late call under the
      // same name would replace it.
      return new Promise(resolve => {
        late[name] = resolve
      })
    }
  const film = { succ: true, resourceId: 'file', nativeVideoEntry: true }
  const local = {
    open: answer('open', { ...film, videoRepair: { projectRef: 'film' } }),
    release: answer('release'),
  }
  const office = {
    open: answer('openView', { succ: true, viewId: 'view' }),
    close: answer('close'),
    layout: answer('layout'),
    setTheme: answer('setTheme'),
    videoRepair: answer('videoRepair'),
    // Holds a single listener, and unsubscribing puts the silent function back, so a status sent
    // afterwards reaches nobody.
    subscribe(listener: typeof tell) {
      tell = listener
      return () => {
        tell = () => {}
      }
    },
  }
  const world = {
    answers,
    late,
    // A status names the film's resource unless the test says otherwise, which is how the adapter
    // finds the attempt it belongs to.
    tell: (status: object) => tell({ resourceId: 'file', ...status }),
    count: (name: string) => calls.filter(([called]) => called === name).length,
    last: (name: string) => calls.findLast(([called]) => called === name)?.[1],
    panel: () => document.querySelector<HTMLElement>('[data-orvo-video-workbench-status]'),
    // Replaces an earlier preview. The surface has a fixed size because the adapter passes over
    // one without a box, and file and active are set before the node enters the document.
    preview(file: object = {}) {
      document.querySelector('task-files-preview-view')?.remove()
      const view = document.createElement('task-files-preview-view')
      view.innerHTML = '<div class="task-files__preview" style="width: 400px; height: 300px">'
      const local_path = '/task/video-project/film.workbench'
      const known = { file_id: '1', file_name: 'film.workbench', local_path, ...file }
      document.body.append(Object.assign(view, { file: known, active: true }))
      return view
    },
  }
  Object.assign(window, { world })
  adapter.installPageVideoWorkbenchAdapter(local as never, office as never)
  return world
}

async function openClientPage(html?: string) {
  const page = await openChatPage(html)
  await page.addScriptTag({ content: await script })
  await page.evaluate(playClient)
  return page
}

/**
 * Sets the answers and the preview within one task, before the adapter's observer can react, so
 * even the first call gets its planned answer.
 */
const show = (page: Page, answers: Record<string, unknown[]> = {}, file = {}) =>
  page.evaluate(
    ([answers, file]) => {
      Object.assign(world.answers, answers)
      world.preview(file)
    },
    [answers, file] as const,
  )
const count = (page: Page, name: string) => page.evaluate(name => world.count(name), name)
const panel = (page: Page) => page.evaluate(() => world.panel()?.textContent)

test('the editor takes the place of the preview, follows it, and leaves nothing behind', async () => {
  const page = await openClientPage()
  const isHidden = await page.evaluate(async () => {
    const surface = world.preview().firstElementChild!
    surface.append(document.createElement('p'))
    // One turn of the microtasks is enough for the observer to adopt the preview, so its content
    // is hidden before a frame could show it.
    await Promise.resolve() // the page has not been painted yet
    return getComputedStyle(surface.firstElementChild!).visibility
  })
  expect(isHidden).toBe('hidden')
  expect(await panel(page)).toContain('正在打开')
  await page.evaluate(() => world.tell({ state: 'ready' }))
  expect(await panel(page)).toBeUndefined()

  const layouts = await count(page, 'layout')
  await page.evaluate(() => {
    document.body.style.paddingTop = '50px'
  })
  await page.clock.runFor(1000)
  // The clock passes four scans of 250 ms, yet the shift by 50 pixels may cause just one more
  // layout call: an unchanged position isn't sent again.
  expect(await count(page, 'layout')).toBe(layouts + 1)
  await page.evaluate(() => {
    document.querySelector<HTMLElement>('.task-files__preview')!.style.visibility = 'hidden'
  })
  expect(await page.evaluate(() => world.last('layout'))).toMatchObject({ visible: false })

  await page.evaluate(() => dispatchEvent(new Event('pagehide')))
  // One view and one resource were opened, and each has to be given back exactly once.
  expect([await count(page, 'close'), await count(page, 'release')]).toEqual([1, 1])
  const left = 'style, [data-orvo-video-workbench], [data-orvo-video-workbench-status]'
  expect(await page.locator(left).count()).toBe(0)
})

// Each row names a case, the call that fails, its code and the waits before the repeats. Two waits
// mean three calls in all, one wait means two, and no wait means a single call.
test.for<[string, string, string, number[]]>([
  ['a file that is not ready', 'open', 'NOT_READY', [350, 700]],
  ['a view that does not load', 'openView', 'RENDER_LOAD_FAILED', [350]],
  ['a refusal', 'open', 'FORBIDDEN', []],
])('%s is tried again only as often as it may help', async ([, name, code, waits]) => {
  const page = await openClientPage()
  // Four failures are more than any row uses up, so it is the adapter that stops and not the
  // queue.
  await show(page, { [name]: Array(4).fill(FAILED(code)) })
  for (const [index, wait] of waits.entries()) {
    expect(await panel(page)).toContain('正在重新准备')
    // One millisecond before the wait ends the count must still be the old one; the last
    // millisecond then sets off the repeat.
    await page.clock.runFor(wait - 1)
    expect(await count(page, name)).toBe(index + 1)
    await page.clock.runFor(1)
  }
  expect(await panel(page)).toContain(`类别：${code}`)
  // A further minute has to pass without another call.
  await page.clock.fastForward(60_000)
  expect(await count(page, name)).toBe(waits.length + 1)

  // Clears the failures that are left, so the user's own retry meets the usual successful answers.
  await page.evaluate(() => {
    world.answers.open = world.answers.openView = []
  })
  await page.getByText('重试打开').click()
  await page.evaluate(() => world.tell({ state: 'ready' }))
  expect(await panel(page)).toBeUndefined()
})

// The budget is 65 seconds. The first 60 count, the 600 during the question don't, and 4999 ms
// more leave one millisecond, after which the timeout shows.
test("the user's time for a question does not count, all other does", async () => {
  const page = await openClientPage()
  await show(page, { openView: ['later'] })
  const ask = (awaitingInput: boolean) =>
    page.evaluate(
      awaitingInput => world.tell({ state: 'authorizing', awaitingInput }),
      awaitingInput,
    )
  await page.clock.fastForward(60_000)
  await ask(true)
  await page.clock.fastForward(600_000)
  expect(await panel(page)).toContain('请确认系统的工程目录访问授权。')
  await ask(false)
  await page.clock.fastForward(4999)
  expect(await panel(page)).toContain('正在准备')
  await page.clock.runFor(1)
  expect(await panel(page)).toContain('打开超时')
})

// Each row gives the call that answers late, its answer, the call that has to return what it
// brought, and the id expected there.
test.for([
  ['open', { succ: true, resourceId: 'late', nativeVideoEntry: true }, 'release', 'late'],
  ['openView', { succ: true, viewId: 'late' }, 'close', 'late'],
] as const)(
  'what "%s" brings after the user has left is given back',
  async ([name, answer, end, id]) => {
    const page = await openClientPage()
    await show(page, { [name]: ['later'] })
    // Changing the address by script causes no mutation, so it takes the next timed scan, at most
    // 250 ms later, to notice the other chat.
    await page.evaluate(() => history.pushState(null, '', '/chat?sid=other&session=s'))
    await page.clock.runFor(250)
    expect(await panel(page)).toBeUndefined()
    await page.evaluate(([name, answer]) => world.late[name]!(answer), [name, answer] as const)
    expect(await page.evaluate(end => world.last(end), end)).toBe(id)
    // The page still shows the old chat's file.
    await page.evaluate(() => history.back())
    // Back in the first chat, the node still has the identity it was retired with, so four more
    // scans don't open it a second time.
    await page.waitForURL(/sid=task/)
    await page.clock.runFor(1000)
    expect(await count(page, 'open')).toBe(1)
  },
)

test('a file that is no film keeps the preview of the page', async () => {
  const page = await openClientPage()
  // The answer succeeds but lacks the mark of a film that the usual answer carries, so the
  // resource is released and the page's preview returns.
  await show(page, { open: [{ succ: true, resourceId: 'text' }] })
  await page.clock.runFor(1000)
  expect(await page.evaluate(() => world.last('release'))).toBe('text')
  expect(await page.locator('[data-orvo-video-workbench]').count()).toBe(0)
  // The preview stays active through four scans, and still the file must not be opened again.
  expect(await count(page, 'open')).toBe(1)
})

test('a path that the page learns late is opened, one that never comes is reported', async () => {
  const page = await openClientPage()
  await show(page, {}, { local_path: undefined })
  // Three seconds are within the ten that the adapter waits for a path.
  await page.clock.runFor(3000)
  await page.evaluate(() => {
    const view = document.querySelector('task-files-preview-view') as never as { file: object }
    view.file = { ...view.file, local_path: '/late/film.workbench' }
  })
  // A new value in the file property makes no mutation record; the timed scan after 250 ms picks
  // it up.
  await page.clock.runFor(250)
  expect(await page.evaluate(() => world.last('open'))).toMatchObject({
    localPath: '/late/film.workbench',
  })
  // A new node with another file starts a wait of its own, which runs out after exactly ten
  // seconds.
  await show(page, {}, { file_id: '2', local_path: undefined })
  await page.clock.fastForward(10_000)
  expect(await panel(page)).toContain('未能在限定时间内获取工程信息')
})

test('a repaired film opens again once, where it is seen', async () => {
  const page = await openClientPage()
  // The failed answer still names the project, which is what lets a later repair be matched to
  // this preview.
  await show(page, { open: [{ ...FAILED('PROJECT_LINK'), videoRepair: { projectRef: 'film' } }] })
  expect(await panel(page)).toContain('让Agent修复')
  const publish = (change = {}) =>
    page.evaluate(
      detail => void dispatchEvent(new CustomEvent('orvo-video-repair-published', { detail })),
      { projectRef: 'film', sessionId: 'task', revision: 'a'.repeat(64), ...change },
    )
  // Neither of these two may reopen the film: one comes from another chat, and the other has
  // capitals where the revision must be 64 lowercase hexadecimal digits.
  await publish({ sessionId: 'other' })
  await publish({ revision: 'A'.repeat(64) })
  expect(await count(page, 'open')).toBe(1)
  await publish()
  expect(await count(page, 'open')).toBe(2)
  await page.evaluate(() => world.tell({ state: 'ready' }))
  // The film is open and ready, so it could be opened again, but this revision has been used
  // already and the count stays at two.
  await publish()
  expect(await count(page, 'open')).toBe(2)
})

const link = (query: string, text = '') => `<a href="https://files.example/x?${query}">${text}</a>`
const FILM = 'file_name=film.workbench'

// Of the links here two deserve a card. The second is the first one again with reordered
// parameters and a fragment; the others are in the user's own text, in a table, no film, or
// already shown by a card of the page.
test('an answer that links to films gets one card for each', async () => {
  const page = await openClientPage(`
    <div class="chat-user-query-body"><p class="chat-text">${link(FILM)}</p></div>
    <div class="chat-text" id="answer">
      ${link(`${FILM}&id=1`, 'one')} ${link(`id=1&ov_card=1&${FILM}#x`)} ${link(`${FILM}&id=2`, 'two')}
      <table><tr><td>${link(`${FILM}&id=3`)}</table> ${link('file_name=notes.txt')}
      ${link(`${FILM}&id=4`)} <chat-artifact-card>${link(`id=4&${FILM}`)}</chat-artifact-card>
    </div>`)
  const cards = page.locator('[data-orvo-video-workbench-card]')
  const titles = () => cards.evaluateAll(links => links.map(link => (link as HTMLElement).title))
  expect(await titles()).toEqual(['one', 'two'])

  // The answer is still being written: its links are replaced and a text is added.
  const clicked = await page.evaluate(async () => {
    const answer = document.querySelector('#answer')!
    const first = answer.querySelector('a')!
    const next = first.cloneNode(true)
    first.replaceWith(next)
    answer.append('more')
    const clicks: unknown[] = []
    document.addEventListener('click', event => {
      event.preventDefault()
      // The link was replaced by a copy, so the click has to reach the new one; a card holding on
      // to the old node would click an element outside the document.
      clicks.push(event.target === next)
    })
    // Waits for the queued observer callbacks, so the cards are up to date before one is clicked.
    await new Promise(resolve => queueMicrotask(() => resolve(null)))
    answer.querySelector<HTMLElement>('[data-orvo-video-workbench-card]')!.click()
    // Text was added after the footer, which therefore has to have moved back to the end of the
    // answer.
    return [clicks, (answer.lastChild as Element).className]
  })
  expect(clicked).toEqual([[true], 'orvo-video-workbench-footer'])

  await show(page)
  await page.evaluate(() => {
    const changes: MutationRecord[] = []
    const all = { subtree: true, childList: true, attributes: true, characterData: true }
    // Watches for any change while nothing happens. A scan that wrote to the document each time
    // would wake the adapter's own observer again and never come to rest.
    new MutationObserver(records => changes.push(...records)).observe(document, all)
    Object.assign(window, { changes })
  })
  await page.clock.runFor(1000)
  expect(await page.evaluate('changes.length')).toBe(0)
})
