/** The frames of a page. Each document gets an object of its own, which goes stale when the next one replaces it. */
import type { WebFrameMain } from 'electron'
import { PRELOAD_WORLD } from '../messages/page-scripts.ts'
import { toText } from '../messages/wire.ts'
import { fromPageUrl } from '../session/protocols.ts'
import { shellObject } from '../shell-object.ts'
import type { Page } from './page.ts'

/** A place in the page that shows one document after the other. */
export interface Frame {
  id: string
  treeNodeId: number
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
  /** Chromium's names for the world of the page's own scripts and for that of the preload scripts. */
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
const NOT_CLONED = 'An object could not be cloned.'

let lastTreeNodeId = 0
let lastRoutingId = 0
let lastProcessId = 0

export function createFrames(page: Page) {
  const processId = ++lastProcessId
  const frames = new Map<string, Frame>() // by Chromium's id
  const contexts = new Map<number, ContextInfo>()
  const scripts = new Map<string, Frame>()
  const main = createFrame('') // can be talked about before Chromium has made it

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
    'Runtime.executionContextDestroyed': ({ executionContextId }) =>
      void contexts.delete(executionContextId),
    'Runtime.executionContextsCleared'() {
      contexts.clear()
      scripts.clear()
    },
    'Debugger.scriptParsed'({ scriptId, executionContextId }) {
      const frame = byContext(executionContextId)?.frame
      if (frame) scripts.set(scriptId, frame)
    },
  })

  return {
    main,
    byId: (id: string) => frames.get(id),
    byContext,
    callPreload,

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
      // The first one after a blank document may inherit its worlds.
      for (const context of contexts.values())
        if (context.auxData.frameId === frame.id) enterWorld(document, context)
      return document
    },

    /** Which frame sends this one elsewhere: its script is on the stack, or the request refers to it. */
    findInitiator(frame: Frame, { stack }: Initiator, { Referer = '' }: { Referer?: string }) {
      const referrer = fromPageUrl(Referer)
      const documents = [frame, ...subtreeOf(main)].map(({ document }) => document)
      const found =
        scripts.get(stack?.callFrames[0]?.scriptId ?? '')?.document ??
        documents.find(({ url }) => url === referrer) ??
        documents.find(({ origin }) => `${origin}/` === referrer)
      const likely = frame.document.url ? frame : (frame.parent ?? frame)
      return (found ?? likely.document).webFrame
    },

    /** When the page is closed. */
    retireAll: () => retire(main),
  }

  function createFrame(id: string, parent?: Frame): Frame {
    const frame = {
      id,
      treeNodeId: ++lastTreeNodeId,
      parent,
      children: new Set(),
    } as object as Frame
    show(frame, { id, url: '', securityOrigin: '' })
    return frame
  }

  function show(frame: Frame, { url, urlFragment = '', securityOrigin }: FrameInfo): FrameDocument {
    const document = {
      frame,
      url: fromPageUrl(url + urlFragment),
      origin: readOrigin(securityOrigin),
      isGone: false,
      processId,
      routingId: ++lastRoutingId,
      pageWorld: Promise.withResolvers<string>(),
      preloadWorld: Promise.withResolvers<string>(),
    } as FrameDocument
    document.webFrame = createWebFrame(document)
    frame.document = document
    return document
  }

  /** With everything in it. */
  function retire(frame: Frame) {
    for (const child of frame.children) remove(child)
    frame.document.isGone = true
  }

  function remove(frame: Frame) {
    retire(frame)
    frames.delete(frame.id)
    frame.parent?.children.delete(frame)
  }

  function createWebFrame(document: FrameDocument): WebFrameMain {
    const { frame } = document
    const members: Partial<WebFrameMain> = {
      frameTreeNodeId: frame.treeNodeId,
      processId,
      routingId: document.routingId,
      get url() {
        return document.url
      },
      get origin() {
        return document.origin
      },
      get parent() {
        return frame.parent?.document.webFrame ?? null
      },
      get top() {
        return main.document.webFrame
      },
      get frames() {
        return [...frame.children].map(child => child.document.webFrame)
      },
      get framesInSubtree() {
        return subtreeOf(frame).map(({ document }) => document.webFrame)
      },
      get detached() {
        return document.isGone
      },
      isDestroyed: () => document.isGone,
      send: (channel, ...args) => void callPreload(document, 'receive', channel, toText(args)),
      async executeJavaScript(code, userGesture) {
        if (document.isGone) throw new Error(STALE)
        return run(document, code, userGesture)
      },
    }
    const life = {
      isGone: () => document.isGone,
      complaint: STALE,
      outliving: ['frameTreeNodeId', 'detached', 'isDestroyed', 'executeJavaScript'],
    }
    return shellObject('WebFrameMain', members, { life })
  }

  /** Never ends when the frame navigates away meanwhile, as in the shell. */
  async function run(document: FrameDocument, expression: string, userGesture?: boolean) {
    const uniqueContextId = await document.pageWorld.promise
    const send = (method: string, params: object) =>
      page.send(method, params).catch(async () => {
        await page.caughtUp()
        if (document.isGone) await new Promise(() => {})
        throw new Error(NOT_CLONED)
      })
    const how = { userGesture, awaitPromise: true, allowUnsafeEvalBlockedByCSP: false }
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      uniqueContextId,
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

  /** A function of preload-world.ts. A document that has gone meanwhile hears nothing. */
  async function callPreload(document: FrameDocument, name: string, ...args: unknown[]) {
    const uniqueContextId = await document.preloadWorld.promise
    const expression = `devshell.${name}(...${JSON.stringify(args)})`
    if (!document.isGone) page.order('Runtime.evaluate', { uniqueContextId, expression })
  }

  function enterWorld(document: FrameDocument, { name, uniqueId, origin, auxData }: ContextInfo) {
    if (name === PRELOAD_WORLD) document.preloadWorld.resolve(uniqueId)
    if (!auxData.isDefault) return
    document.pageWorld.resolve(uniqueId)
    document.origin = readOrigin(origin) // also where it is inherited
  }

  function byContext(id: number): FrameDocument | undefined {
    return frames.get(contexts.get(id)?.auxData.frameId ?? '')?.document
  }
}

function subtreeOf(frame: Frame): Frame[] {
  return [frame, ...[...frame.children].flatMap(subtreeOf)]
}

/** One that belongs to nobody else is "null", as pages write it. */
function readOrigin(origin: string): string {
  if (origin.startsWith('file:')) return 'file://'
  return /^[^:]+:\/\/./.test(origin) ? fromPageUrl(`${origin}/`).replace(/\/$/, '') : 'null'
}

interface ExceptionDetails {
  text: string
  exception?: { subtype?: string; className?: string; description?: string; value?: unknown }
}

/** What a script throws arrives here as it is, an error with its name and text. */
function readException({ text, exception }: ExceptionDetails): unknown {
  if (exception?.subtype !== 'error') return exception?.value ?? new Error(text)
  const [, name = 'Error', message = ''] =
    /^(\w+): (.*?)(?:\n {4}at .*)?$/s.exec(exception.description ?? '') ?? []
  return Object.assign(new Error(message), { name })
}
