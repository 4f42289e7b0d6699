/**
 * The frames of a page. As in Electron, a frame keeps its `WebFrameMain` and tree-node id for life, while each document
 * in it has new process and routing ids: what is sent to the object after a navigation reaches the new document.
 */
import type { WebFrameMain, WebSource } from 'electron'
import { lendFiles } from '../messages/large-values.ts'
import { PRELOAD_WORLD } from '../messages/page-scripts.ts'
import { type Message, toMessage } from '../messages/wire.ts'
import { fromPageUrl } from '../session/protocols.ts'
import { shellObject } from '../shell-object.ts'
import type { Page } from './page.ts'

/** A place in the page that shows one document after the other. */
export interface Frame {
  id: string
  webFrame: WebFrameMain
  parent?: Frame
  children: Set<Frame>
  document: FrameDocument
}

export interface FrameDocument {
  frame: Frame
  url: string
  origin: string
  isGone: boolean
  processId: number
  routingId: number
  webFrame: WebFrameMain
  /** Chromium's ids for the world of the page's own scripts and for the preload script's isolated world. */
  pageWorld: PromiseWithResolvers<string>
  preloadWorld: PromiseWithResolvers<string>
}

export interface FrameInfo {
  id: string
  url: string
  urlFragment?: string
  securityOrigin: string
}

interface ContextInfo {
  id: number
  name: string
  uniqueId: string
  origin: string
  auxData: { frameId: string; isDefault: boolean }
}

interface Initiator {
  stack?: { callFrames: { scriptId: string }[] }
}

export type Frames = ReturnType<typeof createFrames>

const STALE = 'Render frame was disposed before WebFrameMain could be accessed'
const KEPT_EVALUATIONS = 100
const NOT_CLONED = 'An object could not be cloned.'

let lastTreeNodeId = 0
let lastRoutingId = 0
let lastProcessId = 1000 // far from the routing ids, so that a mix-up of the two shows

export function createFrames(page: Page) {
  const frames = new Map<string, Frame>() // by Chromium's id
  const contexts = new Map<number, ContextInfo>()
  const scripts = new Map<string, number>() // with the context each runs in
  const evaluated: string[] = []
  const main = createFrame('') // the client may use it before Chromium has created the page

  page.handle({
    attached({ targetId }) {
      main.id = targetId
      frames.set(targetId, main)
    },
    'Runtime.executionContextCreated'({ context }: { context: ContextInfo }) {
      contexts.set(context.id, context)
      const frame = frames.get(context.auxData.frameId)
      if (frame) enterWorld(frame.document, context)
    },
    'Runtime.executionContextDestroyed'({ executionContextId }) {
      contexts.delete(executionContextId)
      for (const [script, context] of scripts)
        if (context === executionContextId) scripts.delete(script)
    },
    'Runtime.executionContextsCleared'() {
      contexts.clear()
      scripts.clear()
      evaluated.length = 0 // a new process counts from the beginning
    },
    'Debugger.scriptParsed'({ scriptId, executionContextId, url }) {
      scripts.set(scriptId, executionContextId)
      // Each look of the client or a test into the page is one more script.
      if (!url && evaluated.push(scriptId) > KEPT_EVALUATIONS) scripts.delete(evaluated.shift()!)
    },
  })

  return {
    main,
    byId: (id: string) => frames.get(id),
    byContext,
    byWebFrame: (wanted: WebFrameMain) =>
      subtreeOf(main).find(({ webFrame }) => webFrame === wanted),
    callPreload,
    deliver,
    execute,
    executeIsolated,

    attach(id: string, parentId: string) {
      const parent = frames.get(parentId)
      if (!parent) return
      const frame = createFrame(id, parent)
      frames.set(id, frame)
      parent.children.add(frame)
    },

    detach(id: string) {
      const frame = frames.get(id)
      if (frame) remove(frame)
    },

    /** The frame shows its next document. */
    replace(info: FrameInfo): FrameDocument | undefined {
      const frame = frames.get(info.id)
      if (!frame) return undefined
      retire(frame)
      const document = show(frame, info)
      // A frame's first document may inherit the worlds of the blank one.
      for (const context of contexts.values())
        if (context.auxData.frameId === frame.id) enterWorld(document, context)
      return document
    },

    /** The frame that started a navigation: its script is on the stack, or it is the request's referrer. */
    findInitiator(frame: Frame, { stack }: Initiator, { Referer = '' }: { Referer?: string }) {
      const referrer = fromPageUrl(Referer)
      const documents = [frame, ...subtreeOf(main)].map(({ document }) => document)
      const found =
        byContext(scripts.get(stack?.callFrames[0]?.scriptId ?? '') ?? 0) ??
        documents.find(({ url }) => url === referrer) ??
        documents.find(({ origin }) => `${origin}/` === referrer)
      const likely = frame.document.url ? frame : (frame.parent ?? frame)
      return (found ?? likely.document).webFrame
    },

    /** When the page is closed. */
    retireAll: () => retire(main),
  }

  function createFrame(id: string, parent?: Frame): Frame {
    const frame = { id, parent, children: new Set() } as object as Frame
    frame.webFrame = createWebFrame(frame)
    show(frame, { id, url: '', securityOrigin: '' })
    return frame
  }

  function show(frame: Frame, { url, urlFragment = '', securityOrigin }: FrameInfo): FrameDocument {
    frame.document = {
      frame,
      webFrame: frame.webFrame,
      url: fromPageUrl(url + urlFragment),
      origin: readOrigin(securityOrigin),
      isGone: false,
      processId: ++lastProcessId,
      routingId: ++lastRoutingId,
      pageWorld: Promise.withResolvers<string>(),
      preloadWorld: Promise.withResolvers<string>(),
    }
    return frame.document
  }

  /** Ends the frame's document and removes its child frames. */
  function retire(frame: Frame) {
    for (const child of frame.children) remove(child)
    frame.document.isGone = true
  }

  function remove(frame: Frame) {
    retire(frame)
    frames.delete(frame.id)
    frame.parent?.children.delete(frame)
  }

  function createWebFrame(frame: Frame): WebFrameMain {
    const isGone = () => frame.document.isGone
    const members: Partial<WebFrameMain> = {
      frameTreeNodeId: ++lastTreeNodeId,
      get processId() {
        return frame.document.processId
      },
      get routingId() {
        return frame.document.routingId
      },
      get url() {
        return frame.document.url
      },
      get origin() {
        return frame.document.origin
      },
      get parent() {
        return frame.parent?.webFrame ?? null
      },
      get top() {
        return main.webFrame
      },
      get frames() {
        return [...frame.children].map(child => child.webFrame)
      },
      get framesInSubtree() {
        return subtreeOf(frame).map(({ webFrame }) => webFrame)
      },
      get detached() {
        return isGone()
      },
      isDestroyed: isGone,
      send: (channel, ...args) => void deliver(frame.document, 'receive', channel, toMessage(args)),
      /** Unlike that of `WebContents`, this returns null for undefined. */
      executeJavaScript: async (code, userGesture) =>
        (await execute(frame, code, userGesture)) ?? null,
    }
    const outliving = ['frameTreeNodeId', 'detached', 'isDestroyed', 'executeJavaScript']
    return shellObject('WebFrameMain', members, { life: { isGone, complaint: STALE, outliving } })
  }

  async function execute(frame: Frame, code: string, userGesture?: boolean) {
    if (frame.document.isGone) throw new Error(STALE)
    return run(frame.document, code, userGesture)
  }

  /** A world with the page's nodes, but with its own objects. Scripts with the same id share one. */
  async function executeIsolated(
    { id, document }: Frame,
    worldId: number,
    scripts: WebSource[],
    userGesture?: boolean,
  ) {
    const world = { frameId: id, worldName: `isolated world ${worldId}` }
    const { executionContextId: contextId } = await page.send('Page.createIsolatedWorld', world)
    const run = ({ code }: WebSource) => runIn(document, { contextId }, code, userGesture)
    const [first] = await Promise.all(scripts.map(run))
    return first
  }

  async function run(document: FrameDocument, expression: string, userGesture?: boolean) {
    const uniqueContextId = await document.pageWorld.promise
    return runIn(document, { uniqueContextId }, expression, userGesture)
  }

  /** As in Electron, this never settles when the frame navigates away meanwhile. */
  async function runIn(
    document: FrameDocument,
    world: { contextId: number } | { uniqueContextId: string },
    expression: string,
    userGesture?: boolean,
  ) {
    const send = (method: string, params: object) =>
      page.send(method, params).catch(async () => {
        await page.caughtUp()
        if (document.isGone) await new Promise(() => {})
        throw new Error(NOT_CLONED)
      })
    const how = { userGesture, awaitPromise: true, allowUnsafeEvalBlockedByCSP: false }
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      ...world,
      expression,
      ...how,
    })
    if (exceptionDetails) throw readException(exceptionDetails)
    if (result.type === 'function' || result.type === 'symbol') throw new Error(NOT_CLONED)
    if (result.unserializableValue) return Number(result.unserializableValue)
    if (!result.objectId) return result.value

    const { objectId } = result
    const copy = await send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: 'function () { return structuredClone(this) }',
      returnByValue: true,
    })
    if (copy.exceptionDetails) throw new Error(NOT_CLONED)
    return copy.result.value
  }

  /** Calls a function of preload-world.ts, unless the document has gone. */
  async function callPreload(document: FrameDocument, name: string, ...args: unknown[]) {
    const uniqueContextId = await document.preloadWorld.promise
    if (!document.isGone) page.order(...preloadCall(uniqueContextId, name, args))
  }

  /** Calls one of its functions that take a message: `receive` with a channel, or `settle` with the number of a call. */
  async function deliver(
    document: FrameDocument,
    name: 'receive' | 'settle',
    address: string | number,
    { text, bytes }: Message,
  ) {
    if (!bytes.length) return callPreload(document, name, address, text)
    await lendFiles(bytes, async files => {
      const uniqueContextId = await document.preloadWorld.promise
      if (document.isGone) return
      const call = preloadCall(uniqueContextId, name, [address, text, files.length])
      const { objectId } = (await page.send(...call)).result
      await page.send('DOM.setFileInputFiles', { objectId, files })
      const functionDeclaration = 'async function () { await this.read() }'
      await page.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration,
        awaitPromise: true,
      })
      page.order('Runtime.releaseObject', { objectId })
    }).catch(error => {
      if (!document.isGone) console.error(error)
    })
  }

  function preloadCall(uniqueContextId: string, name: string, args: unknown[]) {
    // Arguments, not an expression: Chromium would compile them as source text.
    const functionDeclaration = `(...args) => devshell.${name}(...args)`
    const call = { uniqueContextId, functionDeclaration, arguments: args.map(value => ({ value })) }
    return ['Runtime.callFunctionOn', call] as const
  }

  function enterWorld(document: FrameDocument, { name, uniqueId, origin, auxData }: ContextInfo) {
    if (name === PRELOAD_WORLD) document.preloadWorld.resolve(uniqueId)
    if (!auxData.isDefault) return
    document.pageWorld.resolve(uniqueId)
    document.origin = readOrigin(origin) // right also for a blank frame, which inherits it
  }

  function byContext(id: number): FrameDocument | undefined {
    return frames.get(contexts.get(id)?.auxData.frameId ?? '')?.document
  }
}

function subtreeOf(frame: Frame): Frame[] {
  return [frame, ...[...frame.children].flatMap(subtreeOf)]
}

/** An opaque origin is "null", as in a page's `location.origin`. */
function readOrigin(origin: string): string {
  if (origin.startsWith('file:')) return 'file://'
  return /^[^:]+:\/\/./.test(origin) ? fromPageUrl(`${origin}/`).replace(/\/$/, '') : 'null'
}

interface ExceptionDetails {
  text: string
  exception?: { subtype?: string; className?: string; description?: string; value?: unknown }
}

/** Rebuilds what a script has thrown: an error with its name and message, any other value as it is. */
function readException({ text, exception }: ExceptionDetails): unknown {
  if (exception?.subtype !== 'error') return exception?.value ?? new Error(text)
  const [, name = 'Error', message = ''] =
    /^(\w+): (.*?)(?:\n {4}at .*)?$/s.exec(exception.description ?? '') ?? []
  return Object.assign(new Error(message), { name })
}
