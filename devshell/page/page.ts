/**
 * One page of Chromium: takes commands from the first moment on, and tells what happens one event
 * after the other.
 */
import { browser, isHeadless } from '../chromium/browser.ts'
import type { Chromium, ProtocolEvent } from '../chromium/chromium.ts'

export interface Page {
  /** In the order of the calls, also before the page is there. Fails when the page has gone. */
  // biome-ignore lint/suspicious/noExplicitAny: each reader names what it takes
  send(method: string, params?: object): Promise<any>
  /** The same for who does not care for the answer, nor whether the page is still there. */
  order(method: string, params?: object): void
  /** Ends when everything has been told that happened so far. */
  caughtUp(): Promise<void>
  /** A second connection to it, with events of its own. */
  connect(listener: Listener): Promise<{ send: Page['send']; close(): Promise<void> }>
  /** Without asking the page. */
  close(): void
}

type Listener = (event: ProtocolEvent) => void

/** A page that another one has opened. It waits until its new owner has set it up. */
export interface Popup {
  targetId: string
  sessionId: string
  openerFrameId: string
}

/**
 * By the name of the event. Besides those of the protocol there are "attached", "popup" and "gone".
 */
export type PageHandlers = Record<
  string,
  // biome-ignore lint/suspicious/noExplicitAny: see above
  (params: any, sessionId?: string) => void | Promise<void>
>

interface PageOptions {
  /** Where its cookies and storage are; undefined for Chromium's own profile. */
  contextId: () => Promise<string | undefined>
  popup?: Popup
  /** One that takes time holds back the events that follow. */
  handlers: PageHandlers
  /** Gives the orders that have to be in place before anything runs in the page. */
  prepare?: (order: Page['order']) => void
}

const listeners = new Map<string, Listener>() // by session
const openers = new Map<string, Listener>() // by page
const arrived = new Map<string, string>() // sessions of pages that nobody has claimed yet
let connected: Promise<Chromium> | undefined

export function openPage({ contextId, popup, handlers, prepare }: PageOptions): Page {
  let isGone = false
  let told = Promise.resolve()
  let input = Promise.resolve()
  const tell: Listener = event => {
    if (event.method === 'gone') isGone = true
    told = told
      .then(() => handlers[event.method]?.(event.params, event.sessionId))
      .catch(error => {
        if (!isGone) console.error(error)
      })
  }
  /**
   * An order that comes too late has no effect, as in the shell; one that Chromium does not
   * understand is our fault.
   */
  const report = (error: Error) => {
    if (/-32601|Invalid parameters/.test(error.message)) console.error(error)
  }

  const attached = attach()
  attached.catch(() => {}) // each command fails with it

  async function attach() {
    const chromium = await connect()
    const { targetId, sessionId } = popup ?? (await createTarget(chromium, await contextId()))
    listeners.set(sessionId, tell)
    openers.set(targetId, tell)
    tell({ method: 'attached', params: { targetId } })
    const order: Page['order'] = (method, params) =>
      void chromium.send(method, params, sessionId).catch(report)
    // Chromium then draws a page in the background as if it were in front.
    order('Emulation.setFocusEmulationEnabled', { enabled: true })
    prepare?.(order)
    // Chromium loses track of a page that navigates before it runs.
    await chromium.send('Runtime.runIfWaitingForDebugger', {}, sessionId)
    return { chromium, targetId, sessionId }
  }

  async function send(method: string, params?: object) {
    const { chromium, sessionId } = await attached
    // Chromium itself would let a script overtake a key or a click.
    if (method === 'Runtime.evaluate') await input
    const answer = chromium.send(method, params, sessionId)
    if (method.startsWith('Input.')) input = answer.catch(() => {})
    return answer
  }

  return {
    send,
    order: (method, params) => void send(method, params).catch(report),
    caughtUp: () => told,
    async connect(listener) {
      const { chromium, targetId } = await attached
      const target = { targetId, flatten: true }
      const { sessionId } = await chromium.send('Target.attachToTarget', target)
      listeners.set(sessionId, listener)
      return {
        send: (method, params) => chromium.send(method, params, sessionId),
        close: () => chromium.send('Target.detachFromTarget', { sessionId }),
      }
    },
    close() {
      const close = ({ chromium, targetId }: Awaited<typeof attached>) =>
        chromium.send('Target.closeTarget', { targetId })
      attached.then(close).catch(report)
    },
  }
}

/** The page that has opened it hangs until the new one runs, which is to load nothing. */
export async function refusePopup({ sessionId }: Popup, url: string): Promise<void> {
  const chromium = await connect()
  const send = (method: string, params?: object) =>
    chromium.send(method, params, sessionId).catch(() => {}) // it has gone already
  listeners.set(sessionId, async ({ method, params }) => {
    if (method !== 'Fetch.requestPaused') return
    await send('Fetch.failRequest', { requestId: params.requestId, errorReason: 'Aborted' })
    send('Page.close')
  })
  send('Fetch.enable')
  await send('Runtime.runIfWaitingForDebugger')
  if (!/^https?:/.test(url)) send('Page.close') // there is no request to wait for
}

async function createTarget(chromium: Chromium, browserContextId?: string) {
  const { targetId } = await chromium.send('Target.createTarget', {
    url: 'about:blank',
    browserContextId,
    // Without a screen all pages share one window: that is faster, and each is drawn all the same.
    ...(isHeadless() ? { background: true } : { newWindow: true }),
  })
  const sessionId = arrived.get(targetId)!
  arrived.delete(targetId)
  return { targetId, sessionId }
}

function connect(): Promise<Chromium> {
  connected ??= browser().then(async chromium => {
    chromium.listen(receive)
    await chromium.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    return chromium
  })
  return connected
}

function receive(event: ProtocolEvent) {
  if (event.sessionId) return listeners.get(event.sessionId)?.(event)
  if (event.method === 'Target.attachedToTarget') {
    const { sessionId, targetInfo, waitingForDebugger } = event.params
    if (!waitingForDebugger) return // a further connection to one that is known
    const { targetId, openerId, openerFrameId } = targetInfo
    const opener = openers.get(openerId)
    if (opener) opener({ method: 'popup', params: { targetId, sessionId, openerFrameId } })
    else arrived.set(targetId, sessionId)
  }
  if (event.method === 'Target.detachedFromTarget') {
    const { sessionId, targetId } = event.params
    const listener = listeners.get(sessionId)
    listener?.({ method: 'gone', params: {} })
    listeners.delete(sessionId)
    if (openers.get(targetId) === listener) openers.delete(targetId)
  }
}
