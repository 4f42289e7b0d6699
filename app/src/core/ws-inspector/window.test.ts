/*
 * Checks who may open the inspector, which frames its window trusts, and how the actions reply to
 * bad or overlapping requests. Plain objects stand for Electron's window and dialog, and a promise
 * settled by hand keeps the save dialog open as long as the test needs. A failed action comes back
 * as an error value, not as a rejection.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { BrowserWindow, SaveDialogReturnValue } from 'electron'
import { expect, test, vi } from 'vitest'
import type { Sender } from '../../lib/message-handlers'
import { type InspectorRequestOptions, requestOpenInspector } from './access'
import { createInspectorActions } from './actions'
import { createStore } from './store'
import { trusted } from './window'

const policy = (allowedUids?: string[]) => ({
  loadPolicy: async () =>
    allowedUids ? { restricted: true as const, allowedUids } : { restricted: false as const },
})
const fails = () => Promise.reject(new Error('offline'))
const DEVELOPER = { env: { ORVODESK_WS_INSPECTOR_OPEN: '1' } }

// An open policy needs no user, so its failing resolveUid does no harm, while a restricted one
// refuses when the user can't be found. The developer's switch counts only in an unpackaged
// client.
test.each<[string, Partial<InspectorRequestOptions<string>>, string | null]>([
  ['no policy', {}, null],
  ['a policy that cannot be loaded', { loadPolicy: fails }, null],
  ['an open policy', { ...policy(), resolveUid: fails }, 'window'],
  ['a listed user', policy(['7']), 'window'],
  ['another user', policy(['77']), null],
  ['an unknown user', { ...policy(['7']), resolveUid: fails }, null],
  ["the developer's switch", { ...DEVELOPER, isPackaged: false }, 'window'],
  ['that switch in an installed client', DEVELOPER, null],
])('access with %s', async (_, options, result) => {
  // The defaults alone lead to null; a row overrides only what it is about.
  const opened = await requestOpenInspector({
    loadPolicy: async () => null,
    resolveUid: async () => '7',
    openInspector: () => 'window',
    isPackaged: true,
    env: {},
    ...options,
  })
  expect(opened).toBe(result)
})

test("only the window's own top frame on the inspector page is trusted", () => {
  const url = pathToFileURL(path.join(__dirname, 'page', 'inspector.html')).href
  const frame = { url, processId: 1, routingId: 1, isDestroyed: () => false }
  const contents = { mainFrame: frame }
  const window = { webContents: contents, isDestroyed: () => false } as unknown as BrowserWindow
  const isTrusted = (change: object) =>
    trusted({ ...frame, contents, ...change } as unknown as Sender, window)

  expect(isTrusted({})).toBe(true)
  // The copied contents are equal but not the same object, and identity is what counts. The other
  // changes alter the frame or its address.
  for (const change of [
    { contents: { ...contents } },
    { routingId: 2 },
    { url: url.replace('inspector.html', 'other.html') },
    { url: 'https://work.orvodesk.test/' },
  ]) {
    expect(isTrusted(change)).toBe(false)
  }
})

test('bad requests get their messages, and one export runs at a time', async () => {
  const store = createStore({ messages: 1, connections: 1 })
  store.setEnabled(true)
  // There is room for one message, so the second frame evicts sequence 1, which copy then can't
  // find.
  for (const frame of ['1', '2']) store.record('1', 'send', frame)
  const choice = Promise.withResolvers<SaveDialogReturnValue>()
  const showSaveDialog = vi.fn().mockReturnValueOnce(choice.promise)
  const run = createInspectorActions({
    store,
    window: {} as BrowserWindow,
    clipboard: { writeText: () => expect.unreachable() },
    dialog: { showSaveDialog },
  })

  // Left waiting on the dialog, so that the second export in the loop meets a running one.
  const exporting = run('export', undefined)
  // constructor is a name that plain objects inherit, and it must not pass for an action.
  for (const [action, input, error] of [
    ['snapshot', { cursor: -1, revision: 0 }, '无效游标'],
    ['snapshot', { cursor: 0, revision: 0.5 }, '无效游标'],
    ['copy', '2', '无效消息'],
    ['copy', 1, '消息已清除或淘汰'],
    ['export', undefined, '正在导出'],
    ['constructor', undefined, '不支持的操作'],
  ]) {
    expect(await run(action, input)).toEqual({ error })
  }

  // The folder is missing, so writing fails. That the next export gets as far as its dialog shows
  // that a failure also ends the running one.
  choice.resolve({ canceled: false, filePath: path.join(__dirname, 'missing', 'a.json') })
  expect(await exporting).toEqual({ error: expect.stringContaining('ENOENT') })
  showSaveDialog.mockResolvedValue({ canceled: true })
  expect(await run('export', undefined)).toEqual({ value: false })
})
