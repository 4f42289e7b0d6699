/** Changes of texts that were made for an earlier version of the film than the one that is shown. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  type VideoDesign,
  type VideoInstanceEdit,
  type VideoState,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { canSave } from './generation'
import type { VideoHost, VideoRequests } from './host'
import { isLocalTask } from './local-edits'
import { readVideoTasks } from './queue'
import type { SelectedText } from './session'
import type { LocalTask, VideoLocalEdit } from './state'
import { createWorkspace } from './workspace'

const KEY = 'lattice-video-annotations:task'
/**
 * The same id that `textAt(1, …)` gives its text, so a project change with this id is about that
 * text.
 */
const ID = `n${'1'.repeat(24)}`
const REGION = { x: 0, y: 0, width: 0.5, height: 0.5 }
const ELEMENT = { id: 'title', text: '片名', x: 0, y: 0, fontSize: 9, color: '#000000' }
const SCENE = { id: 'one', name: '', durationFrames: 60, elements: [ELEMENT] }
const STATE: VideoState = {
  revision: 'new',
  project: { version: 2, width: 100, height: 100, fps: 30, scenes: [SCENE] },
  canUndo: false,
  canRedo: false,
}
/**
 * What scene 'one' is made of now. The `madeOf` of an older change is held against it.
 */
const MADE_OF = { one: 'code' }
const stored = new Map<string, string>()
let end = () => {}

beforeEach(() => {
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  })
  for (const name of ['addEventListener', 'removeEventListener']) vi.stubGlobal(name, () => {})
})
afterEach(() => {
  // Comes before the stubs are removed, so that whatever the workspace does on stopping still
  // finds them.
  end()
  vi.unstubAllGlobals()
})

/**
 * The place decides both the source id and the path, while the draft id is new at each call. Two
 * calls with place 1 mean the same spot in the code, but not the same draft. Only a single digit
 * gives 24 of them: 2 becomes an n and 24 twos.
 */
const textAt = (place: number, text: string, isOnlyText?: boolean): SelectedText => ({
  draftId: crypto.randomUUID(),
  writeTarget: { sceneId: 'one', frame: 0, sourceId: `n${String(place).repeat(24)}` },
  target: { path: [place], tag: 'p', signature: `p||${text}`, label: text },
  region: REGION,
  initial: { text },
  isOnlyText,
})

/**
 * `edit` is spread last, so a test can replace the text's own `initial` or add `madeOf` and
 * `committedPatch`. The range from 0 to 60 is the whole scene. Two changes of one text have
 * different draft ids.
 */
function change(text: SelectedText, revision: string, edit: Partial<VideoLocalEdit>): LocalTask {
  const { writeTarget, initial, isOnlyText, target } = text
  return {
    ...{ sessionId: 'task', sceneId: 'one', frame: 0, note: '文字与样式修改', target, revision },
    draftId: crypto.randomUUID(),
    localEdit: { writeTarget, initial, isOnlyText, start: 0, end: 60, patch: {}, ...edit },
  }
}

/**
 * Opens an editor with this list. `answers` says by a change's text whether the project has it, and `shown` names those of
 * the project's own changes that the picture surely shows.
 */
async function open(
  queue: LocalTask[],
  answers: Record<string, boolean> = {},
  { shown = [], instanceEdits }: { shown?: string[]; instanceEdits?: VideoInstanceEdit[] } = {},
) {
  // A test may open several editors in turn. The former one is stopped first, as they all share
  // one storage.
  end()
  const project = { ...STATE.project, scenes: [{ ...SCENE, instanceEdits }] }
  const applyDesigns = vi.fn(async (_input: { designs: VideoDesign[] }) => STATE)
  stored.set(KEY, JSON.stringify(queue))
  const requests = {
    open: async () => ({ ...STATE, project }),
    applyDesigns,
    preview: async () => ({ revision: STATE.revision, url: 'orvo-video://p', madeOf: MADE_OF }),
    // A text that `answers` does not name gets undefined, so there are three answers: written, not
    // written and not known.
    inspect: async ({ patch }: { patch: { text: string } }) => ({
      isWritten: answers[patch.text],
      isShown: shown.includes(patch.text),
    }),
    close: async () => {},
    exportStatus: async () => ({ status: 'idle', progress: 0 }),
  }
  const workspace = createWorkspace({
    sessionId: 'task',
    host: { editability: async () => ({ allowed: true }) } as unknown as VideoHost,
    requests: requests as unknown as VideoRequests,
  })
  end = workspace.start()
  await workspace.refresh()
  // Gives for each change its revision, the words known to be in the project and the words wanted.
  // Undefined in the middle means that none are known to be written.
  const list = () =>
    workspace.now.queue.map(({ revision, localEdit }) => [
      revision,
      localEdit!.committedPatch?.text,
      localEdit!.patch.text,
    ])
  return { workspace, list, applyDesigns }
}

test('a write that the page did not hear of is followed, and what was typed after it joins it', async () => {
  const text = textAt(1, '一')
  const { list } = await open(
    [
      change(text, 'old', { patch: { text: '二' } }),
      change(textAt(2, '三'), 'old', { patch: { text: '四' } }),
      change(text, 'older', { patch: { text: '五' } }),
      change(textAt(3, '六'), 'foreign', { patch: { text: '七' } }),
    ],
    { 二: true, 四: true, 五: false },
  )
  // The first and the third change are of one text. 二 was written and 五 was not, so one entry is
  // left, with 二 as written and 五 still wanted. 四 is in the project with nothing typed after it. 七
  // has no answer and keeps its revision.
  expect(list()).toEqual([
    ['new', '二', '五'],
    ['new', '四', '四'],
    ['foreign', undefined, '七'],
  ])
})

test('a text takes over an older change only if no other text can be meant', async () => {
  const old = (isOnlyText: boolean) =>
    change(textAt(1, '同', isOnlyText), 'old', { patch: { text: '新' } })
  // In the first row the id has moved from place 1 to 2, but the words were unique then and are
  // unique now, which settles it. Where either side is not unique, even an equal id proves
  // nothing, as in the third and fourth rows. A text that already has the new words needs the same
  // id: compare the last two rows.
  for (const [what, edit, selected, isTaken] of [
    ['the only one, which is the second now', old(true), textAt(2, '同', true), true],
    ['the other one has other words now', old(false), textAt(2, '同', true), false],
    ['a new line has moved the names on', old(false), textAt(1, '同', false), false],
    ['a new line has the words and the name', old(true), textAt(1, '同', false), false],
    ['another one always had the new words', old(true), textAt(2, '新', true), false],
    ['the change is in the film already', old(true), textAt(1, '新', true), true],
  ] as const) {
    const { workspace, list } = await open([edit])
    workspace.takeOverWaiting(selected)
    // A selected text that already reads 新 leaves nothing to write, so the change it takes over
    // disappears. Otherwise the change goes on under 'new'. A refused one stays under 'old'.
    const taken = selected.initial.text === '新' ? [] : [['new', undefined, '新']]
    expect(list(), what).toEqual(isTaken ? taken : [['old', undefined, '新']])
  }
})

test('a text takes over its own change, not that which gives its words to another text', async () => {
  const text = textAt(2, '乙', true)
  const { workspace, list } = await open([
    change(textAt(1, '甲', true), 'old', { patch: { text: '乙' } }),
    change(text, 'old', { patch: { text: '丙' } }),
  ])
  // The text reads 乙, which is the result of the first change and the start of the second. Its id
  // is that of place 2, so only the change from 乙 to 丙 moves to 'new'.
  workspace.takeOverWaiting(text)
  expect(list()).toEqual([
    ['old', undefined, '乙'],
    ['new', undefined, '丙'],
  ])
})

test('a change whose text is gone can be removed, and comes back as what it was', async () => {
  const edit = { applied: true, committedPatch: { text: '二' }, patch: { text: '三' } } as const
  const { workspace, list } = await open([change(textAt(1, '一'), 'old', edit)])
  workspace.removeLocalTask(workspace.now.queue[0]!, 'text')
  await expect.poll(list).toEqual([])
  await expect.poll(() => workspace.now.actionBusy).toBe(false)
  workspace.restoreRemovedTask()
  // The wanted 三 is back under its old revision, but 二 no longer counts as written.
  expect(list()).toEqual([['old', undefined, '三']])
})

test('a change goes along into a version only if its scene is made of the same code', async () => {
  // Sets which frame of a clip is seen at frame 30 of the scene. With 30 and 60 the clip runs in
  // step with the scene's 60 frames; with 0 and 20 it is a shorter one that begins there.
  const clip = (localFrame: number, localDurationFrames: number) => {
    const text = textAt(1, '一')
    Object.assign(text.writeTarget, { frame: 30, localFrame, localDurationFrames })
    return text
  }
  const element = { ...textAt(1, '片名') }
  // A text of the project file has an element id instead of a source id, and its words take the
  // place of the code in `madeOf`.
  element.writeTarget = { sceneId: 'one', frame: 0, elementId: 'title' }
  // For a shorter clip the length of the scene counts as well: 'code 60' fits the scene of 60
  // frames, 'code 90' does not. A change without `madeOf` has nothing to compare and stays behind.
  for (const [what, text, madeOf, isKept] of [
    ['the same code', textAt(1, '一'), 'code', true],
    ['other code', textAt(1, '一'), 'older code', false],
    ['a change that an earlier editor has stored', textAt(1, '一'), undefined, false],
    ['a clip that is the whole scene', clip(30, 60), 'code', true],
    ['a clip in a scene of this length', clip(0, 20), 'code 60', true],
    ['a clip in a scene of another length', clip(0, 20), 'code 90', false],
    ['a text of the project file', element, '片名', true],
    ['a text of the project file with other words', element, '旧片名', false],
  ] as const) {
    const { list } = await open([change(text, 'old', { patch: { text: '二' }, madeOf })])
    expect(list(), what).toEqual([[isKept ? 'new' : 'old', undefined, '二']])
  }
})

test('a change in the film that can not be shown is listed once, after what was typed since, and can be removed', async () => {
  const [instance, other] = [1, 2].map(place => ({
    path: [{ sourceId: `n${String(place).repeat(24)}`, key: '0' }],
  }))
  const edit = { instance: instance!, patch: { text: '二' }, original: { text: '一' } }
  const alone = { instance: other!, patch: { text: '四' }, original: { text: '三' } }
  const text = textAt(1, '二')
  text.writeTarget.instance = instance
  const { workspace, list, applyDesigns } = await open(
    [change(text, 'old', { patch: { text: '新' } })],
    {},
    { instanceEdits: [edit, alone] },
  )
  // The third call repeats the first; false says that the list already has this change.
  const isNews = [edit, alone, edit].map(({ instance }) =>
    workspace.listMissing('one', videoSourceInstanceKey(instance)),
  )
  expect(isNews).toEqual([true, true, false])
  workspace.listMissing('one', 'forged')
  const texts = () =>
    workspace.now.queue.map(({ localEdit }) => [localEdit!.initial.text, localEdit!.patch.text])
  // The saved step from 一 to 二 and the typed one from 二 to 新 are joined into one from 一 to 新.
  expect(texts()).toEqual([
    ['一', '新'],
    ['三', '四'],
  ])

  workspace.takeOverWaiting(textAt(3, '一', true))
  // 'before' is the revision of an offered change that no text has taken over yet.
  expect(list()).toEqual([
    ['new', undefined, '新'],
    ['before', undefined, '四'],
  ])
  // Removing a change that the project holds is a write of its own: an empty patch that replaces
  // the saved 四 and names the words 三 it was made from.
  workspace.removeLocalTask(workspace.now.queue[1]!, 'text')
  await expect.poll(texts).toEqual([['一', '新']])
  const replaces = { instance: other, patch: { text: '四' }, text: '三' }
  expect(applyDesigns.mock.lastCall![0].designs).toMatchObject([{ patch: {}, replaces }])
  await expect.poll(() => workspace.now.actionBusy).toBe(false)
  await workspace.commitLocalText()
  expect(applyDesigns.mock.lastCall![0].designs).toMatchObject([
    { patch: { text: '新' }, replaces: { instance, patch: { text: '二' }, text: '一' } },
  ])
  // Once it is written, the change has nothing left to replace, so a later commit does not name 二
  // again.
  expect(workspace.now.queue[0]!.localEdit!.replaces).toBeUndefined()
})

test('a change that the list only offers holds up no new version, nor does what is left of it', async () => {
  const instance = { path: [{ sourceId: `n${'1'.repeat(24)}` }] }
  const patch = { text: '二', fontSize: 40 }
  const edit = { instance, patch, original: { text: '一', fontSize: 20 } }
  const { workspace, list, applyDesigns } = await open([], {}, { instanceEdits: [edit] })
  workspace.listMissing('one', videoSourceInstanceKey(instance))
  // Being listed is not something the user has done, so there is nothing to write here and nothing
  // to take back below.
  await workspace.commitLocalText()
  workspace.set({ taskEditable: true })
  await workspace.changeHistory('undo') // takes back what the user has done
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch } }])
  workspace.removeLocalTask(workspace.now.queue[0]!, 'fontSize')
  expect(workspace.now.queue[0]!.localEdit!.patch).toEqual({ text: '二' })
  await workspace.commitLocalText()
  expect(applyDesigns).not.toHaveBeenCalled()
  expect(list()).toEqual([['before', undefined, '二']])
})

test('an offered change that was given to a wrong text stays in the project after an undo', async () => {
  const instance = { path: [{ sourceId: ID }] }
  const edit = { instance, patch: { text: '二' }, original: { text: '一' } }
  const { workspace, list, applyDesigns } = await open([], {}, { instanceEdits: [edit] })
  workspace.set({ taskEditable: true })
  workspace.listMissing('one', videoSourceInstanceKey(instance))
  const wrong = textAt(2, '三')
  const { draftId } = wrong
  workspace.changeText({ ...change(wrong, 'new', {}), draftId }, { fontSize: 30 })
  workspace.takeOver(workspace.now.queue.find(isLocalTask)!, wrong)
  const written = async () => {
    await workspace.commitLocalText()
    return applyDesigns.mock.lastCall![0].designs.map(({ patch, replaces }) => [patch, replaces])
  }
  await workspace.changeHistory('undo')
  // Undo separates the two again: the size of 30 is written alone, with nothing replaced, and the
  // offer returns to the list. Redo joins them into one design that replaces the saved one.
  expect(await written()).toEqual([[{ fontSize: 30 }, undefined]])
  expect(list()).toContainEqual(['before', undefined, '二'])
  await workspace.changeHistory('redo')
  const replaces = { instance, patch: { text: '二' }, text: '一' }
  expect(await written()).toEqual([[{ text: '二', fontSize: 30 }, replaces]])
})

test('a removed change that undo has brought back is listed once when it is restored', async () => {
  const instance = { path: [{ sourceId: ID }] }
  const edit = { instance, patch: { text: '二' }, original: { text: '一' } }
  const text = textAt(1, '二')
  Object.assign(text.writeTarget, { instance, localFrame: 0, localDurationFrames: 60 })
  const typed = change(text, 'old', { patch: { text: '新' } })
  const { workspace, list } = await open([typed], {}, { instanceEdits: [edit] })
  const listMissing = () => workspace.listMissing('one', videoSourceInstanceKey(instance))
  workspace.set({ taskEditable: true })
  listMissing()
  workspace.removeLocalTask(workspace.now.queue[0]!, 'text')
  await expect.poll(list).toEqual([])
  await expect.poll(() => workspace.now.actionBusy).toBe(false)
  // The same change is offered again between the removal and its return, so the list could end up
  // with two entries for one text.
  listMissing()
  workspace.restoreRemovedTask()
  expect(list()).toEqual([['before', undefined, '新']])
})

test('changes that the list offers leave room for new ones, and a finished film can be saved', async () => {
  const instanceEdits = Array.from({ length: 60 }, (_, place) => ({
    instance: { path: [{ sourceId: `n${String(place).padStart(24, '0')}` }] },
    patch: { text: `新${place}` },
    original: { text: `旧${place}` },
  }))
  const { workspace } = await open([], {}, { instanceEdits })
  for (const { instance } of instanceEdits)
    workspace.listMissing('one', videoSourceInstanceKey(instance))
  const offered = workspace.now.queue
  expect(offered.length).toBeGreaterThan(0)
  workspace.set({ job: { status: 'done', progress: 1, outputId: 'film', revision: 'new' } })
  // Offers do not stand in the way of saving. The user's own changes do, as the second check of
  // `canSave` shows.
  expect(canSave(workspace.now)).toBe(true)
  for (const { instance } of instanceEdits.slice(0, 50)) {
    const text = textAt(1, '一')
    text.writeTarget.sourceId = instance.path[0]!.sourceId
    workspace.changeText(change(text, 'new', {}), { text: '二' })
  }
  // This would be the 51st change under 'new', so the offer for 旧0 is not taken over and stays an
  // offer.
  workspace.takeOverWaiting(textAt(1, '旧0', true)) // the project takes 50 changes at once
  expect(workspace.now.queue.filter(({ revision }) => revision === 'new')).toHaveLength(50)
  expect(workspace.now.queue).toHaveLength(offered.length + 50)
  expect(canSave(workspace.now)).toBe(false)
  expect(readVideoTasks('task')).toHaveLength(offered.length + 50)
})

test('an offered change goes to no text that only has the same words, and stays when the film has it no more', async () => {
  // Takes the instance out again: the selected text has the source id of the saved change, but no
  // instance to prove that it is the one meant.
  const { instance, ...text } = { ...textAt(1, '同', true), instance: { path: [{ sourceId: ID }] } }
  const edit = { instance, patch: { text: '新' }, original: { text: '同' } }
  // When this was saved, another text read 同 too. That the words are unique now does not tell
  // which of the two is left.
  const twin: VideoInstanceEdit = { ...edit, isOnlyText: false }
  const { workspace, list } = await open([], {}, { instanceEdits: [twin] })
  workspace.listMissing('one', videoSourceInstanceKey(instance))
  workspace.takeOverWaiting(text)
  expect(list()).toEqual([['before', undefined, '新']])

  const { queue } = workspace.now
  // The project no longer holds the change, so the list must not lose it merely because the
  // picture shows its words. Below, the project has it as well, and then it can go.
  const again = await open(queue.filter(isLocalTask), {}, { shown: ['新'] })
  expect(again.list()).toEqual([['before', undefined, '新']])
  const shown = await open(queue.filter(isLocalTask), {}, { shown: ['新'], instanceEdits: [twin] })
  expect(shown.list()).toEqual([])
})

// Words that others have replaced are not offered alone. A style still is, and the words of the
// same patch then come along.
test.each([
  ['words are over', { text: '新' }, []],
  ['a size waits', { fontSize: 40 }, [{ fontSize: 40 }]],
  ['both wait', { text: '新', fontSize: 40 }, [{ text: '新', fontSize: 40 }]],
])('others have reworded a text, and its saved %s', async (_what, patch, listed) => {
  const instance = { path: [{ sourceId: ID }] }
  const edit = { instance, patch, original: { text: '旧', fontSize: 20 } }
  const { workspace } = await open([], {}, { instanceEdits: [edit] })
  expect(workspace.listMissing('one', videoSourceInstanceKey(instance), true)).toBe(true)
  expect(workspace.now.queue.map(({ localEdit }) => localEdit!.patch)).toEqual(listed)
})

// `seen` is the style the text had when the waiting size of 30 was chosen. If the saved patch
// accounts for it, the waiting change came later and both become one entry; if not, both are
// listed. So 20 against a saved 40 gives [30, 40]. A line height of 3 at a size of 20 is 60px and
// counts as the same, and so does a width of 180 where 200 was saved.
test.each([
  ['was made before it', { fontSize: 20 }, { fontSize: 40 }, [30, 40]],
  ['was made after it', { fontSize: 40 }, { fontSize: 40 }, [30]],
  ['was made before its last save', { fontSize: 40 }, { fontSize: 50 }, [30, 50]],
  ['was made after it, with lines in pixels', { lineHeight: '60px' }, { lineHeight: 3 }, [30]],
  ['was made after it, in a narrow column', { width: 180 }, { width: 200 }, [30]],
])(
  'a saved style is missing, and the waiting size of its text %s',
  async (_when, seen, patch, listed) => {
    const instance = { path: [{ sourceId: ID }] }
    const text = textAt(1, '旧', true)
    Object.assign(text.writeTarget, { instance })
    const waiting = change(text, 'old', {
      initial: { text: '旧', ...seen },
      patch: { fontSize: 30 },
    })
    const edit = { instance, patch, original: { text: '旧', fontSize: 20, lineHeight: '24px' } }
    const { workspace } = await open([waiting], {}, { instanceEdits: [edit] })
    workspace.listMissing('one', videoSourceInstanceKey(instance))
    expect(workspace.now.queue.map(({ localEdit }) => localEdit!.patch.fontSize)).toEqual(listed)
  },
)
