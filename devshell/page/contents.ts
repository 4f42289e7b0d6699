/** The shell's `webContents`: one page of Chromium as the client sees it. */
import { randomUUID } from 'node:crypto'
import { pathToFileURL } from 'node:url'
import type { NativeImage, WebContents, WebPreferences } from 'electron'
import { app } from '../app/app.ts'
import { createAppEvent } from '../app/app-event.ts'
import { browser } from '../chromium/browser.ts'
import { nativeImage } from '../desktop/native-image.ts'
import { emit } from '../emit.ts'
import { createPageMessages } from '../messages/page-messages.ts'
import { installPageScripts } from '../messages/page-scripts.ts'
import { mortal } from '../mortal.ts'
import { answerRequest, type DevshellSession, session as sessions } from '../session/session.ts'
import { gap, withClearGaps } from '../unavailable.ts'
import { createDebugger } from './debugger.ts'
import { createFrames } from './frames.ts'
import { createInput } from './input.ts'
import { createNavigations } from './navigation.ts'
import { createHistory } from './navigation-history.ts'
import { openPage, type Page, type PageHandlers, type Popup } from './page.ts'
import { createPageLife } from './page-life.ts'
import { createPageSurface } from './page-surface.ts'
import { createPopups } from './popups.ts'
import { addContents, focusContents, removeContents, webContents } from './web-contents.ts'
import { readZoom, rememberZoom } from './zoom-memory.ts'

/** The shell's own steps of zooming. */
const ZOOM_STEP = 1.2

let lastId = 0

export function createContents(preferences: WebPreferences = {}, popup?: Popup): WebContents {
  const session = sessionFor(preferences)
  let isInspected = false
  let title = ''
  let userAgent = session.getUserAgent()

  const tell = (name: string, ...args: unknown[]) => void emit(contents, name, ...args)
  const handlers: PageHandlers = {} // filled below, before the first event
  const page = openPage({ contextId: session.browserContextId, popup, handlers, prepare })
  const frames = createFrames(page)
  const surface = createPageSurface(page)
  const { history, refresh } = createHistory(page)
  const navigations = createNavigations({ page, frames, refreshHistory: refresh, tell })
  const popups = createPopups({ frames, preferences, tell })
  const life = createPageLife({ page, tell, onEnd: end })
  const mainFrame = () => frames.main.document.webFrame
  const callPreload = (name: string, ...args: unknown[]) =>
    frames.callPreload(frames.main.document, name, ...args)

  const members = {
    id: ++lastId,
    session,
    navigationHistory: history,
    debugger: createDebugger(page),
    get mainFrame() {
      return mainFrame()
    },
    getType: () => 'window',
    getProcessId: () => mainFrame().processId,
    isDestroyed: life.isGone,
    isCrashed: life.isCrashed,

    getURL: navigations.getUrl,
    getTitle: () => title,
    isLoading: navigations.isLoading,
    isLoadingMainFrame: navigations.isLoadingMainFrame,
    loadURL(url, { httpReferrer = '', userAgent, ...unknown } = {}) {
      for (const name of Object.keys(unknown)) throw gap(`loadURL with ${name}`)
      if (userAgent) members.setUserAgent(userAgent)
      return navigations.load(
        url,
        typeof httpReferrer === 'string' ? httpReferrer : httpReferrer.url,
      )
    },
    loadFile(file, { query, search, hash } = {}) {
      const url = pathToFileURL(file)
      url.search = search ?? String(new URLSearchParams(query))
      url.hash = hash ?? ''
      return navigations.load(url.href)
    },
    reload: () => page.order('Page.reload'),
    reloadIgnoringCache: () => page.order('Page.reload', { ignoreCache: true }),
    stop: () => page.order('Page.stopLoading'),
    setWindowOpenHandler: popups.setHandler,

    send: (channel, ...args) => mainFrame().send(channel, ...args),
    /** As in the shell, not while the page loads. */
    async executeJavaScript(code, userGesture) {
      if (!navigations.getUrl() || navigations.isLoadingMainFrame())
        await new Promise<void>(resolve => contents.once('did-stop-loading', resolve))
      return mainFrame().executeJavaScript(code, userGesture)
    },
    async insertCSS(css) {
      const key = randomUUID()
      await callPreload('addStyle', key, css)
      return key
    },
    removeInsertedCSS: key => callPreload('removeStyle', key),

    getZoomFactor: surface.getZoomFactor,
    setZoomFactor: zoom,
    getZoomLevel: () => Math.log(surface.getZoomFactor()) / Math.log(ZOOM_STEP),
    setZoomLevel: level => zoom(ZOOM_STEP ** level),
    getUserAgent: () => userAgent,
    setUserAgent(text) {
      userAgent = text
      page.order('Emulation.setUserAgentOverride', { userAgent })
    },
    capturePage: async area =>
      nativeImage.createFromBuffer(await surface.capture(area)) as NativeImage,

    sendInputEvent: createInput({ page, tell, getZoomFactor: surface.getZoomFactor }),
    ...createEditing(page),
    focus: () => focusContents(contents),
    isFocused: () => webContents.getFocusedWebContents() === contents,

    // There is no inspector; the client can only see whether it has opened one.
    isDevToolsOpened: () => isInspected,
    openDevTools: () => inspect(true),
    closeDevTools: () => inspect(false),
    toggleDevTools: () => inspect(!isInspected),
    inspectElement: () => inspect(true),

    forcefullyCrashRenderer: () => page.order('Page.crash'),
    close(options) {
      if (options?.waitForBeforeUnload) void life.requestClose()
      else page.close()
    },
  } satisfies Partial<WebContents>

  const mortalMembers = mortal(members, {
    isGone: life.isGone,
    complaint: 'Object has been destroyed',
    outliving: ['id', 'isDestroyed'],
  })
  const contents = withClearGaps('webContents', mortalMembers) as unknown as WebContents

  const messages = createPageMessages({
    page,
    frames,
    contents,
    tell,
    mayOpen: popups.mayOpen,
    setTitle(text) {
      title = text
      tell('page-title-updated', createAppEvent(), title, true)
    },
    close: page.close,
  })

  Object.assign(handlers, {
    ...navigations.handlers,
    ...messages,
    ...life.handlers,
    attached: ({ targetId }) => frames.nameMain(targetId),
    popup: popups.receive,
    'Page.windowOpen': popups.announce,

    'Runtime.executionContextCreated': ({ context }) => frames.addContext(context),
    'Runtime.executionContextDestroyed': ({ executionContextId }) =>
      frames.removeContext(executionContextId),
    'Runtime.executionContextsCleared': frames.clearContexts,
    'Debugger.scriptParsed': frames.addScript,

    async 'Fetch.requestPaused'(params, sessionId = '') {
      const { requestId, request, resourceType, frameId, networkId } = params
      const isNew = !params.responseStatusCode && !params.responseErrorReason
      const refused =
        isNew &&
        (isForTabStrip(params) ||
          (resourceType === 'Document' &&
            !navigations.mayRequest(networkId, request.url, 'redirectedRequestId' in params)))
      if (refused) return page.order('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      const frame = frames.byId(frameId)?.document.webFrame
      const from = { browser: await browser(), sessionId, webContents: contents, frame }
      void answerRequest(session, { ...from, requestId, request, resourceType })
    },
  } satisfies PageHandlers)

  function prepare(order: Page['order']) {
    for (const domain of ['Page', 'Runtime', 'Debugger', 'Network', 'Log', 'Fetch'])
      order(`${domain}.enable`)
    order('Page.setLifecycleEventsEnabled', { enabled: true })
    // The client is to see every request, and what such a worker asks for would pass it by.
    order('Network.setBypassServiceWorker', { bypass: true })
    order('Emulation.setUserAgentOverride', { userAgent })
    installPageScripts(order, {
      preloads: preloadsOf(preferences, session),
      inSubFrames: preferences.nodeIntegrationInSubFrames ?? false,
      additionalArguments: preferences.additionalArguments ?? [],
    })
  }

  function zoom(factor: number) {
    rememberZoom(session, navigations.getUrl(), factor)
    surface.setZoomFactor(factor)
  }

  function inspect(wanted: boolean) {
    if (isInspected === wanted) return
    isInspected = wanted
    tell(wanted ? 'devtools-opened' : 'devtools-closed')
  }

  function end() {
    frames.retireAll()
    navigations.giveUp()
    removeContents(contents)
  }

  addContents(contents, { surface, ...life })
  contents.on('did-navigate', (_event, url) => {
    life.repeatRequest()
    const factor = readZoom(session, url)
    if (factor !== surface.getZoomFactor()) surface.setZoomFactor(factor)
  })
  contents.on('render-process-gone', (_event, details) => {
    emit(app, 'render-process-gone', createAppEvent(), contents, details)
  })
  emit(app, 'web-contents-created', createAppEvent(), contents)
  return contents
}

function sessionFor(preferences: WebPreferences): DevshellSession {
  if (preferences.contextIsolation === false) throw gap('contextIsolation: false')
  if (preferences.nodeIntegration) throw gap('nodeIntegration: true')
  return (
    (preferences.session as DevshellSession) ?? sessions.fromPartition(preferences.partition ?? '')
  )
}

/** Those of the session come first. */
function preloadsOf({ preload }: WebPreferences, session: DevshellSession): string[] {
  const ofSession = session.getPreloadScripts().filter(({ type }) => type === 'frame')
  return [...ofSession.map(({ filePath }) => filePath), ...(preload ? [preload] : [])]
}

/** Chromium fetches an icon for a tab that the shell does not have. */
function isForTabStrip({ resourceType, request }: { resourceType: string; request: AnyRequest }) {
  return resourceType === 'Other' && /^image\//.test(request.headers.Accept ?? '')
}
type AnyRequest = { headers: Record<string, string> }

function createEditing(page: Page) {
  const run = (command: string) => () =>
    page.order('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  return {
    undo: run('undo'),
    redo: run('redo'),
    cut: run('cut'),
    copy: run('copy'),
    paste: run('paste'),
    delete: run('delete'),
    selectAll: run('selectAll'),
  }
}
