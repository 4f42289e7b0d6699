/** Receives what preload-world.ts sends to the main process. */
import type { EventEmitter } from 'node:events'
import { Script } from 'node:vm'
import type { ContextMenuParams, WebContents } from 'electron'
import type { FrameDocument, Frames } from '../page/frames.ts'
import type { Page } from '../page/page.ts'
import type { createPopups } from '../page/popups.ts'
import type { DevshellSession } from '../session/session.ts'
import { tell } from '../shell-object.ts'
import { askListeners, invokeHandler, tellListeners } from './ipc.ts'
import { readBytes } from './large-values.ts'
import { callNode } from './node-calls.ts'
import { createAnswering } from './page-scripts.ts'
import { fromMessage, toMessage, toText } from './wire.ts'

/** The page waits for the answer, and can't hand over large values until it has it. So these overtake them. */
const BLOCKING = new Set(['sendSync', 'nodeSync', 'mayOpen', 'mayRead', 'compile'])

interface MessagesOptions {
  page: Page
  frames: Frames
  popups: ReturnType<typeof createPopups>
  contents: WebContents
  events: EventEmitter
}

export function receivePageMessages({ page, frames, popups, contents, events }: MessagesOptions) {
  const answer = createAnswering(page)
  /** By document: the last message that waits for large values, its own or those of one that was sent before it. */
  const waiting = new WeakMap<FrameDocument, Promise<void>>()
  const describe = (document: FrameDocument, channel: string, args: unknown[]) => ({
    sender: contents,
    document,
    channel,
    args,
  })

  /** The first argument of a question is the id under which the page waits for the reply. */
  // biome-ignore lint/suspicious/noExplicitAny: each kind of message has its own arguments
  const receivers: Record<string, (document: FrameDocument, ...args: any[]) => unknown> = {
    send: (document, channel, args) => tellListeners(describe(document, channel, args)),
    async sendSync(document, id, channel, args) {
      answer(document, id, JSON.stringify(await askListeners(describe(document, channel, args))))
    },
    async invoke(document, call, channel, args) {
      const outcome = await invokeHandler(describe(document, channel, args))
      await frames.deliver(document, 'settle', call, outcome)
    },

    nodeSync: async (document, id, name, args) =>
      answer(document, id, JSON.stringify(toText(await callNode(name, args)))),
    async node(document, call, name, args) {
      await frames.deliver(document, 'settle', call, toMessage(await callNode(name, args)))
    },

    mayOpen: (document, id, url, name, features) =>
      answer(document, id, JSON.stringify(popups.mayOpen(url, name, features, document))),
    mayRead(document, id) {
      const { permissionRequest } = (contents.session as DevshellSession).deciders
      const reply = (isAllowed: boolean) => answer(document, id, JSON.stringify(isAllowed))
      const isMainFrame = document.webFrame === contents.mainFrame
      const details = { isMainFrame, requestingUrl: document.url }
      if (permissionRequest) permissionRequest(contents, 'clipboard-read', reply, details)
      else reply(true)
    },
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
      console.error(`Unable to load preload script: ${file}`, error)
      tell(events, 'preload-error', file, error)
    },
  }

  /** Calls `receive` at once, unless it has to wait for large values. */
  function inTurn(
    document: FrameDocument,
    arrival: Promise<Uint8Array[]> | undefined,
    receive: (bytes?: Uint8Array[]) => void,
  ) {
    const before = waiting.get(document)
    if (!arrival && !before) return receive()
    const turn = Promise.all([arrival, before])
      .then(([bytes]) => receive(bytes))
      .catch(error => {
        if (!document.isGone) console.error(error)
      })
      .finally(() => {
        if (waiting.get(document) === turn) waiting.delete(document)
      })
    waiting.set(document, turn)
  }

  page.handle({
    'Runtime.bindingCalled'({ payload, executionContextId }) {
      const [kind, ...args] = JSON.parse(payload)
      const document = frames.byContext(executionContextId)
      if (!document) return
      const { text, sizes, blob } = Object(args.at(-1)) // a message of wire.ts, if it has a text
      const receive = (bytes?: Uint8Array[]) => {
        if (text !== undefined) args.splice(-1, 1, fromMessage({ text, bytes }))
        void receivers[kind]!(document, ...args)
      }
      if (BLOCKING.has(kind)) receive()
      else inTurn(document, blob && fetchBytes(document, blob, sizes), receive)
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

  async function fetchBytes(document: FrameDocument, blob: number, sizes: number[]) {
    const { result } = await page.send('Runtime.callFunctionOn', {
      uniqueContextId: await document.preloadWorld.promise,
      functionDeclaration: 'id => devshell.takeBlob(id)',
      arguments: [{ value: blob }],
    })
    return readBytes(page, result.objectId, sizes)
  }
}
