/*
 * Drives the whole view manager through the fakes of createViews, with a clock that each test
 * moves by hand. A test starts or opens an editor, lets it speak through its status reports or its
 * own channels, and then reads what the owner was told and what the fake host, page and window
 * were asked to do. Editors from start are still loading until their probe answers true, while
 * those from open are used as ready ones. Since deadlines, probes and timestamps all run on the
 * fake clock, the order of reports, answers and passed time is part of what each test states.
 */
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { runtimePaths } from './office-runtime'
import { createViews } from './views.fixture'

/**
 * The async form also lets promises settle between timers, so a probe that answers through a
 * promise can set the next timer within the same pass.
 */
const pass = vi.advanceTimersByTimeAsync
const refusal = (code: string) => ({ succ: false, error: { code } })

// The fake clock has to be in place before a test calls createViews, or timers set by the manager
// would run in real time.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

describe('opening', () => {
  test('takes only the extensions of a kind, and never the session of the owner', () => {
    const { start, owner, session, manager } = createViews()
    // The extension is put in lower case before it is looked up, and the csv format belongs to the
    // xlsx kind.
    expect(start('a.CSV', { kind: 'xlsx' }).result).toMatchObject({ succ: true })
    // "constructor" is a property that plain objects inherit. isKindOf goes through the object's
    // own entries, so such a name is refused like any wrong kind instead of finding something
    // inherited.
    for (const kind of ['docx', 'constructor']) {
      expect(start('a.txt', { kind }).result).toEqual(refusal('UNSUPPORTED_TYPE'))
    }
    // From here the owner's page has the very session that the editor would get. The host exists
    // by the time this is noticed, so the refusal must also dispose of it, and the list keeps only
    // the first editor.
    Object.assign(owner.contents, { session })
    const shared = start('a.txt')
    expect(shared.result).toEqual(refusal('RENDER_SESSION_NOT_ISOLATED'))
    expect(shared.host.dispose).toHaveBeenCalled()
    expect(manager.listEditors()).toMatchObject([{ fileName: 'a.CSV', ready: false }])
  })

  test('a type can be edited when all its files are there and the runtime loads', () => {
    for (const [entryScript, editable] of [
      ['', ['docx']],
      ['throw new Error()', []],
    ] as const) {
      const { manager, root } = createViews()
      // runtimePaths reads just the two roots, so the module path may stay empty here.
      const { docs, sheets } = runtimePaths({ modulePath: '', modulesRoot: root, nativeRoot: root })
      fs.writeFileSync(path.join(root, 'index.js'), entryScript)
      // The sidecar of the sheets module is left out on purpose: xlsx and csv stay uneditable
      // although their pages are there. The slides have no files at all, and txt is refused by its
      // kind. That leaves docx, which is lost too once the entry script throws.
      for (const file of [docs.preload, docs.renderer, sheets.preload, sheets.renderer]) {
        fs.mkdirSync(path.dirname(file), { recursive: true })
        fs.writeFileSync(file, '')
      }
      expect(['docx', 'xlsx', 'pptx', 'csv', 'txt'].filter(manager.canEdit)).toEqual(editable)
    }
  })
})

describe('readiness', () => {
  test('a view is laid out while it loads, and shows with its document', async () => {
    const { start, manager, owner } = createViews()
    const { host, page, answers, told, viewId, received, report } = start('a.docx')
    const bounds = { x: 100, y: '50.9', width: 900, height: 1000 }
    manager.layout(viewId, owner, { bounds, fullscreen: true })
    page.emit('did-finish-load')
    await pass(1000)
    // The page's numbers are scaled by 1.25 and cut to whole pixels: 100 gives 125, and "50.9"
    // gives 63.6, so 63. The size then ends at the edge of the 1000 by 800 window: 1000 - 125 =
    // 875 and 800 - 63 = 737.
    expect(host.setBounds).toHaveBeenCalledWith({ x: 125, y: 63, width: 875, height: 737 })
    expect(host.setVisible).not.toHaveBeenCalledWith(true)
    // The full-screen command of the layout is held in the view while it loads, and the owner
    // hears nothing before the document shows.
    expect([told, received('menu:command')]).toEqual([[], []])

    answers.probe = true
    await pass(120)
    expect(host.setVisible).toHaveBeenLastCalledWith(true)
    expect(told).toEqual([{ viewId, resourceId: 'a.docx', state: 'ready' }])
    report('ready') // it has loaded a file that was changed outside
    manager.layout(viewId, owner, { fullscreen: false })
    // The first command is the one held back during loading, the second follows the reload, whose
    // page starts outside full screen, and the third comes from the last layout.
    expect(received('menu:command')).toEqual([
      ...['zoom-enter-fullscreen', 'zoom-enter-fullscreen', 'zoom-exit-fullscreen'],
    ])
    // Once the view is ready, neither the probe nor the deadline may leave a timer behind.
    expect(vi.getTimerCount()).toBe(0)
  })

  test('a prompt stops the clock, voids the running probe and holds a save back', async () => {
    const { start, manager, owner } = createViews()
    const { host, answers, told, viewId, report } = start('a.docx')
    // This probe is still unanswered when the prompt comes. Its late "true" must not make the view
    // ready, which the single "ready" at the end confirms.
    const probe = Promise.withResolvers()
    answers.probe = probe.promise
    await pass(200)
    report('awaiting-input')
    probe.resolve(true)
    const saved = manager.save(viewId, owner)
    // Twice the limit of 60 seconds passes, and the view neither fails nor saves, because it waits
    // for the user. It is visible all the same, as the prompt is drawn in the editor.
    await pass(120_000)
    expect(manager.status(viewId, owner)).toMatchObject({ status: { awaitingInput: true } })
    expect(host.setVisible).toHaveBeenLastCalledWith(true)
    expect(host.saveChanges).not.toHaveBeenCalled()

    answers.probe = false
    report('resuming')
    // The deadline starts afresh after the prompt: another 59 seconds are still within it. Only
    // then does the probe succeed, and the save that was held back goes through.
    await pass(59_000)
    answers.probe = true
    await pass(120)
    expect(await saved).toBe(true)
    expect(told.map(({ state }) => state)).toEqual(['ready'])
  })

  type Loading = ReturnType<ReturnType<typeof createViews>['start']>
  // Each row gives the code the owner must see and the event that causes it. In the last row the
  // editor reports a path instead of a known code, and the owner gets the general RENDER_FAILED
  // rather than that text.
  test.each<[string, (view: Loading) => unknown]>([
    ['RENDER_TIMEOUT', () => pass(60_000)],
    ['RENDER_LOAD_FAILED', ({ page }) => page.emit('did-fail-load', {}, -6, '', '', true)],
    ['RENDERER_GONE', ({ page }) => page.emit('render-process-gone')],
    ['FILE_ENCRYPTED', ({ report }) => report('error', 'FILE_ENCRYPTED')],
    ['RENDER_FAILED', ({ report }) => report('error', '/home/me/a.docx')],
  ])('a view that fails with %s loses its editor and keeps its status', async (code, fail) => {
    const { start, manager, owner } = createViews()
    const view = start('a.docx')
    // None of these three ends the loading: a load error of -3, an error outside the main frame
    // (the last argument is false), and a status message that names another kind. Otherwise the
    // owner would be told of a different failure first.
    view.page.emit('did-fail-load', {}, -3, '', '', true)
    view.page.emit('did-fail-load', {}, -6, '', '', false)
    view.tell('orvo-office-preview:status', { kind: 'pdf', state: 'error' })
    // A save asked for during loading waits for the outcome, and must be answered with false
    // instead of hanging when the view fails.
    const saved = manager.save(view.viewId, owner)
    await fail(view)
    expect(view.told).toMatchObject([{ state: 'error', error: { code } }])
    expect(manager.status(view.viewId, owner)).toEqual({ succ: true, status: view.told[0] })
    expect([await saved, view.host.dispose.mock.calls.length]).toEqual([false, 1])
  })

  test('an editor that was hidden while its file was broken stays hidden when that is mended', () => {
    const { open, manager, owner } = createViews()
    const { host, viewId, report } = open('a.xlsx')
    report('error')
    const bounds = { x: 8, y: 8, width: 80, height: 80 }
    // The layout answers false because the editor is in error, yet the wish to be hidden is
    // recorded. The later "ready" obeys it, and the next layout, which doesn't say false, shows
    // the editor.
    expect(manager.layout(viewId, owner, { bounds, visible: false })).toBe(false)
    report('ready')
    expect(host.setVisible).toHaveBeenLastCalledWith(false)
    expect(manager.layout(viewId, owner, { bounds })).toBe(true)
    expect(host.setVisible).toHaveBeenLastCalledWith(true)
  })

  test('only the newest failures are remembered', () => {
    const { start, manager, owner } = createViews()
    // With 129 failures the first is forgotten and the second still known, so 128 are kept.
    const views = Array.from({ length: 129 }, () => start('a.txt'))
    for (const { report } of views) report('error')
    const known = views.slice(0, 2).map(({ viewId }) => manager.status(viewId, owner).succ)
    expect(known).toEqual([false, true])
  })
})

test("the clipboard is for the editor's own page while the user is in it", () => {
  const { open, manager, owner, session, root } = createViews()
  const address = (name: string, mode: string) =>
    `${pathToFileURL(path.join(root, name))}?mode=${mode}`
  const [editing, reading] = [open('a.txt'), open('b.txt', { mode: 'preview' })]
  editing.page.getURL.mockReturnValue(address('text.html', 'tab'))
  reading.page.getURL.mockReturnValue(address('text.html', 'preview'))
  // The handler that the manager gave to the session is called directly, as Electron would call
  // it.
  const check = session.setPermissionCheckHandler.mock.calls[0]![0]
  const may = ({ page }: typeof editing, permission = 'clipboard-read', asker = {}) =>
    check(page, permission, '', { isMainFrame: true, requestingUrl: page.getURL(), ...asker })

  expect([may(editing), may(reading, 'clipboard-sanitized-write')]).toEqual([true, true])
  // This holds for one call, so it is used up by the first entry below. The entries after it are
  // asked with the focus back, and each is refused for its own reason. The last entry hides the
  // view and has to stay last.
  editing.page.isFocused.mockReturnValueOnce(false)
  expect([
    may(editing),
    may(reading),
    may(editing, 'media'),
    may(editing, undefined, { isMainFrame: false }),
    may(editing, undefined, { requestingUrl: address('other.html', 'tab') }),
    may(editing, undefined, { requestingUrl: address('text.html', 'preview') }),
    manager.layout(editing.viewId, owner, { visible: false }) && may(editing),
  ]).not.toContain(true)
})

describe('a slide show', () => {
  const playOn = (platform: NodeJS.Platform) => {
    const { open, manager, owner, win } = createViews()
    const view = open('a.pptx')
    // The platform is replaced just while the show is started, and put back before anything can
    // fail. The second call is refused because a show already runs in that view.
    const system = vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)
    const plays = [manager.play(view.viewId, owner), manager.play(view.viewId, owner)]
    system.mockRestore()
    expect(plays).toEqual([true, false])
    return { ...view, manager, owner, win }
  }

  test('covers the window until the editor leaves it', async () => {
    const { host, page, answers, viewId, manager, owner, win } = playOn('darwin')
    // On macOS the key waits for the window's full-screen event.
    expect(page.sendInputEvent).not.toHaveBeenCalled()
    win.emit('enter-full-screen')
    expect(page.sendInputEvent).toHaveBeenCalledWith({ type: 'keyDown', keyCode: 'F5' })
    answers.other = true
    // This is longer than the 5 seconds in which a show has to start. It goes on because the page
    // has answered that it is showing.
    await pass(6000)
    manager.layout(viewId, owner, { bounds: { x: 8, y: 8, width: 80, height: 80 } })
    // A layout during the show is remembered but not applied, so the view still covers the window.
    // When the show ends, the view takes that place, scaled: 8 gives 10 and 80 gives 100.
    expect(host.setBounds).toHaveBeenLastCalledWith({ x: 0, y: 0, width: 1000, height: 800 })
    answers.other = false
    await pass(100)
    expect(host.setBounds).toHaveBeenLastCalledWith({ x: 10, y: 10, width: 100, height: 100 })
    expect(win.setFullScreen.mock.calls).toEqual([[true], [false]])
  })

  test.each([
    ['darwin', 5000, 0],
    ['win32', 2000, 2],
  ] as const)('that never starts on %s ends after %i ms', async (platform, limitMs, keys) => {
    const { page, win } = playOn(platform)
    // One millisecond before the limit the window is still in full screen, which pins the limit
    // exactly. No key is sent on macOS here, since the event that it waits for never comes.
    await pass(limitMs - 1)
    expect(win.setFullScreen).toHaveBeenLastCalledWith(true)
    await pass(1)
    expect(win.setFullScreen).toHaveBeenLastCalledWith(false)
    expect(page.sendInputEvent).toHaveBeenCalledTimes(keys)
  })
})

test.each([
  ["an agent's write", 'write'],
  ['the page was loaded again', 'reload'],
])('a queued selection is stale after %s', async (_, change) => {
  const { open, manager, owner, otherOwner } = createViews()
  const { viewId, report } = open('a.txt')
  const queuedAt = Date.now()
  await pass(10)
  if (change === 'write') manager.markAgentWrite(viewId)
  else report('ready')
  // The entries run in order, and the close must come last. The same old timestamp gets three
  // reasons: a foreign owner is told "not_owner" rather than "changed", and a closed view gives
  // "closed".
  expect([
    manager.checkSelection(viewId, owner, Date.now()),
    manager.checkSelection(viewId, owner, queuedAt),
    manager.checkSelection(viewId, otherOwner, queuedAt),
    manager.close(viewId, owner) && manager.checkSelection(viewId, owner, queuedAt),
  ]).toMatchObject([
    { fresh: true },
    { reason: 'changed' },
    { reason: 'not_owner' },
    { reason: 'closed' },
  ])
})

test('each editor tells of unsaved changes in its own way', async () => {
  const { open, manager, owner } = createViews()
  const isUnsaved = (name: string) => manager.resourceHasUnsavedChanges(name, owner)
  const [sheet, letter] = [open('a.xlsx'), open('a.docx')]
  // The -1 must not wipe out the 2 before it: the sheet still counts as unsaved, and only the
  // later 0 makes it clean.
  for (const count of [2, -1]) sheet.tell('workbook:pending-edits', count)
  expect(await isUnsaved('a.xlsx')).toBe(true)
  sheet.tell('workbook:pending-edits', 0)
  expect(await isUnsaved('a.xlsx')).toBe(false)

  // Two questions at once share one request to the editor, and its one answer settles both. With
  // no answer within 2 seconds the result is null, which means unknown and not saved.
  const shared = Promise.all([isUnsaved('a.docx'), isUnsaved('a.docx')])
  letter.tell('docs:close-check-result', { dirty: true })
  expect([await shared, letter.received('docs:close-check').length]).toEqual([[true, true], 1])
  const unanswered = isUnsaved('a.docx')
  await pass(2000)
  expect(await unanswered).toBeNull()
})

test('a document that is open twice is unsaved until both editors have saved it', async () => {
  const { open, manager, owner } = createViews()
  const [first, second] = [open('a.xlsx'), open('a.xlsx')]
  const isUnsaved = () => manager.resourceHasUnsavedChanges('a.xlsx', owner)
  second.tell('workbook:pending-edits', 1)
  expect(await isUnsaved()).toBe(true)
  // The first editor fails once. The second is saved nevertheless, and the whole still counts as
  // failed until a later attempt succeeds in both.
  first.host.saveChanges.mockResolvedValueOnce(false)
  expect(await manager.saveResource('a.xlsx', owner)).toBe(false)
  expect(second.host.saveChanges).toHaveBeenCalledOnce()
  expect(await manager.saveResource('a.xlsx', owner)).toBe(true)
})

test.each(['error', 'awaiting-input'])(
  'a second editor that reports "%s" keeps the first one from being saved',
  async state => {
    const { open, start, manager, owner } = createViews()
    open('a.docx')
    start('a.docx').report(state)
    // The second editor holds nothing of the user's in either state, so the first alone is saved
    // and decides the answer.
    expect(await manager.saveResource('a.docx', owner)).toBe(true)
  },
)

test('a file is asked about in all its editors, whoever has opened them', async () => {
  const { open, manager, otherOwner, root } = createViews()
  const holdsDraft = () => manager.holdsDraft(path.join(root, 'a.xlsx'))
  // The draft is in the second of the three. The question is put by file path and without an
  // owner, so the editor of b.xlsx has no say in it.
  const [, sheet] = [open('b.xlsx'), open('a.xlsx'), open('a.xlsx', { owner: otherOwner })]
  expect(await holdsDraft()).toBe(false)
  sheet.tell('workbook:pending-edits', 1)
  expect(await holdsDraft()).toBe(true)
})
