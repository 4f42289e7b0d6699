/*
 * Drives the manager through editors whose hosts are mocks, to check what becomes of a draft when
 * saves, closes, quits, agents and departing owners overlap. A test opens views, scripts the
 * host's answer to `saveChanges` or `requestClose`, acts through the manager, and then compares
 * its result with the calls that reached the host. Overlap is made by holding one save open while
 * a second action starts. Timing matters here, so many steps wait for a mock call or for one turn
 * of the event loop before they go on.
 */
import { describe, expect, test, vi } from 'vitest'
import { whileAsking } from '../draft-question'
import { createViews, createWindow, navigate } from './views.fixture'

type Views = ReturnType<typeof createViews>

/** Returns how to end the next save of the view. */
function holdSave({ host }: ReturnType<Views['open']>) {
  // The one held promise is used up by the next `saveChanges`. Later calls get the mock's usual
  // answer, so a second save can finish while the first still hangs.
  const { promise, resolve } = Promise.withResolvers<boolean>()
  host.saveChanges.mockReturnValueOnce(promise)
  return resolve
}

// The number is how often the editor is asked to save. A plain save during a running one returns
// the same `pendingSave`, hence 1. The other rows need the latest draft and ask the editor again,
// hence 2.
test.each<[string, number, (views: Views, viewId: string) => Promise<unknown>]>([
  ['another save', 1, ({ manager, owner }, viewId) => manager.save(viewId, owner)],
  ['a close', 2, ({ manager, owner }, viewId) => manager.requestClose(viewId, owner)],
  ['a task switch', 2, ({ manager, owner }, id) => manager.releaseForTaskSwitch(id, owner)],
  ['a sync', 2, ({ manager, owner }) => manager.saveResource('a.xlsx', owner)],
  ["an agent's save", 2, ({ manager }, viewId) => manager.saveEditor(viewId)],
  ['a quit', 2, ({ manager }) => manager.saveResources(['a.xlsx'])],
])('%s during a save makes %i saves in all', async (_name, count, follow) => {
  const views = createViews()
  const view = views.open('a.xlsx')
  // With auto-save on, `requestCloseView` saves rather than asks. The row for a close would
  // otherwise reach `host.requestClose`, which must stay uncalled below.
  view.answers.other = true // auto-save is on
  const endSave = holdSave(view)
  // The order counts: the plain save has to start first, so that the second action finds it
  // running.
  const saves = [views.manager.save(view.viewId, views.owner), follow(views, view.viewId)]
  // One turn of the event loop lets both actions get as far as they can while the first save is
  // held. If it ended sooner, they might not overlap.
  await new Promise(setImmediate)
  endSave(true)
  expect(await Promise.all(saves)).toEqual([true, true])
  expect(view.host.saveChanges).toHaveBeenCalledTimes(count)
  expect(view.host.requestClose).not.toHaveBeenCalled()
})

test('a sync during a save reaches the editor at once, so that it finishes nothing that is typed later', async () => {
  const { manager, owner, open } = createViews()
  const view = open('a.xlsx')
  const endSave = holdSave(view)
  const saves = [manager.saveResource('a.xlsx', owner), manager.saveResource('a.xlsx', owner)]
  // The second request arrives while the first is still unanswered. If `saveLatest` awaited the
  // running save, the count would stay at 1 and this wait would time out.
  await vi.waitFor(() => expect(view.host.saveChanges).toHaveBeenCalledTimes(2))
  endSave(true)
  expect(await Promise.all(saves)).toEqual([true, true])
})

test('that the user types on during a save matters only to what closes the document', async () => {
  const { manager, owner, open } = createViews()
  const { viewId, host, answers } = open('a.xlsx')
  answers.other = true // auto-save is on
  // This answer is truthy but not `true`. `saveBesideUser` turns it into true for an agent,
  // whereas the closing paths compare with `=== true` and so treat the document as unsaved.
  host.saveChanges.mockResolvedValue('typedOn')
  host.requestClose.mockResolvedValue(false)
  expect(await manager.saveResource('a.xlsx', owner)).toBe('typedOn')
  expect(await manager.saveEditor(viewId)).toBe(true)
  expect(await manager.save(viewId, owner)).toBe(false)
  expect(await manager.requestClose(viewId, owner)).toBe(false)
  // Stands last because the refused release leaves the view `kept`, and an agent's save would then
  // find no editor.
  expect(await manager.releaseForTaskSwitch(viewId, owner)).toBe(false)
})

test('changes that the user has given up are saved by no agent and no end of the session, until the quit is cancelled', async () => {
  const { manager, open } = createViews()
  const [givenUp, other] = [open('a.txt'), open('b.txt')]
  givenUp.host.requestClose.mockResolvedValue('discard')
  // `'discard'` is truthy, so it counts as leave to close. It is also remembered in `mayClose`,
  // which is what makes `saveBesideUser` refuse in the next line.
  expect(await manager.requestCloseResources(id => id === 'a.txt')).toBe(true)
  expect(await manager.saveEditor(givenUp.viewId)).toBe(false)
  expect(await manager.saveResources(undefined, { background: true })).toBe(true)
  expect(givenUp.host.saveChanges).not.toHaveBeenCalled()
  expect(other.host.saveChanges).toHaveBeenCalledOnce()
  // A cancelled quit makes the user's answer void, so the same draft may be saved for an agent
  // again.
  manager.forgetAgreements()
  expect(await manager.saveEditor(givenUp.viewId)).toBe(true)
})

test("an agent's save gives way to a question that comes up meanwhile", async () => {
  const views = createViews()
  const view = views.open('a.txt')
  const endSave = holdSave(view)
  const saved = views.manager.saveEditor(view.viewId)
  await vi.waitFor(() => expect(view.host.saveChanges).toHaveBeenCalled())
  const { promise, resolve } = Promise.withResolvers<void>()
  const asking = whileAsking(view.page as never, () => promise)
  // Both are false while the host's save is still held: the question ends the agent's waiting, not
  // the save itself, and a new attempt is refused as long as the question is open.
  expect([await saved, await views.manager.saveEditor(view.viewId)]).toEqual([false, false])
  resolve()
  await asking
  endSave(true)
  expect(await views.manager.saveEditor(view.viewId)).toBe(true)
})

test('the end of a session saves every document without a question, and last the one that waits for an answer', async () => {
  const { manager, owner, open } = createViews()
  const [asking, other] = [open('a.xlsx'), open('b.xlsx')]
  const answer = holdSave(asking)
  void manager.save(asking.viewId, owner)
  await new Promise(setImmediate)
  const saved = manager.saveResources(undefined, { background: true })
  // The second document is saved although the first, opened earlier, still waits. Going strictly
  // in order of opening would let one unanswered question hold up the rest.
  await vi.waitFor(() => expect(other.host.saveChanges).toHaveBeenCalledWith({ background: true }))
  // The held save fails, yet the result is true, because that document is asked again with
  // `background`, as the last line checks.
  answer(false)
  expect(await saved).toBe(true)
  expect(asking.host.saveChanges).toHaveBeenLastCalledWith({ background: true })
})

test('a broken document costs no other its save, and blocks no quit', async () => {
  const { manager, owner, start, open } = createViews()
  const [failed, prompting, crashed] = [start('1.docx'), start('2.docx'), open('3.docx')]
  const [unsaveable, sound] = [open('4.docx'), open('5.docx')]
  failed.report('error')
  prompting.report('awaiting-input')
  crashed.page.emit('render-process-gone')
  // A rejected save is logged by `attempt` and becomes false, so it can't break off the saving of
  // the other documents.
  unsaveable.host.saveChanges.mockRejectedValue(new Error('full'))

  // The failed and the prompting editor hold no draft that could be saved, so they don't spoil the
  // result. An editor that could save and didn't, like 4.docx, does.
  expect(await manager.saveResources(['1.docx', '2.docx', '5.docx'])).toBe(true)
  expect(await manager.saveResources(['4.docx', '5.docx'])).toBe(false)
  expect(sound.host.saveChanges).toHaveBeenCalledTimes(2)
  // Asked about alone, an editor that failed before it was ready may not close this way. In a quit
  // `requestCloseViews` passes over it, since `mayHoldDraft` is false, and goes on to the others.
  expect(await manager.requestClose(failed.viewId, owner)).toBe(false)
  expect(await manager.requestCloseResources(() => true)).toBe(true)
  sound.host.requestClose.mockResolvedValue(false)
  expect(await manager.requestCloseResources(() => true)).toBe(false)
})

test('a PDF form holds a reload back, as every document that the user can change', () => {
  const { manager, start, open } = createViews()
  // Neither of these counts: the first can't save yet, and the second is not in edit mode.
  // `mayHoldDraft` doesn't look at the kind, so the PDF counts like any other editable document.
  start('loading.docx')
  open('read.docx', { mode: 'preview' })
  expect(manager.mayHoldDrafts()).toBe(false)
  open('form.pdf')
  expect(manager.mayHoldDrafts()).toBe(true)
})

test('a background save is not cut short, and the file opens again after it', async () => {
  const { manager, owner, open, start, editors } = createViews()
  const view = open('a.txt')
  const endSave = holdSave(view)
  const released = manager.releaseForTaskSwitch(view.viewId, owner)
  expect(view.host.setVisible).toHaveBeenLastCalledWith(false)
  // The view is already leaving, so `closeView` merely notes that the tab was closed. Releasing it
  // here would dispose the editor in the middle of its save.
  expect(manager.closeResource('a.txt', owner, 'close')).toBe(true)
  const reopened = start('a.txt').result
  await vi.waitFor(() => expect(view.host.saveChanges).toHaveBeenCalledWith({ background: true }))
  // The second opening waits for the save: there is still one editor, and it is not disposed. A
  // new one created now could load the file as it was before the draft was written.
  expect([editors.length, view.host.dispose.mock.calls]).toEqual([1, []])

  endSave(true)
  expect([await released, await reopened]).toMatchObject([true, { succ: true }])
  expect([editors.length, manager.status(view.viewId, owner).succ]).toEqual([2, false])
})

describe('a draft that could not be saved when its owner went', () => {
  async function keep() {
    const views = createViews()
    const view = views.open('a.txt')
    view.host.saveChanges.mockResolvedValue(false)
    navigate(views.owner)
    await vi.waitFor(() => expect(view.host.saveChanges).toHaveBeenCalled())
    // The wait above ends when the save is called, but the view becomes `kept` only after the
    // answer false has come back.
    await new Promise(setImmediate)
    return { ...views, view }
  }

  test('is out of the reach of agents, and is asked about at a quit', async () => {
    const { manager, view } = await keep()
    expect(manager.listEditors()).toEqual([])
    expect([manager.editorRecord(view.viewId), await manager.saveEditor(view.viewId)]).toEqual([
      null,
      false,
    ])
    // `mayHoldDraft` rules out a view that is `gone`, not one that is `kept`, so the user is still
    // asked about it, though agents no longer see it.
    expect(await manager.requestCloseResources(() => true)).toBe(true)
    expect(view.host.requestClose).toHaveBeenCalledOnce()
  })

  test('is saved when the file is opened again, and else goes to whoever edits it, in his window', async () => {
    const { manager, start, view, editors } = await keep()
    const { win, otherOwner } = createWindow()
    const told = vi.fn()
    const input = { owner: otherOwner, onStatus: told }
    expect(await start('a.txt', { ...input, mode: 'preview' }).result).toMatchObject({ succ: true })
    // The save is tried again and still fails, so the preview gets an editor of its own, the
    // second, and the draft's editor is left alone.
    expect([editors.length, view.host.dispose.mock.calls.length]).toEqual([2, 0])

    const takeOver = async () => (await start('a.txt', input).result) as { viewId: string }
    // He turns to another file before this one shows.
    expect(await manager.releaseForTaskSwitch((await takeOver()).viewId, otherOwner)).toBe(false)
    expect(view.host.dispose).not.toHaveBeenCalled()
    const { viewId } = await takeOver()
    view.report('ready')
    // The new owner gets a new view id for the same editor: the count stays at 2, the draft's
    // editor and the preview's.
    expect([viewId === view.viewId, editors.length]).toEqual([false, 2])
    expect(view.host.moveTo).toHaveBeenCalledWith(win)
    expect(told).toHaveBeenCalledWith({ viewId, resourceId: 'a.txt', state: 'ready' })
    expect(view.host.setVisible).toHaveBeenLastCalledWith(true)
    expect(manager.listEditors()).toContainEqual(expect.objectContaining({ fileId: viewId }))

    view.host.saveChanges.mockResolvedValue(true)
    expect(await manager.releaseForTaskSwitch(viewId, otherOwner)).toBe(true)
    expect(view.host.dispose).toHaveBeenCalledOnce()
  })

  test('is saved, and its view goes, once a page that hung meanwhile answers', async () => {
    const { owner, open } = createViews()
    const { host, page } = open('a.xlsx')
    const { promise, resolve } = Promise.withResolvers<unknown>()
    // Holds back the sign of life that `leaveForGood` awaits between its first try and its second.
    page.executeJavaScript = () => promise
    host.saveChanges.mockRejectedValueOnce(new Error('the editor did not answer'))
    navigate(owner)
    await vi.waitFor(() => expect(host.saveChanges).toHaveBeenCalledOnce())
    await new Promise(setImmediate)
    expect(host.dispose).not.toHaveBeenCalled()
    resolve(0)
    await vi.waitFor(() => expect(host.dispose).toHaveBeenCalledOnce())
  })

  test('waits for its own account after a login change', async () => {
    const { manager, open, start, editors } = createViews()
    const { host } = open('a.txt')
    host.saveChanges.mockResolvedValue(false)
    const isAccountBack = vi.fn(async () => false)
    manager.dispose({ preserveResource: () => false, isAccountBack })
    expect(await start('a.txt').result).toMatchObject({ succ: true })
    // While the account is away the file opens in a fresh editor, and the draft is not moved into
    // it. Once `isAccountBack` says true, the next opening moves the old editor and creates none.
    expect([editors.length, host.moveTo.mock.calls.length]).toEqual([2, 0])
    isAccountBack.mockResolvedValue(true)
    await start('a.txt').result
    expect([editors.length, host.moveTo.mock.calls.length]).toEqual([2, 1])
    expect(host.dispose).not.toHaveBeenCalled()
  })

  test('is shown again by an owner who is still there', async () => {
    const { manager, owner, open } = createViews()
    const { viewId, host } = open('a.txt')
    host.saveChanges.mockResolvedValueOnce(false)
    expect(await manager.releaseForTaskSwitch(viewId, owner)).toBe(false)
    expect(manager.listEditors()).toEqual([])
    // Showing the view again ends its `kept` state, so agents can see it once more.
    manager.layout(viewId, owner, { visible: true })
    expect(manager.listEditors()).toHaveLength(1)
  })
})

test('a PDF resumes after a task switch, but not after its tab was closed', async () => {
  const { manager, owner, open } = createViews()
  const configure = (surface: string, pdfInitialZoom: string) =>
    manager.configure(owner, { surface, pdfInitialZoom })
  const openAndSwitch = async () => {
    const { viewId, host } = open('a.pdf', { mode: 'preview', surface: 'right-panel' })
    await manager.releaseForTaskSwitch(viewId, owner)
    return host.mount.mock.calls[0]?.[0]
  }
  configure('right-panel', 'page-width')
  expect(await openAndSwitch()).toMatchObject({ pdfInitialZoom: 'page-width' })
  // A zoom of `'2'` is refused and leaves the panel's `page-width` in force, as the last opening
  // shows. The setting for the other surface doesn't touch it.
  expect([configure('preview-modal', 'page-fit'), configure('right-panel', '2')]).toEqual([
    true,
    false,
  ])
  expect(await openAndSwitch()).toMatchObject({ pdfInitialZoom: undefined })
  // The task switch has already released the view, so what is closed here is the remembered PDF.
  // By the count in `closeResource`, 1 suspended and 0 views still make true.
  expect(manager.close('a.pdf', owner)).toBe(true)
  expect(await openAndSwitch()).toMatchObject({ pdfInitialZoom: 'page-width' })
})

test('a login change saves and releases all but the preserved resources', async () => {
  const { manager, open } = createViews()
  const [system, account] = [open('system.txt'), open('account.txt')]
  manager.dispose({
    preserveResource: id => id === 'system.txt',
    isAccountBack: async () => false,
  })
  open('later.txt')
  await vi.waitFor(() => expect(account.host.dispose).toHaveBeenCalled())
  expect(account.host.saveChanges).toHaveBeenCalledWith({ background: true })
  expect(system.host.saveChanges).not.toHaveBeenCalled()
  expect(manager.listEditors()).toMatchObject([
    { fileName: 'system.txt' },
    { fileName: 'later.txt', ready: true },
  ])
})

test('a frame that moves to another process leaves no draft behind but those the user gave up', async () => {
  const { manager, owner, otherOwner, open } = createViews()
  const [other, asked, refusing] = [
    open('a.txt', { owner: otherOwner }),
    open('b.txt'),
    open('c.txt'),
  ]
  refusing.host.requestClose.mockResolvedValue(false)
  // One refusal takes back the agreement of the views asked before it, so b.txt counts as a draft
  // again.
  expect(await manager.requestCloseResources(() => true)).toBe(false)
  const givenUp = open('d.txt')
  expect(await manager.requestClose(givenUp.viewId, owner)).toBe(true)
  const resumed = open('e.txt')
  expect(await manager.requestClose(resumed.viewId, owner)).toBe(true)
  // A key pressed after the user agreed to close may have changed the document, so that agreement
  // no longer holds and the draft is saved.
  resumed.page.emit('input-event', {}, { type: 'rawKeyDown' })

  navigate(owner)
  await vi.waitFor(() => expect(resumed.host.dispose).toHaveBeenCalled())
  const saves = [other, asked, refusing, givenUp, resumed].map(
    ({ host }) => host.saveChanges.mock.calls.length,
  )
  // In order: another owner's view is untouched, b.txt and c.txt have no valid agreement and are
  // saved, d.txt was given up, and e.txt was typed in again.
  expect(saves).toEqual([0, 1, 1, 0, 1])
})
