/** One Chromium page: it accepts commands before it exists, and hands out its events one after the other. */
import { setTimeout } from 'node:timers/promises'
import { browser } from '../chromium/browser.ts'
import type { Chromium, ProtocolEvent } from '../chromium/chromium.ts'

export interface Page {
  /** An event's handlers run in the order in which they were given. An asynchronous one holds back what follows. */
  handle(handlers: PageHandlers): void
  /** Commands go out in the order of the calls. Rejects when the page has gone. */
  // biome-ignore lint/suspicious/noExplicitAny: each reader names what it takes
  send(method: string, params?: object): Promise<any>
  /** Like `send`, for a caller that needs no result and does not care whether the page is still there. */
  order(method: string, params?: object): void
  /** Resolves when all events so far have been handled. */
  caughtUp(): Promise<void>
  /** A second connection to the page, with events of its own. */
  connect(listener: Listener): Promise<{ send: Page['send']; close(): Promise<void> }>
  /**
   * A page that isn't drawn gets no frames, and input that waits for one never arrives: movements of the mouse and its
   * wheel.
   */
  setDrawn(isDrawn: boolean): void
  /** Closes the page without running `beforeunload`. */
  close(): void
}

/** By event name. Besides the DevTools protocol's events there are "attached", "popup", "foreignFrame" and "gone". */
type PageHandlers = Record<
  string,
  // biome-ignore lint/suspicious/noExplicitAny: see above
  (params: any) => void | Promise<void>
>

type Listener = (event: ProtocolEvent) => void

/** A page that another page has opened. Chromium holds it until `openPage` has set it up. */
export interface Popup {
  targetId: string
  openerFrameId: string
  /** Chromium pauses the opener meanwhile, and drops its input. */
  pausesOpener: boolean
  started: PromiseWithResolvers<void>
}

interface PageOptions {
  /** The browser context with the page's cookies and storage; undefined for Chromium's own profile. */
  contextId?: () => Promise<string | undefined>
  popup?: Popup
  /** Sends the commands that have to be in place before anything runs in the page. */
  prepare?: (order: Page['order']) => void
}

/** Chromium never replies to a key for a frame that is replaced at that moment, and all that follows would wait. */
const LONGEST_INPUT_MS = 10_000
/** Each new target gets a session, and waits until it is told to run. */
const HELD_AND_KNOWN = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }

const sessions = new Map<string, string>() // by page
const listeners = new Map<string, Listener>() // by session
let connected: Promise<Chromium> | undefined

export function openPage({ contextId, popup, prepare }: PageOptions = {}): Page {
  const handlers: Record<string, PageHandlers[string][]> = {}
  let isGone = false
  let told = Promise.resolve()
  let input: Promise<unknown> = Promise.resolve()
  let pausingPopup: Popup | undefined
  let crashes = 0
  let isDrawn = true
  let drawing = Promise.resolve()
  let stoppedDrawing = Promise.withResolvers<void>()
  const tell: Listener = ({ method, params }) => {
    if (method === 'gone') isGone = true
    told = told
      .then(async () => {
        for (const handle of handlers[method] ?? []) await handle(params)
      })
      .catch(error => {
        if (!isGone) console.error(error)
      })
  }

  const attached = attach()
  attached.catch(() => {}) // every command rejects with this error

  async function attach() {
    const chromium = await connect()
    const targetId = popup?.targetId ?? (await createTarget(chromium, await contextId?.()))
    const sessionId = sessions.get(targetId)!
    listeners.set(sessionId, event => {
      if (event.method === 'popup' && event.params.pausesOpener) pausingPopup = event.params
      if (event.method === 'Inspector.targetCrashed') crashes++
      if (event.method !== 'Target.attachedToTarget') return tell(event)
      const { sessionId, targetInfo } = event.params
      if (targetInfo.type === 'iframe') adoptFrame(chromium, sessionId)
      else void chromium.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(report)
    })
    tell({ method: 'attached', params: { targetId } })
    const order: Page['order'] = (method, params) =>
      void chromium.send(method, params, sessionId).catch(report)
    // Chromium holds new workers too, whether they are known here or not.
    const filter = [{ type: 'iframe' }, { type: 'worker' }]
    order('Target.setAutoAttach', { ...HELD_AND_KNOWN, filter })
    // Chromium then draws a page in the background as if it were in front.
    order('Emulation.setFocusEmulationEnabled', { enabled: true })
    prepare?.(order)
    // Chromium loses track of a page that is navigated before it runs, so commands wait for this. Not for a popup:
    // one in a new process replies only after its first request has been let through.
    const run = () => chromium.send('Runtime.runIfWaitingForDebugger', {}, sessionId)
    if (!popup) await run()
    else {
      // By this reply, the opener has dropped all input that was on its way.
      if (popup.pausesOpener)
        await chromium.send('Runtime.getIsolateId', {}, sessionId).catch(report)
      popup.pausesOpener = false
      run().catch(report).then(popup.started.resolve)
    }
    return { chromium, targetId, sessionId }
  }

  /** A web frame in a file page has a process and a session of its own; its requests are decided as the page's are. */
  const askedBy = new Map<string, string>() // session, by request
  function adoptFrame(chromium: Chromium, frameSession: string) {
    tell({ method: 'foreignFrame', params: {} })
    listeners.set(frameSession, event => {
      if (event.method !== 'Fetch.requestPaused') return
      askedBy.set(event.params.requestId, frameSession)
      tell(event)
    })
    for (const method of ['Fetch.enable', 'Runtime.runIfWaitingForDebugger'])
      void chromium.send(method, {}, frameSession).catch(report)
  }

  async function send(method: string, params?: { requestId?: string }) {
    const { chromium, sessionId: ownSession } = await attached
    const sessionId = askedBy.get(params?.requestId ?? '') ?? ownSession
    askedBy.delete(params?.requestId ?? '')
    // Chromium itself would let a script overtake a key or a click.
    if (method.startsWith('Runtime.')) await Promise.race([input, stoppedDrawing.promise])
    return inTurn(method, () => chromium.send(method, params, sessionId))
  }

  /** A minimized window of Chromium draws nothing, and opens no lists. */
  async function followDrawing() {
    const { chromium, targetId, sessionId } = await attached
    if (isGone) return // Chromium would end with the window of a page that closes itself
    const { windowId } = await chromium.send('Browser.getWindowForTarget', { targetId })
    const bounds = { windowState: isDrawn ? 'normal' : 'minimized' }
    await chromium.send('Browser.setWindowBounds', { windowId, bounds })
    const focus = { enabled: isDrawn }
    await chromium.send('Emulation.setFocusEmulationEnabled', focus, sessionId)
  }

  /** Input goes one after the other: Chromium doesn't tell which one a reply is for. A crash ends what was on its way. */
  function inTurn(method: string, sendNow: () => Promise<unknown>): Promise<unknown> {
    if (!method.startsWith('Input.')) return sendNow()
    const crashesBefore = crashes
    const answer = input.then(() => (crashes === crashesBefore ? deliver(sendNow) : undefined))
    input = answer.catch(() => {})
    return answer
  }

  /** A page that waits in `window.open` gets its input afterwards, as in Electron. */
  async function deliver(sendInput: () => Promise<unknown>): Promise<unknown> {
    await pausingPopup?.started.promise
    const limit = setTimeout(LONGEST_INPUT_MS, undefined, { ref: false })
    const answer = await Promise.race([sendInput(), limit])
    return pausingPopup?.pausesOpener ? deliver(sendInput) : answer
  }

  return {
    handle(more) {
      for (const [name, handler] of Object.entries(more))
        handlers[name] = [...(handlers[name] ?? []), handler]
    },
    send,
    order: (method, params) => void send(method, params).catch(report),
    caughtUp: () => told,
    setDrawn(next) {
      if (next === isDrawn) return
      isDrawn = next
      if (isDrawn) stoppedDrawing = Promise.withResolvers()
      else stoppedDrawing.resolve()
      drawing = drawing.then(followDrawing).catch(report)
    },
    async connect(listener) {
      const { chromium, targetId } = await attached
      const target = { targetId, flatten: true }
      const { sessionId } = await chromium.send('Target.attachToTarget', target)
      listeners.set(sessionId, listener)
      return {
        send: (method, params) => inTurn(method, () => chromium.send(method, params, sessionId)),
        close: () => chromium.send('Target.detachFromTarget', { sessionId }),
      }
    },
    close() {
      Promise.all([attached, drawing])
        .then(([{ chromium, targetId }]) => chromium.send('Target.closeTarget', { targetId }))
        .catch(report)
    },
  }
}

/** A command for a page that has gone has no effect, as in Electron. One that Chromium rejects as malformed is a bug. */
function report(error: Error) {
  if (/-32601|Invalid parameters/.test(error.message)) console.error(error)
}

async function createTarget(chromium: Chromium, browserContextId?: string): Promise<string> {
  const { targetId } = await chromium.send('Target.createTarget', {
    url: 'about:blank',
    browserContextId,
    background: true, // all pages are tabs of one window, which is cheaper than a window each
  })
  return targetId
}

function connect(): Promise<Chromium> {
  connected ??= browser().then(async chromium => {
    chromium.listen(receive)
    const filter = [{ type: 'page' }, { type: 'service_worker' }]
    await chromium.send('Target.setAutoAttach', { ...HELD_AND_KNOWN, filter })
    return chromium
  })
  return connected
}

function receive(event: ProtocolEvent) {
  const { method, params, sessionId } = event
  if (sessionId) listeners.get(sessionId)?.(event)
  else if (params.targetInfo?.type === 'service_worker') void adoptWorker(params)
  else if (method === 'Target.attachedToTarget') arrive(params)
  else if (method === 'Target.detachedFromTarget') leave(params)
}

type AdoptWorker = (
  worker: Pick<Page, 'handle' | 'send' | 'order'>,
  url: string,
  contextId: string,
) => void
let adopt: AdoptWorker = () => {}
export function whenServiceWorkerStarts(listener: AdoptWorker) {
  adopt = listener
}

async function adoptWorker({ sessionId, targetInfo }: ProtocolEvent['params']) {
  const chromium = await connect()
  const handlers: PageHandlers = {}
  listeners.set(sessionId, ({ method, params }) => void handlers[method]?.(params))
  const send: Page['send'] = (method, params) => chromium.send(method, params, sessionId)
  const order: Page['order'] = (method, params) => void send(method, params).catch(report)
  const handle: Page['handle'] = more => void Object.assign(handlers, more)
  adopt({ handle, send, order }, targetInfo.url, targetInfo.browserContextId)
  order('Runtime.runIfWaitingForDebugger')
}

function arrive({ sessionId, targetInfo, waitingForDebugger }: ProtocolEvent['params']) {
  if (!waitingForDebugger) return // a further connection to a page that is known
  const { targetId, openerId, openerFrameId, canAccessOpener } = targetInfo
  sessions.set(targetId, sessionId)
  const opener = listeners.get(sessions.get(openerId) ?? '')
  const started = Promise.withResolvers<void>()
  const popup: Popup = { targetId, openerFrameId, pausesOpener: canAccessOpener, started }
  opener?.({ method: 'popup', params: popup })
}

function leave({ sessionId, targetId }: ProtocolEvent['params']) {
  listeners.get(sessionId)?.({ method: 'gone', params: {} })
  listeners.delete(sessionId)
  if (sessions.get(targetId) === sessionId) sessions.delete(targetId)
}
