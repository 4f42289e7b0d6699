import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import { createVideoEditors } from './host'

const BOUNDS = { x: 300, y: 40, width: 800, height: 600 }
const REVISION = 'a'.repeat(64)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A host over stand-ins for the window and the engine, whose project opens when the test says so. */
function openEditor({ taskId = 'task' } = {}) {
  const project = path.join(scratchFolder(), 'video-project')
  const filePath = path.join(project, 'film.workbench')
  fs.mkdirSync(project)
  fs.writeFileSync(path.join(project, 'orvo-video.json'), '{}')
  fs.writeFileSync(filePath, '{"type":"orvo-video-workbench","version":1}')

  const session = {
    flushStorageData: vi.fn(),
    ...{ setProxy: async () => {}, clearStorageData: async () => {} },
  }
  const frame = { url: '', send: vi.fn(), executeJavaScript: vi.fn(), isDestroyed: () => false }
  const webContents = Object.assign(new EventEmitter(), {
    session,
    mainFrame: frame,
    loadFile: vi.fn(async () => {}),
    setWindowOpenHandler() {},
    setWebRTCIPHandlingPolicy() {},
  })
  const slot = {
    page: vi.fn((): unknown => webContents),
    ...{ setBounds: vi.fn(), setVisible: vi.fn(), raise: vi.fn(), empty: vi.fn(), fill: vi.fn() },
  }
  slot.empty.mockImplementation(() => slot.page.mockReturnValue(undefined))
  const ready = Promise.withResolvers<{ request: () => Promise<string> }>()
  const hooks = { taskId, getTheme: () => 'light' as const, onEscape() {}, onError: vi.fn() }
  const host = createVideoEditors({
    handlers: { answer() {} } as never,
    createView: () => ({ webContents }) as never,
    createViewSlot: () => slot as never,
    openProject: () => ({ ready: ready.promise, close() {} }) as never,
    resolvePath: file => file,
  })({ isDestroyed: () => false } as never, hooks)
  host.mount({ kind: 'video', mode: 'edit', filePath, bounds: BOUNDS })
  return { host, ready, hooks, slot, frame, webContents, session }
}

test('the unfinished editor is painted, but leaves the window to its owner', async () => {
  const { host, slot } = openEditor()
  const corner = { x: -799, y: -599, width: 800, height: 600 }
  expect(slot.fill).toHaveBeenCalledWith(expect.anything(), corner, true)
  host.setVisible(false)
  host.setBounds({ ...BOUNDS, width: 400 })
  expect(slot.setVisible).toHaveBeenLastCalledWith(true)
  expect(slot.setBounds).toHaveBeenLastCalledWith({ ...corner, x: -399, width: 400 })

  host.setVisible(true)
  host.finishPreparing!()
  expect(slot.setBounds).toHaveBeenLastCalledWith({ ...BOUNDS, width: 400 })
  expect(slot.raise).toHaveBeenCalled()
})

test('an agent that asks what the editor shows always gets an answer', async () => {
  const { host, ready, frame } = openEditor()
  const unanswered = { editorOpen: true, previewReady: false }
  frame.executeJavaScript.mockReturnValue(new Promise(() => {}))
  expect(await host.previewStatus(REVISION)).toEqual(unanswered)

  ready.resolve({ request: async () => '' })
  await vi.advanceTimersByTimeAsync(0)
  const late = host.previewStatus(REVISION)
  await vi.advanceTimersByTimeAsync(2000)
  expect(await late).toEqual(unanswered)

  const shown = { videoPreviewRevision: REVISION, videoPreviewFrame: '12' }
  frame.executeJavaScript.mockResolvedValue(shown)
  expect(await host.previewStatus(REVISION)).toEqual({
    editorOpen: true,
    previewReady: true,
    frame: 12,
  })
  host.dispose()
  expect(await host.previewStatus(REVISION)).toEqual({ editorOpen: false, previewReady: false })
})

test('what the page stores is written every few seconds, and when the page is gone', async () => {
  const { webContents, session } = openEditor()
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.flushStorageData).toHaveBeenCalledTimes(2)
  webContents.emit('destroyed')
  await vi.advanceTimersByTimeAsync(5000)
  expect(session.flushStorageData).toHaveBeenCalledTimes(3)
})

test('only the failure of an open editor is told', async () => {
  const [open, closed] = [openEditor(), openEditor()]
  closed.host.dispose()
  for (const { ready } of [open, closed]) ready.reject(new Error('broken'))
  await vi.advanceTimersByTimeAsync(0)
  expect([open, closed].map(({ hooks }) => hooks.onError.mock.calls.length)).toEqual([1, 0])
  expect(() => openEditor({ taskId: '../other' })).toThrow('请从本机任务中的工程卡片打开')
})
