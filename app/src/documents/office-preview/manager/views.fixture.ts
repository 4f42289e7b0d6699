/** A manager over stand-ins for the window and the editors, whose answers and events a test decides. */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import { createMessageHandlers } from '../../../lib/message-handlers'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import type { VideoHostHooks } from '../../../video-workspace/contracts'
import type { OfficeViewStatus } from '../channels'
import type { MayClose, OfficeOpenInput, Saved, ViewOwner } from '../contracts'
import { READY_SCRIPTS } from './kinds'
import { createOfficePreviewManager } from './manager'

/**
 * Reading any property gives a function that returns true, so methods of the overlays and the
 * selection can be called without a stub for each. The result of a call is plain true, so code
 * that expects an object back needs a real stub.
 */
const doingNothing = new Proxy({}, { get: () => () => true }) as never

export function createViews() {
  const { win, owner, otherOwner } = createWindow()
  // One emitter carries the messages of all editors made here: the manager's handlers are built on
  // it, and each editor's `tell` emits on it.
  const ipcMain = new EventEmitter()
  const session = Object.assign(new EventEmitter(), {
    setPermissionCheckHandler: vi.fn(),
    setPermissionRequestHandler() {},
    webRequest: { onBeforeRequest() {} },
  })
  const editors: ReturnType<typeof createEditor>[] = []
  // Each call makes a new editor and puts it last in `editors`, which `start` relies on. The text
  // editor's factory passes no arguments, so the `hooks` of that editor are undefined in spite of
  // the cast.
  const createHost = (_win?: unknown, hooks?: unknown) => {
    const editor = createEditor(session, ipcMain, hooks as VideoHostHooks)
    editors.push(editor)
    return editor.host as never
  }
  const root = scratchFolder()
  const modulePath = path.join(root, 'index.js')
  const runtimeLayout = { modulePath, modulesRoot: root, nativeRoot: root }
  fs.writeFileSync(modulePath, '')

  const manager = createOfficePreviewManager({
    handlers: createMessageHandlers(ipcMain as never),
    createTextEditor: () => ({ host: createHost(), rendererFile: path.join(root, 'text.html') }),
    createVideoEditor: createHost,
    moduleHosts: { docx: createHost, xlsx: createHost, pptx: createHost, pdf: createHost },
    overlays: doingNothing,
    selection: doingNothing,
    log() {},
    runtimeLayout,
  })

  /** The view stays loading until its editor reports. */
  function start(fileName: string, input: Partial<OfficeOpenInput> = {}) {
    // The extension names the kind, except for text: "a.pdf" gives "pdf", and "a.txt" gives
    // "text".
    const kind = path.extname(fileName).slice(1).replace('txt', 'text')
    const told: OfficeViewStatus[] = []
    // The fields of `input` are spread last and win over these defaults. A test that passes its
    // own `onStatus` therefore finds `told` empty.
    const result = manager.open({
      owner,
      kind,
      resourceId: fileName,
      entry: { filePath: path.join(root, fileName) },
      mode: 'edit',
      onStatus: status => told.push(status),
      ...input,
    })
    // Nothing is awaited, so this counts on the manager creating the host during the call. If an
    // open creates none, this is the editor of an earlier view, or undefined when there was none.
    const editor = editors.at(-1)!
    const report = (state: string, code?: string) =>
      editor.tell('orvo-office-preview:status', { kind, state, code })
    return { ...editor, result, viewId: (result as { viewId: string }).viewId, told, report }
  }

  function open(fileName: string, input?: Partial<OfficeOpenInput>) {
    const view = start(fileName, input)
    view.report('ready')
    return view
  }

  return { manager, win, owner, otherOwner, session, editors, root, start, open }
}

/** With two child frames, each of which can own views. */
export function createWindow() {
  // Frame 1 becomes the main frame, and frames 2 and 3 become the two owners. The subtree list
  // holds the main frame too, as Electron's does.
  const frames = [1, 2, 3].map(createFrame)
  const contents = Object.assign(new EventEmitter(), {
    mainFrame: Object.assign(frames[0]!, { framesInSubtree: frames }),
    isDestroyed: () => false,
    getZoomFactor: () => 1.25,
  })
  const win = Object.assign(new EventEmitter(), {
    webContents: contents,
    isDestroyed: () => false,
    getContentBounds: () => ({ width: 1000, height: 800 }),
    isFocused: () => false,
    contentView: { children: [] },
    isFullScreen: () => false,
    isSimpleFullScreen: () => false,
    setFullScreen: vi.fn(),
  })
  // The spread copies the ids and the URL as they are now, while `frame` stays the live object.
  // After `navigate`, the second frame has process id 99 but its owner still says 2, which is how
  // an owner goes stale.
  const ownerOf = (frame: unknown) => ({ ...(frame as object), frame, contents, win }) as never
  const [owner, otherOwner] = frames.slice(1).map(ownerOf) as ViewOwner[]
  return { win, owner: owner!, otherOwner: otherOwner! }
}

/** The frame commits a document in another process, which gives it new ids. */
export function navigate({ frame, contents }: ViewOwner) {
  // The start is announced while the frame still has its old ids, so a listener can note them
  // before the next line replaces the process id. The last two arguments of the commit event are
  // the new process id and the unchanged routing id.
  contents.emit('did-start-navigation', { url: frame.url, isMainFrame: false, frame })
  Object.assign(frame, { processId: 99 })
  contents.emit('did-frame-navigate', {}, frame.url, 200, '', false, 99, frame.routingId)
}

function createFrame(id: number) {
  const ids = { processId: id, routingId: id, frameTreeNodeId: id }
  return {
    ...ids,
    url: 'https://a.test/',
    detached: false,
    isDestroyed: () => false,
    send: vi.fn(),
  }
}

function createEditor(session: object, ipcMain: EventEmitter, hooks: VideoHostHooks) {
  /** What the page's scripts return: the readiness probe, and all others. */
  const answers: { probe: unknown; other: unknown } = { probe: false, other: false }
  // Id 10 keeps the page's frame apart from the window's frames 1 to 3. All editors share this id,
  // so only object identity tells their frames apart.
  const mainFrame = { ...createFrame(10), executeJavaScript: vi.fn(async () => {}) }
  const page = Object.assign(new EventEmitter(), {
    session,
    mainFrame,
    // Answers are looked up at each call, so a test can change `answers` after `start` and the
    // next probe sees it. Both begin as false.
    executeJavaScript: async (script: string) =>
      Object.values(READY_SCRIPTS).includes(script) ? answers.probe : answers.other,
    getURL: vi.fn(),
    isFocused: vi.fn(() => true),
    isDestroyed: () => false,
    isCrashed: () => false,
    sendInputEvent: vi.fn(),
    focus() {},
  })
  const host = {
    mount: vi.fn((_input: object) => ({ webContents: page, setBackgroundColor() {} })),
    setBounds: vi.fn(),
    setVisible: vi.fn(),
    moveTo: vi.fn(),
    requestClose: vi.fn(async (): Promise<MayClose> => true),
    saveChanges: vi.fn(async (): Promise<Saved> => true),
    discardChanges: vi.fn(),
    dispose: vi.fn(),
  }
  // The event names the same page and frame objects that `mount` hands out, so a listener can
  // match the sender by identity. Emitting is synchronous: listeners have been called when this
  // returns.
  const tell = (channel: string, payload: unknown) =>
    ipcMain.emit(channel, { sender: page, senderFrame: mainFrame }, payload)
  const received = (channel: string) =>
    mainFrame.send.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload)
  return { host, hooks, page, answers, tell, received }
}
