/** Receives what preload-world.ts sends to the main process. */
import type { EventEmitter } from 'node:events'
import { Script } from 'node:vm'
import type { ContextMenuParams, WebContents } from 'electron'
import type { FrameDocument, Frames } from '../page/frames.ts'
import type { Page } from '../page/page.ts'
import type { createPopups } from '../page/popups.ts'
import { tell } from '../shell-object.ts'
import { askListeners, invokeHandler, tellListeners } from './ipc.ts'
import { callNode, largeFileOf } from './node-calls.ts'
import { createAnswering } from './page-scripts.ts'
import { fromText } from './wire.ts'

interface MessagesOptions {
  page: Page
  frames: Frames
  popups: ReturnType<typeof createPopups>
  contents: WebContents
  events: EventEmitter
}

export function receivePageMessages({ page, frames, popups, contents, events }: MessagesOptions) {
  const answer = createAnswering(page)
  const read = (document: FrameDocument, channel: string, args: string) => ({
    sender: contents,
    document,
    channel,
    args: fromText(args) as unknown[],
  })

  /** The first argument of a question is the id under which the page waits for the reply. */
  // biome-ignore lint/suspicious/noExplicitAny: each kind of message has its own arguments
  const receivers: Record<string, (document: FrameDocument, ...args: any[]) => unknown> = {
    send: (document, channel, args) => tellListeners(read(document, channel, args)),
    async sendSync(document, id, channel, args) {
      answer(document, id, JSON.stringify(await askListeners(read(document, channel, args))))
    },
    async invoke(document, call, channel, args) {
      const settle = (value: string | null, error = '') =>
        frames.callPreload(document, 'settle', call, value, error)
      await invokeHandler(read(document, channel, args)).then(settle, error =>
        settle(null, error.message),
      )
    },

    nodeSync: async (document, id, name, args) =>
      answer(document, id, JSON.stringify(await callNode(name, args))),
    async node(document, call, name, args) {
      const file = await largeFileOf(name, args)
      if (file)
        await handOverFile(document, call, file).catch(() => {}) // the document has gone
      else await frames.callPreload(document, 'settle', call, await callNode(name, args))
    },

    mayOpen: (document, id, url, name, features) =>
      answer(document, id, JSON.stringify(popups.mayOpen(url, name, features, document))),
    form: (_document, url, body) => popups.noteForm(url, body),
    compile(document, id, text) {
      try {
        new Script(`(${text}\n)`)
        answer(document, id, `(${text}\n)`)
      } catch (error) {
        answer(document, id, `() => { throw new SyntaxError(${JSON.stringify(String(error))}) }`)
      }
    },

    title: (_document, title) => tell(events, 'page-title-updated', title, true),
    close: page.close,
    contextMenu: (document, params: Partial<ContextMenuParams>) =>
      tell(events, 'context-menu', {
        ...params,
        frame: document.webFrame,
        frameURL: document.url,
        pageURL: contents.getURL(),
      }),
    preloadError(_document, file, error) {
      console.error(`Unable to load preload script: ${file}`, fromText(error))
      tell(events, 'preload-error', file, fromText(error))
    },
  }

  async function handOverFile(document: FrameDocument, call: number, file: string) {
    const { result } = await page.send('Runtime.evaluate', {
      uniqueContextId: await document.preloadWorld.promise,
      expression: `devshell.createFileInput(${call})`,
    })
    await page.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [file] })
  }

  page.handle({
    'Runtime.bindingCalled'({ payload, executionContextId }) {
      const [kind, ...args] = JSON.parse(payload)
      const document = frames.byContext(executionContextId)
      if (document) void receivers[kind]!(document, ...args)
    },

    /** `getPathForFile` of preload-world.ts pauses the page until it has the path. */
    async 'Debugger.paused'({ callFrames: [{ functionName, callFrameId }] }) {
      if (functionName !== 'getPathForFile') return // a pause of the client's own debugger
      const evaluate = (expression: string) =>
        page.send('Debugger.evaluateOnCallFrame', { callFrameId, expression })
      const { result } = await evaluate('question.file')
      const { path } = await page
        .send('DOM.getFileInfo', { objectId: result.objectId })
        .catch(() => ({ path: '' })) // a Blob that is no File
      await evaluate(`question.path = ${JSON.stringify(path)}`)
      page.order('Debugger.resume')
    },
  })
}
