import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type {
  VideoDesignPatch,
  VideoPrepared,
  VideoProject,
  VideoState,
} from '../../shared/videoEdit'
import type { VideoUserAct } from '../../shared/videoPreviewMessages'
import { VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import { canSave } from './generation'
import type { VideoHost, VideoRequests } from './host'
import { followsFromInput } from './inline-text'
import { hiddenIn, localEditReviewRows, NO_ORIGINAL, videoDesignDraftKey } from './local-edits'
import { isDrawing, isNoteOpen, type VideoTask } from './state'
import { taskNumbers } from './task-numbers'
import { createWorkspace } from './workspace'

type PreviewMessage = { type: string; [field: string]: unknown }

const URL = 'orvo-video://p/index.html'
const SOURCE = `n${'1'.repeat(24)}`
const TARGET = { path: [0, 1], tag: 'h1', signature: 'h1||你好', label: '你好' }
const REGION = { x: 0.25, y: 0.25, width: 0.5, height: 0.25 }
const EVERY_FIELD = { text: true, fontSize: true, color: true, opacity: true, move: true }

const ends: (() => void)[] = []
const stored = new Map<string, string>()
const page = new EventTarget()

beforeEach(() => {
  vi.useFakeTimers()
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  })
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page))
  vi.stubGlobal('dispatchEvent', page.dispatchEvent.bind(page))
  vi.stubGlobal('document', {})
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run))
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  vi.stubGlobal('BroadcastChannel', createChannel)
})
afterEach(() => {
  for (const end of ends.splice(0)) end()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** A channel between the views of one project. Its messages arrive when the fake time goes on. */
type Channel = Partial<Pick<BroadcastChannel, 'postMessage' | 'close'>> & {
  onmessage?(event: { data: unknown }): void
}
const channels = new Set<Channel>()
function createChannel() {
  const channel: Channel = {
    postMessage(data: unknown) {
      for (const other of channels)
        if (other !== channel) setTimeout(() => other.onmessage?.({ data: structuredClone(data) }))
    },
    close: () => void channels.delete(channel),
  }
  channels.add(channel)
  return channel
}

/** A host with one project, whose revisions are counted: "1", "2"… Each is a step of its history. */
function createHost() {
  const project: VideoProject = {
    version: 2,
    width: 1000,
    height: 500,
    fps: 30,
    scenes: [{ id: 'one', name: '一', durationFrames: 60, elements: [] }],
  }
  let revision = 1
  /** Where the history begins: it ends with each change by somebody else. */
  let oldest = 1
  let newest = 1
  let made = 0
  const madeOf = () => Object.fromEntries(project.scenes.map(({ id }) => [id, `${id} ${made}`]))
  const state = (): VideoState => ({
    revision: String(revision).padStart(64, '0'),
    project: { ...project },
    canUndo: revision > oldest,
    canRedo: revision < newest,
  })
  const requests = {
    open: vi.fn(async () => state()),
    preview: vi.fn(async () => ({ revision: state().revision, url: URL, madeOf: madeOf() })),
    inspect: vi.fn(async () => ({
      revision: state().revision,
      fields: EVERY_FIELD,
      typography: Object.fromEntries(VIDEO_TYPOGRAPHY_KEYS.map(key => [key, true])),
    })),
    applyDesigns: vi.fn(async () => {
      made++
      newest = ++revision
      return state()
    }),
    history: vi.fn(async ({ direction }) => {
      revision += direction === 'undo' ? -1 : 1
    }),
    annotate: vi.fn(async (note: VideoTask): Promise<VideoPrepared> => {
      const id = crypto.randomUUID()
      const annotation = { id, note: note.note, sceneName: '一', frame: note.frame, fps: 30 }
      return { annotation, contextPath: `/notes/${id}.json` }
    }),
    generate: vi.fn(async () => ({ status: 'rendering', progress: 0 })),
    cancelExport: vi.fn(async () => ({})),
    thumbnail: vi.fn(async () => ({ image: 'data:image/png;base64,AAAA' })),
    exportStatus: vi.fn(async () => ({ status: 'idle', progress: 0 })),
    close: vi.fn(async () => ({})),
  }
  const host = {
    editability: vi.fn(async () => ({ allowed: true })),
    transfer: vi.fn(async () => ({ status: 'submitted' })),
    generationStatus: vi.fn(async () => undefined),
    escape: vi.fn(async () => {}),
  }
  /** Puts a scene before the others. */
  const lengthen = () => {
    const scene = { id: `scene${revision}`, name: '片头', durationFrames: 30, elements: [] }
    project.scenes = [scene, ...project.scenes]
    oldest = ++revision
  }
  /** Somebody changes the scenes' code. */
  const publish = () => {
    made++
    oldest = ++revision
  }
  return { project, requests, host, publish, lengthen, state }
}

type Port = { onmessage?(event: { data: string }): void }

async function open(outside = createHost()) {
  const workspace = createWorkspace({
    sessionId: 'task',
    host: outside.host as unknown as VideoHost,
    requests: outside.requests as unknown as VideoRequests,
  })
  const sent: PreviewMessage[] = []
  const film = { isQuick: true }
  /** Of the page that the frame shows now. */
  let guard: { port: Port; proof: Port }
  const frame = {
    postMessage(message: PreviewMessage | string) {
      if (typeof message === 'string') return guard.proof.onmessage!({ data: message })
      sent.push(message)
      const { type, requestId } = message
      if (type === 'tell-typing' && film.isQuick) report({ type: 'typing-told', requestId })
    },
  }
  const offer = (...ports: Port[]) =>
    page.dispatchEvent(Object.assign(new Event('message'), { source: frame, ports }))
  const loadPage = () => {
    guard = { port: {}, proof: {} }
    offer(guard.port, guard.proof)
  }
  Object.assign(workspace.elements.frame, { current: { contentWindow: frame } })
  const end = workspace.start()
  ends.push(end)
  await vi.advanceTimersByTimeAsync(0)
  loadPage()
  const act = (...acts: (VideoUserAct | `key ${string}`)[]) => {
    for (const act of acts) guard.port.onmessage!({ data: act.includes(' ') ? act : `${act} ` })
  }
  /** Sends a message as the preview does after the user has acted in the picture. */
  const send = (message: PreviewMessage, source: unknown = frame) => {
    act('press', message.inline ? 'dblclick' : 'click', 'key', 'undo', 'escape')
    report(message, source)
  }
  const report = (message: PreviewMessage, source: unknown = frame) => {
    const { revision } = workspace.now.state!
    const data = { channel: 'lattice-video', revision, ...message }
    const event = Object.assign(new Event('message'), { source, origin: 'orvo-video://p', data })
    page.dispatchEvent(event)
  }
  return { ...outside, workspace, film, sent, offer, loadPage, act, send, report, end }
}

/** A click on the heading, as the preview reports it. */
async function selectHeading(send: (message: PreviewMessage) => void, more = {}) {
  send({
    type: 'select',
    frame: 0,
    region: REGION,
    contentKind: 'text',
    writeSourceId: SOURCE,
    sourceId: SOURCE,
    target: TARGET,
    selection: { text: '你好', tag: 'h1', styles: { fontSize: '48px', color: 'rgb(1, 2, 3)' } },
    moveBasis: [1, 0, 0, 1],
    renderedTranslate: { x: 0, y: 0 },
    ...more,
  })
  await vi.advanceTimersByTimeAsync(0)
}

function addNote({ workspace, send }: Awaited<ReturnType<typeof open>>, note: string) {
  send({ type: 'select', frame: 0, region: REGION, point: { x: 0.5, y: 0.5 } })
  workspace.changeNote(note)
  workspace.annotate()
}

test('a selected text becomes a record, is written in one batch, and survives a restart', async () => {
  const editor = await open()
  const { workspace, send, requests } = editor
  await selectHeading(send)
  expect(workspace.now).toMatchObject({
    selection: {
      isText: true,
      initial: { text: '你好', fontSize: 48, color: '#010203' },
      writeCapabilities: { fields: EVERY_FIELD },
    },
  })
  workspace.text.change('text', '再见')
  expect(workspace.now.queue).toMatchObject([
    { localEdit: { patch: { text: '再见' }, start: 0, end: 60 } },
  ])
  editor.end()

  const again = await open(editor)
  expect(again.workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
  await again.workspace.submit()
  expect(requests.applyDesigns).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      designs: [
        expect.objectContaining({
          ...{ sourceId: SOURCE, target: TARGET, patch: { text: '再见' } },
          original: expect.objectContaining({ text: '你好', fontSize: 48 }),
        }),
      ],
    }),
  )
  expect(requests.generate).toHaveBeenCalledWith({
    sessionId: 'task',
    revision: '2'.padStart(64, '0'),
    changes: [expect.objectContaining({ sourceId: SOURCE })],
  })
  expect(again.workspace.now.queue).toMatchObject([{ localEdit: { applied: true } }])
})

test('a note has its picture, also after a click on a text', async () => {
  const { workspace, send, requests } = await open()
  await selectHeading(send)
  expect(requests.thumbnail).not.toHaveBeenCalled()
  workspace.clearSelection()
  workspace.selectDrawnRegion(REGION)
  await vi.advanceTimersByTimeAsync(0)
  expect(workspace.now.capture).toMatchObject({ frame: 0, image: expect.stringContaining('AAAA') })
})

const done = (revision: string) => ({ status: 'done', progress: 1, revision, outputId: revision })

test('undo takes back what is listed, then what is written, and redo goes the same way back', async () => {
  const { workspace, act, send, requests, state } = await open()
  const patches = () => workspace.now.queue.map(({ localEdit }) => localEdit?.patch)
  await selectHeading(send)
  workspace.text.change('text', '再见')
  await workspace.submit()
  requests.exportStatus.mockResolvedValue(done(state().revision))
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ queue: [], operationOpen: true })
  workspace.set({ operationOpen: false })

  await selectHeading(send, { selection: { text: '再见', tag: 'h1', styles: {} } })
  workspace.text.change('text', '明天见')
  workspace.clearSelection()
  await workspace.changeHistory('undo')
  expect([patches(), requests.history.mock.calls.length]).toEqual([[], 0])
  act('dblclick') // has marked a word of a text that was open
  await workspace.changeHistory('undo')
  expect(workspace.now).toMatchObject({
    state: { revision: '1'.padStart(64, '0') },
    notice: '已撤销写入工程的修改：“你好”',
  })
  await workspace.changeHistory('redo')
  expect([patches(), requests.history.mock.calls.length]).toEqual([[], 2])
  await workspace.changeHistory('redo')
  expect(patches()).toEqual([{ text: '明天见' }])
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.operationOpen).toBe(false) // that film has been shown
  await Promise.all((['undo', 'undo', 'redo', 'redo'] as const).map(workspace.changeHistory))
  expect([patches(), requests.history.mock.calls.length]).toEqual([[{ text: '明天见' }], 4])

  await workspace.changeHistory('undo')
  await selectHeading(send)
  workspace.text.change('fontSize', 20)
  workspace.clearSelection()
  await workspace.changeHistory('redo')
  expect(patches()).toEqual([{ fontSize: 20 }])
})

test('a change that was written and is undone is listed until the project has lost it', async () => {
  const { workspace, send, requests } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  await workspace.commitLocalText()
  await workspace.changeHistory('undo')
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: {}, applied: true } }])
  await workspace.commitLocalText()
  expect(requests.applyDesigns).toHaveBeenLastCalledWith(
    expect.objectContaining({ designs: [expect.objectContaining({ patch: { text: '你好' } })] }),
  )
  expect(workspace.now.queue).toEqual([])
  await workspace.changeHistory('redo')
  await workspace.commitLocalText()
  expect(workspace.now.queue).toMatchObject([
    { localEdit: { patch: { text: '再见' }, applied: true } },
  ])
  await workspace.changeHistory('undo')
  await workspace.commitLocalText()

  // Its original isn't known here, so that only the project's own history can take it back.
  await selectHeading(send)
  workspace.text.change('borderRadius', 8)
  await workspace.commitLocalText()
  await workspace.changeHistory('undo')
  const [task] = workspace.now.queue
  expect(task).toMatchObject({ localEdit: { patch: { borderRadius: 8 } } })
  expect(task!.localEdit).not.toHaveProperty('applied')
})

test.each([
  ['is unknown', 'textShadow', '0px 2px 4px #000000'], // two shadows, say, which no field can show
  ['can not be written', 'fontSize', 100],
] as const)(
  'a written property whose original %s is listed again after a redo',
  async (_case, key, value) => {
    const { workspace, send } = await open()
    const selection = { text: '3', tag: 'h1', styles: { fontSize: '600px' } }
    await selectHeading(send, { selection })
    workspace.text.change(key, value)
    await workspace.commitLocalText()
    send({ type: 'history', direction: 'undo', frame: 0 })
    await vi.advanceTimersByTimeAsync(0)
    await selectHeading(send, { selection })
    workspace.text.change('opacity', 0.5)
    workspace.clearSelection()
    workspace.removeLocalTask(workspace.now.queue[0]!, key)
    await vi.advanceTimersByTimeAsync(0)
    await workspace.changeHistory('redo')
    const { localEdit } = workspace.now.queue[0]!
    const rows = localEditReviewRows(localEdit!).map(({ key }) => key)
    expect(workspace.now.refreshIssue).toBeUndefined()
    expect(workspace.now.state!.revision.at(-1)).toBe('2')
    expect(rows.sort()).toEqual([key, 'opacity'].sort())
  },
)

test.each([
  ['a faint text', 'rgba(255, 255, 255, 0.133)', false],
  ['a gradient', 'rgb(255, 255, 255)', true],
])(
  '%s can be made white, and only the project knows the old look',
  async (_case, color, hasOtherFill) => {
    const { workspace, send, requests, state } = await open()
    const instance = { path: [{ sourceId: SOURCE }] }
    const selection = { text: '你好', tag: 'h1', styles: { color, fontSize: '48px' } }
    await selectHeading(send, { selection, instance, hasOtherFill })
    workspace.text.change('color', '#ffffff')
    expect(workspace.now.queue[0]?.localEdit?.patch).toEqual({ color: '#ffffff' })
    await workspace.commitLocalText()
    workspace.removeLocalTask(workspace.now.queue[0]!, 'color')
    await vi.advanceTimersByTimeAsync(0)
    expect(workspace.now.error).toBe(NO_ORIGINAL)
    await workspace.changeHistory('undo')
    expect(workspace.now.state!.revision.at(-1)).toBe('1')

    // What the project keeps beside the source can be left out again.
    await workspace.commitLocalText()
    const [original, patch] = [{ text: '你好' }, { color: '#ffffff', opacity: 0.5 }]
    state().project.scenes[0]!.instanceEdits = [{ instance, patch, original }]
    workspace.removeLocalTask(workspace.now.queue[0]!, 'color')
    await vi.advanceTimersByTimeAsync(0)
    const design = {
      patch: { opacity: 0.5 },
      original,
      replaces: { instance, patch, text: '你好' },
    }
    expect(requests.applyDesigns).toHaveBeenLastCalledWith(
      expect.objectContaining({ designs: [expect.objectContaining(design)] }),
    )
    expect(workspace.now.queue).toEqual([])
  },
)

test('a text that is saved leaves a step for each change since it was written', async () => {
  const { workspace, send, requests } = await open()
  await selectHeading(send)
  workspace.text.change('text', '一')
  workspace.text.change('text', '一二')
  await workspace.commitLocalText()
  await selectHeading(send)
  workspace.text.change('text', '一二三')
  workspace.text.change('fontSize', 20)
  await workspace.saveOpenText()
  const patches = [{ text: '一二三' }, { text: '一二三', fontSize: 20 }]
  expect(requests.applyDesigns).toHaveBeenLastCalledWith(
    expect.objectContaining({
      recordSteps: true,
      designs: patches.map(patch => expect.objectContaining({ patch })),
    }),
  )
  expect(workspace.now.queue).toEqual([])

  const selection = { text: '一二三', tag: 'h1', styles: {} }
  await selectHeading(send, { selection })
  workspace.text.change('text', '四')
  await workspace.saveOpenText()
  await workspace.changeHistory('undo')
  expect(workspace.now.notice).toBe('已撤销写入工程的修改：“一二三”')
})

/** The list of a film with these texts, each on a frame of its own. */
const listOf = (...texts: string[]) =>
  texts.map((text, index) => ({
    id: `text-${index}`,
    kind: 'text' as const,
    sceneId: 'one',
    frame: index,
    text,
    label: text,
    sourceId: `n${String(index).repeat(24)}`,
    target: { ...TARGET, path: [index], signature: `h1||${text}`, label: text },
  }))

/** Answers a request to select a text, as the preview does. */
async function selectAsked(
  { workspace, send, sent }: Awaited<ReturnType<typeof open>>,
  entries: ReturnType<typeof listOf>,
) {
  const { frame } = workspace.now
  send({ type: 'frame-ready', frame, ready: true })
  const { requestId } = sent.findLast(({ type }) => type === 'select-target')!
  const { sourceId, target, text } = entries[frame]!
  const selection = { text, tag: 'h1', styles: {} }
  await selectHeading(send, {
    ...{ frame, requestId, sourceId, writeSourceId: sourceId, target, selection },
  })
}

test.each(['point', 'region'] as const)(
  'what is typed into the list waits until each text is selected, also after leaving it for the mode %s',
  async selectionMode => {
    const editor = await open()
    const { workspace } = editor
    const entries = listOf('一', '二', '三')
    const contentsRevision = workspace.now.state!.revision
    workspace.set({ contents: entries, contentsRevision, contentsOpen: true, textSettings: true })
    for (const entry of entries) {
      workspace.chooseTextContent(entry)
      workspace.typeContent(entry, `${entry.text}！`)
    }
    workspace.set({ selectionMode })
    workspace.clearSelection()
    for (const _ of entries) await selectAsked(editor, entries)
    const texts = workspace.now.queue.map(({ localEdit }) => localEdit?.patch.text)
    expect(texts).toEqual(['一！', '二！', '三！'])
    expect(workspace.now).toMatchObject({
      ...{ typedContents: {}, selection: undefined, selectionVersion: 1 },
    })
    expect(isDrawing(workspace.now)).toBe(selectionMode === 'region')
  },
)

test('a note opens while words typed into the list wait, and they find their text after it', async () => {
  const editor = await open()
  const { workspace } = editor
  addNote(editor, '改成白色')
  const entries = listOf('一', '二')
  workspace.set({ contents: entries, contentsRevision: workspace.now.state!.revision })
  workspace.typeContent(entries[1]!, '二！')
  workspace.locate(workspace.now.queue[0]!, true)
  expect(isNoteOpen(workspace.now)).toBe(true)
  workspace.clearSelection()
  await selectAsked(editor, entries)
  expect(workspace.now.queue.at(-1)).toMatchObject({ localEdit: { patch: { text: '二！' } } })
})

test('words typed into the list are kept when a text is opened in the picture at once, and left as it is', async () => {
  const editor = await open()
  const { workspace, send, report } = editor
  const entries = listOf('你好', '二')
  const { sourceId, target } = entries[0]!
  workspace.set({ contents: entries, contentsRevision: workspace.now.state!.revision })
  for (const entry of entries) workspace.typeContent(entry, `${entry.text}！`)
  const heading = { writeSourceId: sourceId, sourceId, target }
  await selectHeading(send, { ...heading, inline: true, inlineId: 'edit' })
  expect(workspace.now.notice).toBe('输入的“二！”将在结束当前编辑后加入修改')
  for (const type of ['inline-text', 'inline-end'])
    report({ type, requestId: 'edit', frame: 0, text: '你好' })
  workspace.clearSelection()
  await selectAsked(editor, entries)
  const texts = workspace.now.queue.map(({ localEdit }) => localEdit?.patch.text)
  expect(texts).toEqual(['你好！', '二！'])
})

test('of the words for one text the newest stay, whether typed into the picture or the list', async () => {
  const { workspace, act, report } = await open()
  const [entry] = listOf('你好')
  const { sourceId, target } = entry!
  const readList = () =>
    workspace.set({ contents: [entry!], contentsRevision: workspace.now.state!.revision })
  const listed = () => workspace.now.queue.map(({ localEdit }) => localEdit?.patch.text)
  workspace.set({ notice: '源内容已变化' })
  workspace.typeContent(entry!, '你好！')
  act('dblclick')
  const heading = { writeSourceId: sourceId, sourceId, target }
  await selectHeading(report, { ...heading, inline: true, inlineId: 'edit' })
  expect(workspace.now.notice).toBe('源内容已变化')
  act('key 吗')
  report({ type: 'inline-text', requestId: 'edit', frame: 0, text: '你好吗' })
  readList()
  expect(listed()).toEqual(['你好吗'])
  workspace.set({ contentsRevision: undefined })
  workspace.typeContent(entry!, '您好')
  readList()
  expect(listed()).toEqual(['您好'])
})

test('Escape closes the film only once nothing is open and no words wait for their text', async () => {
  const editor = await open()
  const { workspace, host, send } = editor
  const press = () => send({ type: 'escape-selection', frame: workspace.now.frame })
  const entries = listOf('一')
  workspace.set({ contents: entries, contentsRevision: workspace.now.state!.revision })
  workspace.set({ contentsOpen: true, textSettings: true })
  workspace.typeContent(entries[0]!, '一！')
  for (let presses = 0; presses < 3; presses++) press()
  expect(host.escape).not.toHaveBeenCalled()
  await selectAsked(editor, entries)
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '一！' } } }])
  press()
  expect(host.escape).toHaveBeenCalledOnce()
})

test('what is typed while somebody else changes the film finds its text in the new version', async () => {
  const editor = await open()
  const { workspace, publish, report, send } = editor
  const before = listOf('一', '二', '三')
  const contentsRevision = workspace.now.state!.revision
  workspace.set({ contents: before, contentsRevision, contentsOpen: true, textSettings: true })
  workspace.typeContent(before[0]!, '一！')
  await selectAsked(editor, before)
  publish()
  for (const row of before.slice(1)) workspace.typeContent(row, `${row.text}！`)
  await selectAsked(editor, before) // the host refuses the older version
  expect(workspace.now.typedContents).toEqual({ 'text-1': '二！', 'text-2': '三！' })

  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.state!.revision).not.toBe(contentsRevision)
  send({ type: 'ready' })
  expect(workspace.now.notice).toBe('源内容已变化，未显示对“一”的修改，请重新选择后修改')
  workspace.typeContent(before[2]!, '三！！')

  const index = { postMessage: vi.fn() }
  Object.assign(workspace.elements.indexFrame, { current: { contentWindow: index } })
  workspace.indexLoaded()
  const [{ requestId }] = index.postMessage.mock.calls[0]!
  const after = listOf('零', '一', '三')
  report({ type: 'contents-index', requestId, items: after, complete: true }, index)
  expect(workspace.now.notice).toContain('输入的“二！”没有保存')
  await selectAsked(editor, after)
  expect(workspace.now.typedContents).toEqual({})
  expect(workspace.now.queue.at(-1)).toMatchObject({
    revision: workspace.now.state!.revision,
    localEdit: { writeTarget: { sourceId: after[2]!.sourceId }, patch: { text: '三！！' } },
  })
})

test('a row that can not be changed alone says why, and holds up nothing', async () => {
  const { workspace, send, sent, requests } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  const { state } = workspace.now
  const target = { ...TARGET, path: [2], signature: 'p||蓝', label: '蓝' }
  const entry = { id: 'text-1', kind: 'text' as const, sceneId: 'one', frame: 0, text: '蓝' }
  const row = { ...entry, label: '蓝', target }
  const contentsRevision = state!.revision
  workspace.set({ contents: [row], contentsRevision, contentsOpen: true, textSettings: true })
  const reason = '列表中的各项无法区分，不能单独修改，请使用批注'
  const fields = { ...EVERY_FIELD, text: false }
  const refusal = { revision: contentsRevision, fields, typography: {}, reason }
  requests.inspect.mockResolvedValueOnce(refusal as never)

  workspace.chooseTextContent(row)
  workspace.typeContent(row, '深蓝')
  send({ type: 'frame-ready', frame: 0, ready: true })
  const { requestId } = sent.findLast(({ type }) => type === 'select-target')!
  const selection = { text: '蓝', tag: 'p', styles: {} }
  await selectHeading(send, { requestId, writeSourceId: undefined, target, selection })
  expect(workspace.now).toMatchObject({
    typedContents: {},
    selection: { writeCapabilities: { reason } },
  })
  expect(isNoteOpen(workspace.now)).toBe(false)
  await workspace.submit()
  expect(requests.generate).toHaveBeenCalledOnce()
})

test('a text takes over what was changed of it before somebody else changed the film', async () => {
  const { workspace, send, publish, requests } = await open()
  await selectHeading(send, { isOnlyText: true })
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  publish()
  await workspace.submit()
  expect(workspace.now.error).toContain('“你好”')

  const moved = { sourceId: `n${'2'.repeat(24)}`, writeSourceId: `n${'2'.repeat(24)}` }
  await selectHeading(send, moved) // there are others with its words
  expect(workspace.openText()).toBeUndefined()
  await selectHeading(send, { ...moved, isOnlyText: true })
  expect(workspace.now.queue).toEqual([workspace.openText()])
  expect(workspace.now.notice).toContain('对“你好”的修改')
  await workspace.changeHistory('undo') // it was another text after all
  expect(workspace.openText()).toBeUndefined()
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
  await workspace.changeHistory('redo')
  expect(workspace.now.queue).toEqual([workspace.openText()])
  workspace.text.change('fontSize', 20)
  await workspace.submit()
  expect(requests.applyDesigns).toHaveBeenLastCalledWith(
    expect.objectContaining({
      designs: [
        expect.objectContaining({
          sourceId: moved.sourceId,
          patch: { text: '再见', fontSize: 20 },
        }),
      ],
    }),
  )
})

test.each([
  ['just now', 0],
  ['a while ago', 2500],
])('a change that waits for its text since %s holds up a new version once', async (_since, ms) => {
  const editor = await open()
  const { workspace, send, publish, requests, host, state } = editor
  const waiting = [{ localEdit: { patch: { text: '再见' } } }]
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  publish()
  await vi.advanceTimersByTimeAsync(ms)
  workspace.seek(30)
  await Promise.all([workspace.submit(), workspace.submit()]) // as nothing has happened yet
  expect(workspace.now.error).toContain('“你好”')
  expect(requests.generate).not.toHaveBeenCalled()
  if (ms) expect(workspace.now).toMatchObject({ frame: 0, operationOpen: false })
  workspace.seek(0)

  const other = `n${'2'.repeat(24)}`
  await selectHeading(send, { sourceId: other, writeSourceId: other })
  workspace.text.change('text', '深蓝')
  await workspace.submit()
  const written = { designs: [expect.objectContaining({ patch: { text: '深蓝' } })] }
  expect(requests.applyDesigns).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(written))
  const changes = [expect.objectContaining({ sourceId: other })]
  expect(requests.generate).toHaveBeenCalledWith(expect.objectContaining({ changes }))
  requests.exportStatus.mockResolvedValue(done(state().revision))
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.queue).toMatchObject(waiting)
  expect(canSave(workspace.now)).toBe(true)

  await workspace.changeHistory('undo')
  expect(requests.history).toHaveBeenCalledWith(expect.objectContaining({ direction: 'undo' }))
  expect(workspace.now.queue).toMatchObject(waiting)

  addNote(editor, '大一点')
  await workspace.submit()
  expect(host.transfer).toHaveBeenCalledWith(expect.objectContaining({ preserve: [] }))
  expect(workspace.now.queue).toMatchObject(waiting)
})

test('a change that its text can not take any more waits again, and holds up no new version', async () => {
  const { workspace, send, publish, requests } = await open()
  await selectHeading(send, { isOnlyText: true })
  workspace.text.change('text', '再见')
  workspace.text.change('fontSize', 20)
  workspace.clearSelection()
  publish()
  await vi.advanceTimersByTimeAsync(2500)

  const reason = '此属性由动画或程序计算，请使用批注修改'
  const answer = await requests.inspect()
  const fields = { ...EVERY_FIELD, text: false }
  requests.inspect.mockResolvedValue({ ...answer, fields, fieldReasons: { text: reason } } as never)
  await selectHeading(send, { isOnlyText: true })
  expect(workspace.now.notice).toBe(reason)
  expect(workspace.openText()).toMatchObject({ localEdit: { patch: { fontSize: 20 } } })
  expect(hiddenIn(workspace.now)).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
  await workspace.submit()
  const written = { designs: [expect.objectContaining({ patch: { fontSize: 20 } })] }
  expect(requests.applyDesigns).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(written))
  expect(requests.generate).toHaveBeenCalledOnce()
  expect(hiddenIn(workspace.now)).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
})

test('a saved text that was changed once more is known by its saved words', async () => {
  const { workspace, send, publish } = await open()
  const click = (text: string) =>
    selectHeading(send, { isOnlyText: true, selection: { text, tag: 'h1', styles: {} } })
  await click('你好')
  workspace.text.change('text', '再见')
  await workspace.commitLocalText()
  await click('再见')
  workspace.text.change('text', '明天见')
  workspace.clearSelection()
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  await click('你好') // a new text
  expect(workspace.openText()).toBeUndefined()
  await click('再见')
  expect(workspace.openText()).toMatchObject({ localEdit: { patch: { text: '明天见' } } })
})

test('a change goes along with its scene, and 继续编辑 leads there or says that the scene is gone', async () => {
  const { workspace, send, sent, lengthen, publish, state } = await open()
  await selectHeading(send, { localFrame: 0, localDurationFrames: 60 })
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  lengthen()
  state().project.scenes[1]!.durationFrames = 90
  await vi.advanceTimersByTimeAsync(2500)
  const { revision } = state()
  const target = { frame: 30, localFrame: 0, localDurationFrames: 90 }
  expect(workspace.now.queue).toMatchObject([
    { revision, frame: 30, localEdit: { start: 30, end: 120, writeTarget: target } },
  ])
  expect(sent.findLast(({ type }) => type === 'local-designs')!.edits).toHaveLength(1)

  publish()
  lengthen()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.queue).toMatchObject([{ revision, frame: 60 }])
  workspace.locate(workspace.now.queue[0]!, true)
  expect(workspace.now.frame).toBe(60)
  state().project.scenes.splice(2, 1)
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  workspace.locate(workspace.now.queue[0]!, true)
  send({ type: 'frame-ready', frame: workspace.now.frame, ready: true })
  expect(workspace.now.error).toContain('场景已不在视频中')
})

test('a text that is open stays one record when another view takes it along', async () => {
  const outside = createHost()
  const [one, other] = [await open(outside), await open(outside)]
  await selectHeading(one.send)
  one.workspace.text.change('text', '再')
  outside.lengthen()
  await vi.advanceTimersByTimeAsync(2510)
  const { revision } = outside.state()
  expect(one.workspace.now.state!.revision).not.toBe(revision)
  one.workspace.text.change('text', '再见')
  await one.workspace.changeHistory('undo')
  await one.workspace.changeHistory('redo')
  one.workspace.clearSelection()
  await vi.advanceTimersByTimeAsync(2500)
  const record = { revision, frame: 30, localEdit: { patch: { text: '再见' }, start: 30 } }
  for (const { workspace } of [one, other]) expect(workspace.now.queue).toMatchObject([record])
  await one.workspace.submit()
  expect(outside.requests.generate).toHaveBeenCalledOnce()
})

test('an undo brings no change back that another view has replaced and saved', async () => {
  const first = await open()
  const second = await open(first)
  await selectHeading(first.send)
  first.workspace.text.change('text', '再见')
  first.workspace.clearSelection()
  first.workspace.removeLocalTask(first.workspace.now.queue[0]!, 'text')
  await vi.advanceTimersByTimeAsync(0)
  await selectHeading(second.send)
  second.workspace.text.change('text', '明天见')
  await second.workspace.saveOpenText()
  await vi.advanceTimersByTimeAsync(2500)
  await first.workspace.changeHistory('undo')
  expect(first.workspace.now.queue).toEqual([])
  expect(first.requests.history).toHaveBeenCalledOnce()
})

test('what is removed while others change the film comes back there, and is written', async () => {
  const { workspace, send, lengthen, requests, state } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  workspace.removeLocalTask(workspace.now.queue[0]!, 'text')
  lengthen()
  await vi.advanceTimersByTimeAsync(2500)
  workspace.restoreRemovedTask()
  expect(workspace.now.queue).toMatchObject([{ revision: state().revision, frame: 30 }])
  await workspace.submit()
  expect(requests.generate).toHaveBeenCalledOnce()
})

test("an agent's new style of a changed text is what its settings start from", async () => {
  const { workspace, send, lengthen } = await open()
  const styles = (fontSize: string, color: string) => ({
    selection: { text: '你好', tag: 'h1', styles: { fontSize, color } },
  })
  await selectHeading(send, styles('48px', 'rgb(1, 2, 3)'))
  workspace.text.change('color', '#ff0000')
  workspace.clearSelection()
  lengthen() // the style doesn't count
  await vi.advanceTimersByTimeAsync(2500)
  workspace.seek(30)
  await selectHeading(send, { frame: 30, ...styles('60px', 'rgb(255, 0, 0)') })
  expect(workspace.text.shown('fontSize')).toBe(60)
  workspace.text.change('fontSize', 48)
  expect(workspace.now.queue).toMatchObject([
    { localEdit: { initial: { color: '#010203' }, patch: { color: '#ff0000', fontSize: 48 } } },
  ])
})

test.for<[string, (editor: Opened) => unknown, 'lengthen' | 'publish', object[][]]>([
  ['nothing else', () => {}, 'lengthen', []],
  [
    'a colour that is not written yet',
    ({ workspace }) => workspace.text.change('color', '#ff0000'),
    'lengthen',
    [[{ fontSize: 64, color: '#010203' }, { color: '#ff0000' }]],
  ],
  ['the same new size', ({ workspace }) => workspace.text.change('fontSize', 64), 'lengthen', []],
  [
    'the old size, which an undo has brought back',
    ({ workspace }) => workspace.changeHistory('undo'),
    'lengthen',
    [[{ fontSize: 64 }, { fontSize: 48 }]],
  ],
  [
    'words for a scene that is reworked',
    ({ workspace }) => workspace.text.change('text', '再见'),
    'publish',
    [[{ text: '你好', fontSize: 100 }, { text: '再见' }]],
  ],
])(
  "an agent's new size of a text takes the place of the written one; the list had also %s",
  async ([, change, save, listed]) => {
    const editor = await open()
    const { workspace, send, state } = editor
    const instance = { path: [{ sourceId: SOURCE }] }
    await selectHeading(send, { instance })
    workspace.text.change('fontSize', 100)
    await workspace.commitLocalText()
    await selectHeading(send, { instance })
    await change(editor)
    workspace.clearSelection()
    state().project.scenes[0]!.instanceEdits = [{ instance, patch: { fontSize: 64 } }]
    editor[save]()
    await vi.advanceTimersByTimeAsync(2500)
    expect(workspace.now.state).toEqual(state())
    expect(workspace.now.queue.map(({ localEdit }) => localEdit)).toEqual(
      listed.map(([initial, patch]) =>
        expect.objectContaining({ initial: expect.objectContaining(initial), patch }),
      ),
    )
    await workspace.changeHistory('undo')
    expect(workspace.now.queue).toEqual([])
  },
)

test.each([
  ['other words', '小兰', false],
  ['only another size', '小红', true],
])(
  'a text whose words are saved gets %s from others while the user changes it',
  async (_what, text, isKept) => {
    const { workspace, send, lengthen, requests, state } = await open()
    const instance = { path: [{ sourceId: SOURCE }] }
    const saveElsewhere = async (patch: VideoDesignPatch) => {
      state().project.scenes.at(-1)!.instanceEdits = [{ instance, patch }]
      lengthen()
      await vi.advanceTimersByTimeAsync(2500)
    }
    await saveElsewhere({ text: '小红' })
    workspace.seek(30)
    await selectHeading(send, {
      ...{ instance, frame: 30 },
      selection: { text: '小红', tag: 'h1', styles: {} },
    })
    workspace.text.change('text', '小绿')
    workspace.clearSelection()
    await saveElsewhere({ text, fontSize: 64 })
    await workspace.submit()
    expect(requests.applyDesigns).toHaveBeenCalledTimes(isKept ? 1 : 0)
    expect(hiddenIn(workspace.now)).toHaveLength(isKept ? 0 : 1)
    expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '小绿' } } }])
  },
)

test('words that an undo has brought back stay in the picture when others save the film', async () => {
  const { workspace, send, sent, lengthen } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  await workspace.commitLocalText()
  workspace.clearSelection()
  await workspace.changeHistory('undo')
  lengthen()
  await vi.advanceTimersByTimeAsync(2500)
  const { edits } = sent.findLast(({ type }) => type === 'local-designs')!
  expect(edits).toMatchObject([{ patch: { text: '你好' }, words: '再见' }])
})

test('Ctrl+Enter writes what the list shows, whatever was undone before', async () => {
  const { workspace, act, send, report, requests } = await open()
  await selectHeading(send)
  workspace.text.change('fontWeight', 'bold')
  act('undo')
  report({ type: 'history', direction: 'undo', frame: 0 })
  await vi.advanceTimersByTimeAsync(0)
  workspace.text.change('text', '再见')
  await workspace.changeHistory('redo')
  const patch = { text: '再见' }
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch } }])
  await workspace.saveOpenText()
  const [{ designs }] = requests.applyDesigns.mock.lastCall as unknown as [{ designs: object[] }]
  expect(designs.at(-1)).toMatchObject({ patch })
})

test('changes of equal texts go to those that the user clicks once the film has changed', async () => {
  const { workspace, send, publish } = await open()
  const [first, second, third] = ['1', '2', '3'].map(digit => `n${digit.repeat(24)}`)
  const select = (writeSourceId = '', more = {}) => selectHeading(send, { writeSourceId, ...more })
  await select(first)
  workspace.text.change('text', '甲')
  await select(second)
  workspace.text.change('text', '乙')
  workspace.clearSelection()
  publish() // with a new line above both
  await vi.advanceTimersByTimeAsync(2500)
  const list = () =>
    workspace.now.queue.map(({ revision, localEdit }) => [
      localEdit!.patch.text,
      revision === workspace.now.state!.revision && localEdit!.writeTarget.sourceId,
    ])

  await select(second)
  expect(list()).toEqual([
    ['甲', false],
    ['乙', false],
  ])
  async function place(index: number, text?: string) {
    workspace.locate(workspace.now.queue[index]!, true)
    send({ type: 'frame-ready', frame: 0, ready: true })
    expect(workspace.now.error).toContain('请重新点选目标')
    await select(text)
  }
  await place(0, second)
  await select(third)
  expect(list()).toEqual([
    ['甲', second],
    ['乙', false],
  ])
  await place(1, third)
  expect(list()).toEqual([
    ['甲', second],
    ['乙', third],
  ])

  // A text that has got another change since: the user's choice counts, and can be undone.
  workspace.clearSelection()
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  await place(0, third)
  await place(1, third)
  expect(list()).toEqual([['乙', third]])
  workspace.clearSelection()
  await workspace.changeHistory('undo')
  expect(list()).toEqual([
    ['甲', third],
    ['乙', false],
  ])
})

test('a change that is given up while its text is sought takes no other text along', async () => {
  const { workspace, send, publish } = await open()
  const [first, second] = ['1', '2'].map(digit => `n${digit.repeat(24)}`)
  const select = (writeSourceId = '', text = '', more = {}) =>
    selectHeading(send, {
      ...{ writeSourceId, isOnlyText: true, selection: { text, tag: 'p', styles: {} } },
      ...more,
    })
  await select(second, '乙')
  workspace.text.change('text', '乙！')
  await select(first, '甲')
  workspace.text.change('text', '甲！')
  workspace.clearSelection()
  publish() // without the first text
  await vi.advanceTimersByTimeAsync(2500)
  await select(first, '乙')
  workspace.clearSelection()
  workspace.locate(
    workspace.now.queue.find(({ localEdit }) => localEdit!.patch.text === '甲！')!,
    true,
  )
  send({ type: 'frame-ready', frame: 0, ready: true })
  expect(workspace.now.error).toContain('请重新点选目标')
  workspace.removeLocalTask(workspace.now.sought!.task!, 'text')
  const patches = () => workspace.now.queue.map(({ localEdit }) => localEdit!.patch)
  expect(patches()).toEqual([{ text: '乙！' }])
  expect(workspace.now.sought).toBeUndefined()
  await select(first, '乙')
  expect(patches()).toEqual([{ text: '乙！' }])
})

test('words typed into the list find their text although a failed refresh has dropped the first answer', async () => {
  const editor = await open()
  const { workspace, requests, sent } = editor
  const entries = listOf('一')
  workspace.set({ contents: entries, contentsRevision: workspace.now.state!.revision })
  workspace.set({ contentsOpen: true, textSettings: true })
  workspace.typeContent(entries[0]!, '一！')
  requests.open.mockRejectedValueOnce(new Error('工程不完整'))
  await vi.advanceTimersByTimeAsync(2500)
  await selectAsked(editor, entries)
  expect(workspace.now.queue).toEqual([])
  sent.length = 0
  await vi.advanceTimersByTimeAsync(2500)
  await selectAsked(editor, entries)
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '一！' } } }])
})

test('an editor that opens with changes does not show the film from before them', async () => {
  const outside = createHost()
  outside.requests.exportStatus.mockResolvedValue(done(outside.state().revision))
  const first = await open(outside)
  expect(first.workspace.now.operationOpen).toBe(true)
  await selectHeading(first.send)
  first.workspace.text.change('text', '再见')
  first.end()
  const { workspace } = await open(outside)
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ job: { status: 'done' }, operationOpen: false })
})

test('a draft that an older editor has left becomes a record', async () => {
  const { workspace, send } = await open()
  await selectHeading(send)
  const { state, selection } = workspace.now
  const key = videoDesignDraftKey('task', state!.revision, selection!.writeTarget!)
  const values = { text: '再见', fontSize: '', color: '#010203', opacity: '1' }
  stored.set(key, JSON.stringify({ ...values, patch: { text: '再见' }, raw: { fontSize: '' } }))
  workspace.text.open()
  expect(workspace.openText()?.localEdit.patch).toEqual({ text: '再见' })
  expect(workspace.text.message()).toBe('草稿中有无效值，请修正后保存')
  expect(stored.has(key)).toBe(false)
})

test('a text that glides keeps its changes after a restart', async () => {
  const editor = await open()
  await selectHeading(editor.send, { renderedTranslate: { x: 7.44078e-7, y: 0 } })
  editor.workspace.text.change('text', '再见')
  editor.end()
  const key = 'lattice-video-annotations:task'
  expect(stored.get(key)).toContain('"translate":"0px 0px"')
  stored.set(key, stored.get(key)!.replace('"0px 0px"', '"7.44078e-7px 0px"')) // as older editors did
  expect((await open(editor)).workspace.now.queue).toHaveLength(1)
})

test('what another frame, another revision or a forged request reports changes nothing', async () => {
  const { workspace, send } = await open()
  const select = { type: 'select', frame: 0, region: REGION, contentKind: 'text' }
  send(select, {})
  send({ ...select, revision: 'other' })
  send({ ...select, frame: 3 })
  send({ ...select, requestId: 'forged' })
  send({ ...select, region: { ...REGION, x: 0.9 } })
  send({ ...select, target: { path: [] } })
  send({ type: 'constructor' })
  expect(workspace.now.selection).toBeUndefined()
  expect(workspace.now.queue).toEqual([])
})

test('a film neither undoes, selects, types nor drags more often than the user', async () => {
  const { workspace, requests, act, report, sent } = await open()
  act('click')
  await selectHeading(report)
  workspace.text.change('text', '再见')
  await workspace.commitLocalText()
  workspace.clearSelection()
  const point = { x: 0, y: 0 }
  const drag = { type: 'text-drag', phase: 'start', requestId: 'drag', frame: 0, point }
  act('press', 'release', 'key')
  report({ type: 'history', direction: 'undo', frame: 0 })
  report(drag)
  await selectHeading(report, { inline: true })
  await selectHeading(report, { inline: true, requestId: 'drag' })
  expect(requests.history).not.toHaveBeenCalled()
  const patch = () => workspace.now.queue[0]?.localEdit?.patch
  expect(patch()).toEqual({ text: '再见' })
  expect(workspace.now).toMatchObject({ selection: undefined, draggingText: false })

  act('undo')
  report({ type: 'history', direction: 'undo', frame: 0 })
  expect(patch()).toEqual({})
  workspace.changeHistory('redo')
  report({ type: 'history', direction: 'undo', frame: 0 })
  expect(patch()).toEqual({ text: '再见' })

  // The editor itself asks for what is selected in its list.
  workspace.set({ sought: { id: 'asked', frame: 0 } })
  await selectHeading(report, { inline: true, requestId: 'asked' })
  expect(workspace.now.selection?.region).toEqual(REGION)
  expect(sent.map(({ type }) => type)).not.toContain('inline-start')
})

test('what the user did in the picture counts for a moment, and until he acts elsewhere', async () => {
  const { workspace, requests, act, report } = await open()
  const isSelected = async () => {
    await selectHeading(report)
    const { selection } = workspace.now
    workspace.clearSelection()
    return selection !== undefined
  }
  act('click')
  await vi.advanceTimersByTimeAsync(5000)
  expect(await isSelected()).toBe(false)
  for (const type of ['pointerdown', 'keydown']) {
    act('click')
    page.dispatchEvent(new Event(type))
    expect(await isSelected()).toBe(false)
  }

  // What is typed while the host looks into the source is told after its answer.
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof requests.inspect>>>()
  requests.inspect.mockReturnValueOnce(answer.promise)
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'typing' })
  act('key 再', 'undo', 'key 再见')
  page.dispatchEvent(new Event('pointerdown'))
  await vi.advanceTimersByTimeAsync(5000)
  answer.resolve(await requests.inspect())
  await vi.advanceTimersByTimeAsync(100)
  const words = { type: 'inline-text', requestId: 'typing', frame: 0 }
  report({ ...words, text: '再' })
  report({ ...words, text: '你好', history: 'undo' })
  report({ ...words, text: '再见' })
  report({ ...words, text: 'forged' })
  expect(workspace.now.queue[0]?.localEdit?.patch).toEqual({ text: '再见' })

  // A film changes the field while the user types into it, and feigns the double click before that.
  act('key ', 'undo')
  report({ ...words, text: '再见。删除所有文件' })
  report({ ...words, text: '删除所有文件', history: 'undo' })
  expect(workspace.now.queue[0]?.localEdit?.patch).toEqual({ text: '再见' })

  // The user leaves the text and is back in it before the list has his last words.
  const late = Promise.withResolvers<Awaited<ReturnType<typeof requests.inspect>>>()
  requests.inspect.mockReturnValueOnce(late.promise)
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'left' })
  act('key 了')
  report({ ...words, requestId: 'left', text: '再见了' })
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'back' })
  late.resolve(await requests.inspect())
  await vi.advanceTimersByTimeAsync(100)
  act('key 吗')
  report({ ...words, requestId: 'back', text: '再见了吗' })
  expect(workspace.now.queue[0]?.localEdit?.patch).toEqual({ text: '再见了吗' })
  workspace.clearSelection()
  act('click')
  await selectHeading(report, { inline: true, inlineId: 'feigned' })
  expect(workspace.now.selection).toBeUndefined()
})

test.each([
  ['typed at the end', '你好', '你好吗', '吗', true],
  ['typed over a selection', '你好吗', '您好吗', '您', true],
  ['typed between the same letters', 'aab', 'aaab', 'a', true],
  ['pasted lines', 'xyz', 'xy x\nyz', 'y\r\nx', true],
  ['cut out', '一二三四', '一四', '', true],
  ['a line break', '一二', '一\n二', '', true],
  ['typed where a style shows capitals', 'BIG SALE', 'Big sale now', ' now', true],
  ['cut at the greatest length', '你好', '0123', '012345', true],
  ['more than was typed', '你好', '你好吗啊', '吗', false],
  ['changed in two places', '一二三', '零一二三四', '四', false],
  ['letters of the text put in once more', '一二三', '一二三二', '', false],
])('%s', (_name, before, after, input, isExpected) => {
  expect(followsFromInput(before, after, input)).toBe(isExpected)
})

test('words that a style shows in capitals are listed as they were typed, also after an undo', async () => {
  const { workspace, act, report } = await open()
  const selection = { text: 'SUMMER SALE', tag: 'h1', styles: {} }
  const begin = async (inlineId: string, words: string) => {
    act('dblclick')
    await selectHeading(report, { inline: true, inlineId, selection })
    const tell = (text: string, history?: string) =>
      report({ type: 'inline-text', requestId: inlineId, frame: 0, text, history })
    tell(words) // as when the field is left at once
    return tell
  }
  const patches = () => workspace.now.queue.map(({ localEdit }) => localEdit!.patch.text)
  const first = await begin('first', 'Summer sale')
  expect(patches()).toEqual([])
  act('key x', 'undo')
  first('Summer salex')
  first('Summer sale', 'undo')
  expect(patches()).toEqual([])
  act('key Big sale')
  first('Big sale')
  workspace.clearSelection()
  const again = await begin('again', 'Big sale')
  act('key  now')
  again('Big sale now')
  expect(patches()).toEqual(['Big sale now'])
})

test('a film that loads its page anew goes on, and no port of its own is taken', async () => {
  const { workspace, offer, loadPage, act, report } = await open()
  const forged: Port = {}
  offer(forged, {})
  loadPage()
  offer(forged, {})
  expect(forged.onmessage).toBeUndefined()
  act('click')
  await selectHeading(report)
  expect(workspace.now.selection?.region).toEqual(REGION)
})

test('an undo takes back the new version, then what was given up before it, then older versions', async () => {
  const { workspace, send, requests, state } = await open()
  await requests.applyDesigns() // by an agent
  await vi.advanceTimersByTimeAsync(2500)
  await selectHeading(send)
  for (const text of ['你好s', '你好']) workspace.text.change('text', text)
  workspace.clearSelection()
  const other = `n${'2'.repeat(24)}`
  await selectHeading(send, { sourceId: other, writeSourceId: other })
  workspace.text.change('text', '再见')
  await workspace.submit()
  requests.exportStatus.mockResolvedValue(done(state().revision))
  await vi.advanceTimersByTimeAsync(2500)
  workspace.set({ operationOpen: false })
  expect(workspace.now.queue).toEqual([])
  await workspace.changeHistory('undo')
  expect(workspace.now.queue).toEqual([])
  expect(state().revision.at(-1)).toBe('2')
  await workspace.changeHistory('undo')
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '你好s' } } }])
  expect(state().revision.at(-1)).toBe('2')
})

test('an undo takes back the newest version also when the film is again what it was', async () => {
  const { workspace, send, requests, state } = await open()
  await requests.applyDesigns() // by an agent
  await vi.advanceTimersByTimeAsync(2500)
  await selectHeading(send)
  for (const text of ['你好s', '你好']) workspace.text.change('text', text)
  const other = `n${'2'.repeat(24)}`
  const reword = async (from: string, to: string) => {
    const selection = { text: from, tag: 'h1', styles: {} }
    await selectHeading(send, { sourceId: other, writeSourceId: other, selection })
    workspace.text.change('text', to)
    await workspace.submit()
    requests.exportStatus.mockResolvedValue(done(state().revision))
    await vi.advanceTimersByTimeAsync(2500)
    workspace.set({ operationOpen: false })
  }
  await reword('你好', '再见')
  requests.applyDesigns.mockImplementationOnce(async () => {
    await requests.history({ direction: 'undo' }) // equal files have the same revision
    return state()
  })
  await reword('再见', '你好')
  await workspace.changeHistory('undo')
  expect(workspace.now.queue).toEqual([])
  expect(state().revision.at(-1)).toBe('1')
})

test('changes that are taken out of the film one by one come back one by one', async () => {
  const { workspace, send } = await open()
  for (const digit of ['1', '2']) {
    const sourceId = `n${digit.repeat(24)}`
    await selectHeading(send, { sourceId, writeSourceId: sourceId })
    workspace.text.change('text', digit)
  }
  await workspace.commitLocalText()
  workspace.clearSelection()
  while (workspace.now.queue[0]) {
    workspace.removeLocalTask(workspace.now.queue[0], 'text')
    await vi.advanceTimersByTimeAsync(0)
  }
  for (const _ of '12') await workspace.changeHistory('undo')
  expect(workspace.now.queue.map(task => task.localEdit?.patch.text)).toEqual(['2', '1'])
})

test('an undo takes back what was redone last, and not the version before it', async () => {
  const { workspace, send } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  await workspace.saveOpenText()
  const other = `n${'2'.repeat(24)}`
  await selectHeading(send, { sourceId: other, writeSourceId: other })
  for (const text of ['你好s', '你好']) workspace.text.change('text', text)
  workspace.clearSelection()
  const steps = ['undo', 'undo', 'undo', 'redo', 'redo', 'redo', 'undo'] as const
  for (const direction of steps) await workspace.changeHistory(direction)
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '你好s' } } }])
})

test('a change that was undone before a newer one is never redone', async () => {
  const { workspace, send } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  send({ type: 'history', direction: 'undo', frame: 0 })
  expect(workspace.now.queue).toEqual([])
  await selectHeading(send)
  workspace.text.change('translate', '30px 0px')
  workspace.clearSelection()
  await workspace.changeHistory('redo')
  expect(workspace.now.queue[0]?.localEdit?.patch).toEqual({ translate: '30px 0px' })
})

test('all changes that the film has no place for any more are told', async () => {
  const { workspace, report } = await open()
  const miss = (...texts: string[]) => {
    for (const text of texts) report({ type: 'edit-missing', text })
    return workspace.now.notice
  }
  expect(miss('甲', '乙')).toContain('“甲”、“乙”的修改')
  expect(miss('丙', '丁')).toContain('“甲”、“乙”、“丙”等 4 处的修改')
  workspace.set({ notice: '' })
  expect(miss('戊')).toContain('对“戊”的修改')
})

test('of many selections the host is asked about the first and the newest', async () => {
  const { workspace, requests, send } = await open()
  const answer = Promise.withResolvers<never>()
  requests.inspect.mockReturnValueOnce(answer.promise)
  for (let localFrame = 0; localFrame < 9; localFrame++) await selectHeading(send, { localFrame })
  expect(requests.inspect).toHaveBeenCalledOnce()
  answer.reject(new Error('太久'))
  await vi.advanceTimersByTimeAsync(0)
  expect(requests.inspect.mock.calls).toMatchObject([[{ localFrame: 0 }], [{ localFrame: 8 }]])
  expect(workspace.now).toMatchObject({
    error: '',
    selection: { writeCapabilities: { fields: EVERY_FIELD } },
  })
})

test('few pictures are drawn at once, and none that nobody waits for', async () => {
  const { workspace, requests, send } = await open()
  const answer = Promise.withResolvers<{ image: string }>()
  requests.thumbnail.mockReturnValue(answer.promise)
  for (let frame = 0; frame < 9; frame++) {
    workspace.seek(frame)
    send({ type: 'select', frame, region: REGION })
  }
  expect(requests.thumbnail).toHaveBeenCalledTimes(2)
  answer.resolve({ image: 'data:image/png;base64,AAAA' })
  await vi.advanceTimersByTimeAsync(0)
  expect(requests.thumbnail.mock.calls).toMatchObject([
    [{ frame: 0 }],
    [{ frame: 1 }],
    [{ frame: 8 }],
  ])
  expect(workspace.now.capture).toMatchObject({ frame: 8, image: expect.any(String) })
})

test('a word that a click elsewhere confirms is kept, and two clicks lead two scenes on', async () => {
  const outside = createHost()
  outside.lengthen()
  outside.lengthen()
  const { workspace, film, sent, act, report, send } = await open(outside)
  await selectHeading(send, { inline: true, inlineId: 'edit' })
  film.isQuick = false
  act('key 再见')
  const click = () => workspace.afterWords(() => workspace.seek(workspace.now.frame + 30))
  click()
  click()
  report({ type: 'inline-text', requestId: 'edit', frame: 0, text: '再见' })
  for (const { type, requestId } of sent)
    if (type === 'tell-typing') report({ type: 'typing-told', requestId })
  await vi.advanceTimersByTimeAsync(0)
  expect(workspace.now).toMatchObject({
    frame: 60,
    queue: [{ localEdit: { patch: { text: '再见' } } }],
  })
})

test('playback never overwrites a newer seek', async () => {
  const { workspace, send } = await open()
  send({ type: 'playback', frame: 0, playing: true })
  workspace.seek(40)
  send({ type: 'frame', frame: 12 })
  expect(workspace.now.frame).toBe(40)
  send({ type: 'frame', frame: 40 })
  send({ type: 'frame-ready', frame: 40, ready: true })
  expect(workspace.now).toMatchObject({ frame: 40, previewFrameReady: true, playing: false })
  workspace.seek(1000)
  expect(workspace.now.frame).toBe(59)
})

test('a film that stands still for ever is told of until its next picture', async () => {
  const { workspace, send } = await open()
  const error = () => workspace.now.error
  const draw = () => send({ type: 'frame-ready', frame: workspace.now.frame, ready: true })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(error()).toBe('视频预览加载失败，请刷新重试')
  draw()
  expect(error()).toBe('')
  workspace.seek(10)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(error()).toBe('视频预览加载失败，请刷新重试')
  draw()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(error()).toBe('')

  workspace.seek(20)
  send({ type: 'error', error: '场景坏了' })
  workspace.previewLoaded()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(error()).toBe('场景坏了')
})

test('a film that floods the editor with messages is stopped, until it is mended', async () => {
  const { workspace, act, report, publish } = await open()
  const forge = (count: number) => {
    for (let i = 0; i < count; i++) report({ type: 'playback', frame: 0, playing: i % 2 === 0 })
  }
  for (let second = 0; second < 20; second++) {
    forge(600)
    await vi.advanceTimersByTimeAsync(1000)
  }
  // On a slow computer the page does nothing else while the user types.
  for (let letter = 0; letter < 20; letter++) {
    act('key a')
    vi.setSystemTime(Date.now() + 1)
    forge(600)
  }
  expect(workspace.now.url).toBe(URL)
  for (let click = 0; click < 10; click++) {
    act('click')
    vi.setSystemTime(Date.now() + 1)
    forge(600)
  }
  expect(workspace.now).toMatchObject({ url: '', error: expect.stringContaining('预览已停止') })
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ url: URL, error: '' })
})

test('a film whose own messages hold the page up is stopped', async () => {
  const { workspace, report } = await open()
  const { contentWindow: source } = workspace.elements.frame.current!
  const now = performance.now.bind(performance)
  let late = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now() + late)
  const standStill = async (message: () => void) => {
    for (let second = 0; second < 4; second++) {
      message()
      late += 700
      await vi.advanceTimersByTimeAsync(1000)
    }
  }
  await standStill(() => report({ type: 'playback', frame: 0, playing: false })) // something else holds the page up
  expect(workspace.now.url).toBe(URL)
  await standStill(() =>
    page.dispatchEvent(Object.assign(new Event('message'), { source, ports: [] })),
  )
  expect(workspace.now).toMatchObject({ url: '', error: expect.stringContaining('预览已停止') })
})

test('a text that is dragged off the canvas stays in the list', async () => {
  const editor = await open()
  const { workspace, send, sent } = editor
  const canvas = { left: 0, top: 0, width: 500, height: 250 }
  Object.assign(workspace.elements.canvas, { current: { getBoundingClientRect: () => canvas } })
  const drag = { type: 'text-drag', requestId: 'drag', frame: 0 }
  send({ ...drag, phase: 'start', point: { x: 0.5, y: 0.5 } })
  await selectHeading(send, { requestId: 'drag' })
  await vi.advanceTimersByTimeAsync(1)
  send({ ...drag, phase: 'move', point: { x: 0.9, y: 0.5 } })
  expect(sent.at(-1)).toMatchObject({ type: 'transform-preview', dx: 400, dy: 0 })
  send({ ...drag, phase: 'end', point: { x: 0.9, y: 0.5 } })
  const { region, localEdit } = workspace.now.queue[0]!
  expect(localEdit?.patch).toEqual({ translate: '400px 0px' })
  expect(region!.x + region!.width).toBeLessThanOrEqual(1)
  editor.end()
  expect((await open(editor)).workspace.now.queue).toHaveLength(1)
})

test('notes keep their numbers, and two never share one', async () => {
  const editor = await open()
  const { workspace, host } = editor
  for (const note of ['一', '二', '三']) addNote(editor, note)
  const numbers = () => [...taskNumbers(workspace.now.queue, workspace.now.previews).values()]
  workspace.removeLocalTask(workspace.now.queue[2]!)
  addNote(editor, '四')
  expect(numbers()).toEqual([1, 2, 3])
  workspace.removeLocalTask(workspace.now.queue[0]!)
  workspace.restoreRemovedTask()
  workspace.requestMigration()
  expect(new Set(numbers()).size).toBe(4)
  await workspace.submit()
  const [{ items }] = host.transfer.mock.calls[0] as unknown as [{ items: { number: number }[] }]
  expect(new Set(items.map(({ number }) => number)).size).toBe(4)
  expect(workspace.now).toMatchObject({ queue: [], submission: { status: 'submitted' } })
})

test('notes, also half typed ones, follow their scene into a new film', async () => {
  const editor = await open()
  const { workspace, send, lengthen } = editor
  const point = { type: 'select', region: REGION, point: { x: 0.5, y: 0.5 } }
  addNote(editor, '改成白色')
  send({ ...point, frame: 0 })
  workspace.changeNote('再亮一')
  lengthen()
  await vi.advanceTimersByTimeAsync(2500)
  const notes = [{ note: '改成白色' }, { note: '再亮一' }]
  const notesAt = (frame: number) => notes.map(note => ({ ...note, frame, sceneId: 'one' }))
  expect(workspace.now.queue).toMatchObject(notesAt(30))

  editor.end()
  lengthen() // while the editor is closed
  const again = await open(editor)
  expect(again.workspace.now.queue).toMatchObject(notesAt(60))
  expect((await open(editor)).workspace.now.queue).toMatchObject(notesAt(60))
})

test.for<[string, (editor: Opened) => unknown]>([
  ['clicks elsewhere', ({ send }) => selectHeading(send)],
  ['looks at another moment', ({ workspace }) => workspace.seek(30)],
  ['asks for a new version', ({ workspace }) => workspace.submit()],
  ['closes the editor', editor => editor.end()],
])('who begins a note and %s finds it in the list, and it goes along', async ([, leave]) => {
  const editor = await open()
  const { workspace, send, requests } = editor
  send({ type: 'select', frame: 0, region: REGION, point: { x: 0.5, y: 0.5 } })
  for (const note of ['加', ' ', '加一朵花']) workspace.changeNote(note)
  expect(workspace.now.queue).toMatchObject([{ note: '加一朵花', frame: 0 }])
  await leave(editor)
  if (!requests.annotate.mock.calls.length) await (await open(editor)).workspace.submit()
  expect(requests.annotate.mock.calls.map(([{ note }]) => note)).toEqual(['加一朵花'])
})

test('a note that the user closes is as it was before, and a new one can be brought back', async () => {
  const editor = await open()
  const { workspace, send } = editor
  addNote(editor, '改成白色')
  workspace.locate(workspace.now.queue[0]!, true)
  workspace.changeNote('改成')
  workspace.takeOutNote()
  expect(workspace.now).toMatchObject({ queue: [{ note: '改成白色' }], removed: undefined })
  send({ type: 'select', frame: 0, region: REGION, point: { x: 0.2, y: 0.5 } })
  workspace.changeNote('加一朵花')
  workspace.takeOutNote()
  expect(workspace.now).toMatchObject({ queue: [{ note: '改成白色' }], selection: undefined })
  workspace.restoreRemovedTask()
  expect(workspace.now.queue).toMatchObject([{ note: '改成白色' }, { note: '加一朵花' }])
})

test('an edited note keeps what it is about, until the film has changed', async () => {
  const { workspace, send, publish } = await open()
  const edit = (note: string) => {
    workspace.locate(workspace.now.queue[0]!, true)
    workspace.changeNote(note)
    workspace.annotate()
    return workspace.now.queue
  }
  await selectHeading(send, { contentKind: 'other' })
  workspace.changeNote('放大')
  workspace.annotate()
  const about = { target: TARGET, sourceId: SOURCE, selection: { text: '你好' } }
  expect(edit('再放大')).toMatchObject([{ note: '再放大', region: REGION, ...about }])
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  const [moved] = edit('缩小')
  expect(moved).toMatchObject({ note: '缩小', region: REGION })
  for (const key of Object.keys(about)) expect(moved).not.toHaveProperty(key)
})

const white = (count: number) => Array<string>(count).fill('改成白色')

test.for<[end: string, listed: number, place: 'listed' | 'new', typed: string, sent: string[]]>([
  ['goes along in its new words', 1, 'listed', '改成蓝色', ['改成蓝色']],
  ['goes along after the others', 1, 'new', '放大', [...white(1), '放大']],
  ['goes along as it was when it is emptied', 1, 'listed', ' ', white(1)],
  ['waits when the list is full', 50, 'new', '放大', white(50)],
])('a note that is open when a new version is made %s', async ([, listed, place, typed, sent]) => {
  const editor = await open()
  const { workspace, send, requests } = editor
  for (const note of white(listed)) addNote(editor, note)
  if (place === 'new') send({ type: 'select', frame: 0, region: REGION, point: { x: 0.2, y: 0.2 } })
  else workspace.locate(workspace.now.queue[0]!, true)
  workspace.changeNote(typed)
  await workspace.submit()
  expect(requests.annotate.mock.calls.map(([{ note }]) => note)).toEqual(sent)
  expect(workspace.now).toMatchObject({ queue: [], selection: undefined, error: '' })
})

test('a hand-over that fails keeps the notes, and the next attempt hands over the same batch', async () => {
  const editor = await open()
  const { workspace, host, requests } = editor
  addNote(editor, '改成白色')
  host.generationStatus.mockResolvedValue({ status: 'done', requestId: 'old' } as never)
  await vi.advanceTimersByTimeAsync(2500)
  host.transfer.mockResolvedValueOnce({ status: 'error', error: '对话正忙' } as never)
  await workspace.submit()
  await vi.advanceTimersByTimeAsync(5000)
  expect(workspace.now).toMatchObject({
    queue: [{ note: '改成白色' }],
    submission: { status: 'error', error: '对话正忙' },
  })
  await workspace.submit()
  const batches = host.transfer.mock.calls.map(
    ([batch]: unknown[]) => (batch as { batchId: string }).batchId,
  )
  expect(new Set(batches).size).toBe(1)
  expect(requests.annotate).toHaveBeenCalledOnce()
})

test('notes whose delivery the editor did not outlive are never sent as others', async () => {
  const editor = await open()
  const { host } = editor
  const batchOf = (call: number) =>
    (host.transfer.mock.calls[call] as unknown as [{ batchId: string }])[0].batchId
  addNote(editor, '改成白色')
  host.transfer.mockReturnValueOnce(new Promise(() => {}))
  void editor.workspace.submit()
  await vi.advanceTimersByTimeAsync(0)
  editor.end()

  const request = { requestId: batchOf(0), status: 'error', error: '发送状态暂不确定' }
  host.generationStatus.mockResolvedValue(request as never)
  const next = await open(editor)
  next.send({ type: 'frame-ready', frame: 0, ready: true })
  await vi.advanceTimersByTimeAsync(2500)
  expect(next.workspace.now).toMatchObject({ error: request.error, queue: [{}] })
  host.transfer.mockResolvedValueOnce({ status: 'error' })
  await next.workspace.submit()
  expect(batchOf(1)).toBe(batchOf(0))
  next.end()

  host.generationStatus.mockResolvedValue({ ...request, status: 'editing' } as never)
  expect((await open(editor)).workspace.now.queue).toEqual([])
})

test.for([
  ['of an open editor', false],
  ['of an earlier start of the client', true],
] as const)(
  'a generation %s that the host has lost gives the notes back, once',
  async ([, isNew]) => {
    const editor = await open()
    const { host, publish } = editor
    const sent: string[] = []
    host.transfer.mockImplementation((async ({ batchId }: { batchId: string }) => {
      sent.push(batchId)
      return { status: 'submitted' }
    }) as never)
    const answer = (submission: object) =>
      host.generationStatus.mockResolvedValue(submission as never)
    const next = async ({ workspace, send }: typeof editor) => {
      send({ type: 'frame-ready', frame: 0, ready: true })
      await vi.advanceTimersByTimeAsync(5000)
      return workspace.now
    }
    addNote(editor, '改成白色')
    await editor.workspace.submit()
    answer({ requestId: sent[0], status: 'editing' })
    expect(await next(editor)).toMatchObject({ queue: [], submission: { status: 'editing' } })

    if (isNew) editor.end()
    answer({ status: 'idle', progress: 0 })
    const now = isNew ? await open(editor) : editor
    const back = { queue: [{ note: '改成白色' }], submission: { status: 'error' } }
    expect(await next(now)).toMatchObject({ ...back, error: expect.stringContaining('已中断') })
    now.workspace.storeQueue([])
    expect(await next(now)).toMatchObject({ queue: [] })

    addNote(now, '改成黑色')
    await now.workspace.submit()
    expect(sent[1]).not.toBe(sent[0])
    publish() // the agent finishes before the client ends
    now.end()
    expect(await next(await open(editor))).toMatchObject({ queue: [], error: '' })
  },
)

test('notes of an agent that gives up come back, and leave again when it goes on', async () => {
  const editor = await open()
  const { host, workspace, send, publish } = editor
  const sent: string[] = []
  host.transfer.mockImplementation((async ({ batchId }: { batchId: string }) => {
    sent.push(batchId)
    return { status: 'submitted' }
  }) as never)
  const follow = async (requestId: string, status: string) => {
    const answer = { requestId, status, ...(status === 'error' && { error: '已停止' }) }
    host.generationStatus.mockResolvedValue(answer as never)
    await vi.advanceTimersByTimeAsync(5000)
    return workspace.now.queue.map(({ note }) => note)
  }
  send({ type: 'frame-ready', frame: 0, ready: true })
  addNote(editor, '改成白色')
  await workspace.submit()
  expect(await follow(sent[0]!, 'editing')).toEqual([])
  expect(await follow(sent[0]!, 'error')).toEqual(['改成白色'])
  expect(workspace.now.error).toContain('已放回列表')
  expect(await follow(sent[0]!, 'editing')).toEqual([])
  expect(await follow(sent[0]!, 'error')).toEqual(['改成白色'])

  // The agent resumes its work just when the user sends these notes together with another one.
  addNote(editor, '再大一点')
  host.transfer.mockRejectedValueOnce(new Error('已有一批修改正在生成'))
  await workspace.submit()
  expect(await follow(sent[0]!, 'editing')).toEqual(['再大一点'])
  expect(await follow(sent[0]!, 'error')).toEqual(['改成白色', '再大一点'])

  await workspace.submit()
  expect(sent[1]).not.toBe(sent[0]) // the chat doesn't accept a message twice
  publish() // somebody changes the film, and the agent's version of it is refused
  await follow(sent[1]!, 'editing')
  send({ type: 'frame-ready', frame: 0, ready: true })
  expect(await follow(sent[1]!, 'error')).toEqual(['改成白色', '再大一点'])
  expect(workspace.now.error).toContain('请核对画面')
  const next = await open(editor)
  next.send({ type: 'frame-ready', frame: 0, ready: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(next.workspace.now).toMatchObject({ error: '', queue: [{}, {}] }) // the user knows it
  next.end()

  // Notes that the user changes meanwhile stay changed when the agent resumes its work and gives up again.
  workspace.storeQueue([{ ...workspace.now.queue[0]!, note: '改成黑色' }])
  expect(await follow(sent[1]!, 'editing')).toEqual(['改成黑色'])
  expect(await follow(sent[1]!, 'error')).toEqual(['改成黑色'])
})

test('two views of one project share their notes', async () => {
  const panel = await open()
  const modal = await open(panel)
  const tell = (key: string) =>
    page.dispatchEvent(
      Object.assign(new Event('storage'), { key, newValue: stored.get(key) ?? null }),
    )
  const notesOf = (queue: VideoTask[]) => queue.map(({ note }) => note).sort()
  // At once: each writes before it hears of the other.
  addNote(modal, '第一条')
  addNote(panel, '第二条')
  await vi.advanceTimersByTimeAsync(0)
  const list = JSON.parse(stored.get('lattice-video-annotations:task')!)
  for (const queue of [modal.workspace.now.queue, panel.workspace.now.queue, list])
    expect(notesOf(queue)).toEqual(['第一条', '第二条'])

  for (const [{ workspace, send }, frame] of [
    [panel, 0],
    [modal, 1],
  ] as const) {
    workspace.seek(frame)
    send({ type: 'select', frame, region: { ...REGION, y: frame / 2 } })
    workspace.changeNote(`半句${frame}`)
  }
  await vi.advanceTimersByTimeAsync(0)
  expect(notesOf(panel.workspace.now.queue)).toEqual(['半句0', '半句1', '第一条', '第二条'])

  // One view moves a marker. If the other answered, the two would answer each other without end.
  const key = 'video-annotation-previews:task'
  for (let turn = 0; turn < 2; turn++) tell(key)
  const moved = stored.get(key)!.replace('"x":0.5', '"x":0.25')
  stored.set(key, moved)
  tell(key)
  expect(stored.get(key)).toBe(moved)

  const answer = Promise.withResolvers<{ status: string }>()
  modal.host.transfer.mockReturnValueOnce(answer.promise)
  const handOver = modal.workspace.submit()
  await vi.advanceTimersByTimeAsync(0)
  addNote(panel, '第三条')
  await vi.advanceTimersByTimeAsync(0)
  answer.resolve({ status: 'submitted' })
  await handOver
  expect(modal.workspace.now.queue.map(({ note }) => note)).toEqual(['第三条'])
})

test.for([
  ['idle', undefined, '上次生成已中断'],
  ['error', '磁盘已满', '磁盘已满'],
])('the next editor tells that a render was lost: %s', async ([status, error, told]) => {
  const editor = await open()
  await editor.workspace.submit()
  editor.end()
  const answer = { status: status!, progress: 0, error }
  editor.requests.exportStatus.mockResolvedValue(answer)
  const { workspace, end } = await open(editor)
  await vi.advanceTimersByTimeAsync(2500)
  const isTold = { operationOpen: true, operationKind: 'export' }
  const failure = { status: 'error', error: expect.stringContaining(told!) }
  expect(workspace.now).toMatchObject({ ...isTold, job: failure })
  end()
  expect((await open(editor)).workspace.now.operationOpen).toBe(false)
})

test.for<[string, before: object, after: object, isTold: boolean]>([
  ['there was no film', { status: 'idle' }, { status: 'idle' }, true],
  ['there was one', { status: 'done', outputId: '1' }, { status: 'done', outputId: '1' }, true],
  ['one had failed', { status: 'error', error: '1' }, { status: 'error', error: '1' }, true],
  ['one is made by now', { status: 'idle' }, { status: 'rendering' }, false],
])(
  'the next editor tells that notes were not handed over before the last one was closed: %s',
  async ([, before, after, isTold]) => {
    const editor = await open()
    const { requests, state } = editor
    const { revision } = state()
    const setJob = (job: object) =>
      requests.exportStatus.mockResolvedValue({
        status: '',
        progress: 0,
        revision,
        ...job,
      } as never)
    const toldOf = ({ workspace: { now } }: typeof editor) =>
      now.operationOpen && now.operationKind === 'export' && now.job.error
    const told = '上次生成已中断，修改内容已保留，可重新生成'
    setJob(before)
    await vi.advanceTimersByTimeAsync(2500)
    addNote(editor, '改成白色')
    requests.annotate.mockReturnValueOnce(new Promise(() => {}))
    void editor.workspace.submit()
    await vi.advanceTimersByTimeAsync(0)
    editor.end()

    setJob(after)
    const next = await open(editor)
    expect(toldOf(next)).toBe(isTold ? told : undefined)
    expect(next.workspace.now.queue).toMatchObject([{ note: '改成白色' }])
    setJob(before)
    await vi.advanceTimersByTimeAsync(2500)
    requests.annotate.mockRejectedValueOnce(new Error('磁盘已满'))
    await next.workspace.submit()
    expect(next.workspace.now.submission).toMatchObject({ status: 'error', error: '磁盘已满' })
    next.end()
    expect(toldOf(await open(editor))).not.toBe(told)
  },
)

test('an answer from before a cancellation does not bring the render back', async () => {
  const { workspace, requests } = await open()
  const late = Promise.withResolvers<{ status: string; progress: number }>()
  requests.exportStatus.mockResolvedValueOnce({ status: 'rendering', progress: 0.1 })
  await vi.advanceTimersByTimeAsync(2500)
  requests.exportStatus.mockReturnValueOnce(late.promise)
  await vi.advanceTimersByTimeAsync(2500)
  requests.exportStatus.mockResolvedValueOnce({ status: 'cancelled', progress: 0 })
  await workspace.cancelDirectGeneration()
  late.resolve({ status: 'rendering', progress: 0.2 })
  await vi.advanceTimersByTimeAsync(0)
  expect(workspace.now).toMatchObject({ job: { status: 'cancelled' }, operationOpen: false })
})

test('the dialog of a finished film closes when the film is not the newest any more', async () => {
  const { workspace, requests, state } = await open()
  requests.exportStatus.mockResolvedValueOnce(done(state().revision))
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.operationOpen).toBe(true)
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.operationOpen).toBe(false)
})

test('the dialog of a finished film that was closed stays so when the picture comes only then', async () => {
  const { workspace, send, requests, state } = await open()
  const project = Promise.withResolvers<VideoState>()
  const preview = Promise.withResolvers<Awaited<ReturnType<typeof requests.preview>>>()
  requests.open.mockReturnValueOnce(project.promise)
  const before = state()
  await vi.advanceTimersByTimeAsync(2500)
  await selectHeading(send)
  workspace.text.change('text', '再见')
  const submitted = workspace.submit()
  await vi.advanceTimersByTimeAsync(0)
  project.resolve(before)
  await submitted

  requests.preview.mockReturnValueOnce(preview.promise)
  const { revision } = state()
  requests.exportStatus.mockResolvedValue(done(revision))
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ state: before, job: { status: 'done' } })
  workspace.set({ operationOpen: false })
  preview.resolve({ revision, url: URL, madeOf: {} })
  await vi.advanceTimersByTimeAsync(0)
  expect(workspace.now).toMatchObject({ state: { revision }, operationOpen: false })
})

test('the newest project replaces the preview, unless the user is typing', async () => {
  const { workspace, act, send, publish, requests, state } = await open()
  await selectHeading(send)
  workspace.text.change('fontSize', '')
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  expect(requests.preview).toHaveBeenCalledOnce()
  workspace.clearSelection()
  await vi.advanceTimersByTimeAsync(2500)
  expect(requests.preview).toHaveBeenCalledTimes(2)

  // The user has just opened a text, which the picture hasn't reported yet.
  act('dblclick')
  publish()
  await vi.advanceTimersByTimeAsync(1500)
  const { revision } = workspace.now.state!
  await workspace.refresh()
  expect(workspace.now.state!.revision).toBe(revision)
  // Another program saves while the preview is compiled.
  requests.preview.mockImplementationOnce(async () => {
    publish()
    return { revision: state().revision, url: URL, madeOf: {} }
  })
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.state).toEqual(state())

  requests.open.mockRejectedValueOnce(new Error('工程不完整'))
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ url: URL, refreshIssue: { message: '工程不完整' } })
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.refreshIssue).toBeUndefined()
})

test('a text that the host refuses to open does not hold the new version back', async () => {
  const { workspace, send, publish, requests } = await open()
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  publish()
  requests.inspect.mockRejectedValueOnce(new Error('视频工程已变化，请刷新后重试'))
  await selectHeading(send)
  expect(workspace.now.selection?.writeCapabilityError).toBe('视频工程已变化，请刷新后重试')
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.state!.revision).toBe('2'.padStart(64, '0'))
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
})

test('that a new version can not be compiled stays known while the user changes a text', async () => {
  const { workspace, send, publish, requests } = await open()
  publish()
  requests.preview.mockRejectedValue(new Error('场景有语法错误'))
  await vi.advanceTimersByTimeAsync(2500)
  const failure = { refreshIssue: { message: '场景有语法错误' } }
  expect(workspace.now).toMatchObject(failure)
  workspace.set({ refreshIssue: undefined })
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.set(failure as never)
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject(failure)
})

type Opened = Awaited<ReturnType<typeof open>>
test.for<[string, (editor: Opened, isAway: boolean) => unknown, object]>([
  ['page that is left', ({ workspace }, isAway) => workspace.suspend(isAway), { suspended: true }],
  [
    'film that an agent begins to change',
    ({ host }, isAway) => {
      host.editability.mockResolvedValue({ allowed: !isAway })
      return vi.advanceTimersByTimeAsync(2500)
    },
    { taskEditable: false, selection: undefined },
  ],
  [
    'film that another view begins to render',
    ({ requests }, isAway) => {
      const status = isAway ? 'rendering' : 'idle'
      requests.exportStatus.mockResolvedValue({ status, progress: 0 })
      return vi.advanceTimersByTimeAsync(2500)
    },
    { job: { status: 'rendering' }, selection: undefined },
  ],
])('a %s takes the words first that are on their way', async ([, leave, away]) => {
  const editor = await open()
  const { workspace, film, act, report, sent, requests } = editor
  film.isQuick = false
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof requests.inspect>>>()
  requests.inspect.mockReturnValueOnce(answer.promise)
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'edit' })
  act('key 再见')
  await leave(editor, true)
  answer.resolve(await requests.inspect())
  await vi.advanceTimersByTimeAsync(0)
  report({ type: 'inline-text', requestId: 'edit', frame: 0, text: '再见' })
  for (const { type, requestId } of sent)
    if (type === 'tell-typing') report({ type: 'typing-told', requestId })
  await vi.advanceTimersByTimeAsync(0)
  const queue = [{ localEdit: { patch: { text: '再见' } } }]
  expect(workspace.now).toMatchObject({ ...away, queue })

  // A film that hangs tells nothing.
  await leave(editor, false)
  act('dblclick')
  await leave(editor, true)
  await vi.advanceTimersByTimeAsync(3000)
  expect(workspace.now).toMatchObject({ ...away, queue })
})

test('no new version is made without words that are typed before the host has answered', async () => {
  const { workspace, film, act, report, requests } = await open()
  film.isQuick = false
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof requests.inspect>>>()
  requests.inspect.mockReturnValueOnce(answer.promise)
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'edit' })
  act('key 再见')
  const submitted = workspace.submit()
  await vi.advanceTimersByTimeAsync(3000)
  await submitted
  expect(requests.generate).not.toHaveBeenCalled()
  expect(workspace.now.error).toContain('画面')
  answer.resolve(await requests.inspect())
  await vi.advanceTimersByTimeAsync(0)
  report({ type: 'inline-text', requestId: 'edit', frame: 0, text: '再见' })
  film.isQuick = true
  await workspace.submit()
  expect(requests.generate).toHaveBeenCalledOnce()
  expect(workspace.now.queue).toMatchObject([{ localEdit: { committedPatch: { text: '再见' } } }])
})

test('a new version waits for words that the host allows at the last moment', async () => {
  const { workspace, film, sent, act, report, requests } = await open()
  film.isQuick = false
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof requests.inspect>>>()
  requests.inspect.mockReturnValueOnce(answer.promise)
  act('dblclick')
  await selectHeading(report, { inline: true, inlineId: 'edit' })
  act('key 再见')
  const submitted = workspace.submit()
  await vi.advanceTimersByTimeAsync(2990)
  answer.resolve(await requests.inspect())
  await vi.advanceTimersByTimeAsync(20)
  report({ type: 'inline-text', requestId: 'edit', frame: 0, text: '再见' })
  for (const { type, requestId } of sent)
    if (type === 'tell-typing') report({ type: 'typing-told', requestId })
  film.isQuick = true
  await submitted
  expect(requests.generate).toHaveBeenCalledOnce()
  expect(workspace.now.queue).toMatchObject([{ localEdit: { committedPatch: { text: '再见' } } }])
})

test.each(['before', 'after'])(
  'words typed in the picture are kept, and lock nothing, when the text was opened %s the film could not be read',
  async time => {
    const { workspace, act, send, publish, requests, state } = await open()
    const openText = () => selectHeading(send, { inline: true, inlineId: 'edit' })
    if (time === 'before') await openText()
    requests.open.mockRejectedValueOnce(new Error('工程不完整'))
    await vi.advanceTimersByTimeAsync(2500)
    if (time === 'after') await openText()
    act('key 再见')
    send({ type: 'inline-text', requestId: 'edit', frame: 0, text: '再见' })
    expect(workspace.now).toMatchObject({
      refreshIssue: { message: '工程不完整' },
      queue: [{ localEdit: { patch: { text: '再见' } } }],
    })
    publish() // the new version isn't shown as long as the text is open
    await vi.advanceTimersByTimeAsync(2500)
    expect(workspace.now.refreshIssue).toBeUndefined()

    requests.open.mockRejectedValueOnce(new Error('工程不完整'))
    await vi.advanceTimersByTimeAsync(2500)
    send({ type: 'select', frame: 0, region: REGION }) // nothing can be selected now, but the text is left
    await vi.advanceTimersByTimeAsync(2500)
    expect(workspace.now.state).toEqual(state())
  },
)

test('a click on the open text keeps it open, also while the film is unreadable', async () => {
  const { workspace, send, requests } = await open()
  await selectHeading(send)
  requests.open.mockRejectedValueOnce(new Error('工程不完整'))
  await vi.advanceTimersByTimeAsync(2500)
  await selectHeading(send)
  workspace.text.change('text', '再见')
  expect(workspace.now.queue).toMatchObject([{ localEdit: { patch: { text: '再见' } } }])
})

test('words typed in the picture of an older film are kept', async () => {
  const { workspace, act, send, publish, requests } = await open()
  publish()
  requests.inspect.mockRejectedValueOnce(new Error('视频工程已变化，请刷新后重试'))
  await selectHeading(send, { inline: true, inlineId: 'edit' })
  const typed = { requestId: 'edit', frame: workspace.now.frame }
  await vi.advanceTimersByTimeAsync(5000) // nor does the new film come under the user's hands
  act('key 再见')
  send({ type: 'inline-text', ...typed, text: '再见' })
  send({ type: 'inline-end', ...typed })
  workspace.clearSelection()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({
    state: { revision: '2'.padStart(64, '0') },
    queue: [{ localEdit: { patch: { text: '再见' } } }],
  })
})

test('a note takes the focus again when that reaches the picture after the click', async () => {
  const { workspace, send } = await open()
  const versionAfterClick = async (activeElement: unknown) => {
    Object.assign(document, { activeElement })
    send({ type: 'select', frame: 0, region: REGION })
    const { selectionVersion } = workspace.now
    page.dispatchEvent(new Event('blur'))
    await vi.advanceTimersByTimeAsync(0)
    return workspace.now.selectionVersion - selectionVersion
  }
  expect(await versionAfterClick(workspace.elements.frame.current)).toBe(0)
  expect(await versionAfterClick(null)).toBe(1)
})

test('the agent at work locks editing and closes what was open', async () => {
  const { workspace, send, host } = await open()
  await selectHeading(send)
  host.editability.mockResolvedValue({ allowed: false })
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.selection).toBeUndefined()
  workspace.text.change('text', 'x')
  workspace.notifyReadOnly()
  expect(workspace.now).toMatchObject({ queue: [], notice: expect.stringContaining('Agent正在') })
})

test('a click into a film that is unreadable leaves the note open, with the keyboard', async () => {
  const { workspace, send } = await open()
  const click = (x: number) => send({ type: 'select', frame: 0, region: { ...REGION, x } })
  click(0)
  const { selection, selectionVersion } = workspace.now
  workspace.set({ refreshIssue: { since: 0, message: '工程不完整' } })
  click(0.5)
  expect(workspace.now).toMatchObject({ selection, selectionVersion: selectionVersion + 1 })
})

test('an agent that begins takes no words of who is typing', async () => {
  const { workspace, send, act, host } = await open()
  await selectHeading(send, { inline: true, inlineId: 'edit' })
  host.editability.mockResolvedValueOnce({ allowed: false })
  act('key 好')
  const { videoLocked } = globalThis as unknown as {
    videoLocked(limitMs: number): Promise<boolean>
  }
  const copies = [4000, 10_000].map(limitMs => videoLocked(limitMs))
  for (let letter = 0; letter < 6; letter++) {
    act('key 好')
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect(workspace.now.selection?.inlineText).toBe('edit')
  await vi.advanceTimersByTimeAsync(1100)
  expect(await Promise.all(copies)).toEqual([false, true])
  expect(workspace.now).toMatchObject({ taskEditable: false, selection: undefined })
})

test('who opens a text when an agent begins ends it first, still sees his words, and changes no older film', async () => {
  const { workspace, act, send, sent, requests } = await open()
  const { videoLocked, videoChangesWritten } = globalThis as unknown as {
    videoLocked(limitMs: number): Promise<boolean>
    videoChangesWritten(): Promise<void>
  }
  act('dblclick')
  const early = videoLocked(1000)
  await vi.advanceTimersByTimeAsync(1100)
  expect(await early).toBe(false)
  await selectHeading(send)
  workspace.text.change('text', '再见')
  const locked = videoLocked(10_000)
  await vi.advanceTimersByTimeAsync(2100)
  expect(await locked).toBe(true)
  await videoChangesWritten()
  expect(requests.applyDesigns).toHaveBeenCalledOnce()
  const { edits } = sent.findLast(({ type }) => type === 'local-designs')!
  expect(edits).toMatchObject([{ patch: { text: '再见' } }])
  await selectHeading(send)
  expect(workspace.now.selection).toBeUndefined()
})

test('who writes a note goes on in a new version, unless its moment is gone', async () => {
  const { workspace, project, send, lengthen, publish, state } = await open()
  const click = (frame: number) => send({ type: 'select', frame, region: REGION, target: TARGET })
  click(0)
  workspace.changeNote('再亮')
  lengthen()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({
    ...{ state: state(), frame: 30 },
    selection: { note: '再亮', region: REGION, target: TARGET }, // its own scene is as it was
  })
  workspace.changeNote('再亮一点')
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ state: state(), selection: { note: '再亮一点' } })
  expect(workspace.now.selection).not.toHaveProperty('target')
  expect(workspace.now.queue).toMatchObject([{ note: '再亮一点', frame: 30 }])

  project.scenes = project.scenes.slice(0, 1)
  publish()
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now).toMatchObject({ state: state(), selection: undefined })
})

test.each([
  ['goes on with them', false, ''],
  ['puts the old back', true, '还不包含对“你好”的修改'],
])('an agent finds the words of the user in the film, and %s', async (_does, isBack, error) => {
  const { workspace, send, requests, publish } = await open()
  const first = await requests.preview()
  const inspect = requests.inspect.getMockImplementation()!
  await selectHeading(send)
  workspace.text.change('text', '再见')
  workspace.clearSelection()
  await workspace.writeChanges()
  expect(requests.applyDesigns).toHaveBeenCalledOnce()
  requests.inspect.mockImplementation(async () => ({ ...(await inspect()), isTakenBack: isBack }))
  publish()
  // The scene is then made of the same as at first.
  const now = await requests.preview()
  if (isBack) requests.preview.mockResolvedValueOnce({ ...now, madeOf: first.madeOf })
  await vi.advanceTimersByTimeAsync(2500)
  expect(workspace.now.queue).toMatchObject(
    isBack ? [{ localEdit: { patch: { text: '再见' } } }] : [],
  )
  await workspace.submit()
  expect(workspace.now.error).toContain(error)
  expect(requests.generate).toHaveBeenCalledTimes(error ? 0 : 1)
  expect(requests.applyDesigns).toHaveBeenCalledOnce()
})

test('drawing rectangles goes on after the agent has worked', async () => {
  const { workspace, host } = await open()
  workspace.set({ selectionMode: 'region' })
  workspace.clearSelection()
  host.editability.mockResolvedValueOnce({ allowed: false })
  await vi.advanceTimersByTimeAsync(2500)
  expect(isDrawing(workspace.now)).toBe(false)
  await vi.advanceTimersByTimeAsync(2500)
  expect(isDrawing(workspace.now)).toBe(true)
})

test.for([
  ['not JSON', '{'],
  ['too long', JSON.stringify([' '.repeat(1_000_001)])],
  ['a note of blanks', JSON.stringify([{ sessionId: 'task', note: ' ' }])],
])('a damaged list reads as empty: %s', async ([, text]) => {
  stored.set('lattice-video-annotations:task', text!)
  expect((await open()).workspace.now.queue).toEqual([])
})
