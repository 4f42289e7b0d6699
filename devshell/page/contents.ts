/** Electron's `WebContents`: one Chromium page as the client sees it. */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { WebContents, WebPreferences } from 'electron'
import { app, NAVIGATOR_PLATFORM } from '../app/app.ts'
import { nativeImage } from '../desktop/native-image.ts'
import { screen } from '../desktop/screen.ts'
import { makers } from '../makers.ts'
import { receivePageMessages } from '../messages/page-messages.ts'
import { installPageScripts } from '../messages/page-scripts.ts'
import { partsOf, session as sessions } from '../session/session.ts'
import { gap, shellObject, tell } from '../shell-object.ts'
import { createDebugger } from './debugger.ts'
import { createElements } from './elements.ts'
import { createFileChoosers } from './file-choosers.ts'
import { createFrames } from './frames.ts'
import { createInput } from './input.ts'
import { createNavigations } from './navigation.ts'
import { createHistory } from './navigation-history.ts'
import { openPage, type Page, type Popup } from './page.ts'
import { createPageDialogs } from './page-dialogs.ts'
import { createPageLife } from './page-life.ts'
import { decidePageRequests } from './page-requests.ts'
import { decidePageSockets } from './page-sockets.ts'
import { createPageSurface } from './page-surface.ts'
import { createPopups } from './popups.ts'
import { createRareFrames } from './rare-frames.ts'
import { followServiceWorkers } from './service-workers.ts'
import { addContents, focusContents, removeContents, webContents } from './web-contents.ts'

let lastId = 0

export function createContents(given: WebPreferences = {}, popup?: Popup): WebContents {
  let preferences = given
  let isPrepared = false
  refuseUnavailable(preferences)
  const session = preferences.session ?? sessions.fromPartition(preferences.partition ?? '')
  const { contextId, downloads, localStorage, zoom } = partsOf(session)
  let userAgent = session.getUserAgent()
  let title = ''
  let webRtcPolicy = 'default'
  let isThrottled = preferences.backgroundThrottling ?? true
  let isInSight = true
  let hasCrashed = false

  const events = new EventEmitter()
  const page = openPage({ contextId, popup, prepare })
  const frames = createFrames(page)
  const surface = createPageSurface(page)
  const setRareFrames = createRareFrames(page)
  const { history, refresh } = createHistory(page)
  const navigations = createNavigations({ page, frames, refreshHistory: refresh, events })
  const popups = createPopups({ page, frames, getPreferences: () => preferences, events })
  const askInDialog = createPageDialogs(page)
  const life = createPageLife({
    page,
    events,
    askUser: question => askInDialog(question, contents),
    onEnd: end,
  })
  const input = createInput({ page, frames, events, getZoomFactor: surface.getZoomFactor })
  const mainFrame = frames.main.webFrame

  const inspector = createDebugger({ page, focus: comeToFront, ...input })
  const choosers = createFileChoosers({
    page,
    isTaken: inspector.takesFileChoosers,
    getWindow: () => makers.windowOf(contents),
  })

  const members: Partial<WebContents> & { getLastWebPreferences(): WebPreferences } = {
    id: ++lastId,
    session,
    navigationHistory: history,
    debugger: inspector.debugger,
    mainFrame,
    focusedFrame: mainFrame, // the focus is not followed into child frames
    isDestroyed: life.isGone,
    isCrashed: life.isCrashed,
    getLastWebPreferences: () => preferences,

    getType: () => 'window', // in Electron also for the page of a view
    getUserAgent: () => userAgent,
    setUserAgent(text) {
      userAgent = text
      sayWhoBrowses(page.order, text)
    },
    downloadURL(url) {
      if (!url.startsWith('blob:')) throw gap('downloadURL of anything but a blob')
      const link = JSON.stringify({ href: url, download: '' })
      const expression = `Object.assign(document.createElement('a'), ${link}).click()`
      page.order('Runtime.evaluate', { expression, userGesture: true })
    },

    getURL: navigations.getUrl,
    getTitle: () => title,
    isLoading: navigations.isLoading,
    isLoadingMainFrame: navigations.isLoadingMainFrame,
    isWaitingForResponse: navigations.isWaitingForResponse,
    loadURL: (url, options) => navigations.load(url, options),
    loadFile(file, { query, search = '', hash = '' } = {}) {
      const url = pathToFileURL(path.resolve(app.getAppPath(), file))
      Object.assign(url, { search: search || String(new URLSearchParams(query)), hash })
      return navigations.load(url.href)
    },
    stop: () => page.order('Page.stopLoading'),
    reload: navigations.reload,
    setWindowOpenHandler: popups.setHandler,

    send: (channel, ...args) => mainFrame.send(channel, ...args),
    async executeJavaScript(code, userGesture) {
      if (isStillLoading()) await untilLoaded()
      return frames.execute(frames.main, code, userGesture)
    },
    async executeJavaScriptInIsolatedWorld(worldId, scripts, userGesture) {
      if (isStillLoading()) await untilLoaded()
      return frames.executeIsolated(frames.main, worldId, scripts, userGesture)
    },
    async insertCSS(css) {
      const key = randomUUID()
      await frames.callPreload(frames.main.document, 'addStyle', key, css)
      return key
    },
    removeInsertedCSS: key => frames.callPreload(frames.main.document, 'removeStyle', key),

    getZoomFactor: surface.getZoomFactor,
    setZoomFactor(factor) {
      zoom.remember(navigations.getUrl(), factor)
      surface.setZoomFactor(factor)
    },
    // Only remembered: all pages are drawn off screen.
    isOffscreen: () => Boolean(preferences.offscreen),
    getBackgroundThrottling: () => isThrottled,
    setBackgroundThrottling(allowed) {
      isThrottled = allowed
      followSight()
    },
    // Chromium can be told for all pages at once only.
    getWebRTCIPHandlingPolicy: () => webRtcPolicy,
    setWebRTCIPHandlingPolicy(policy) {
      webRtcPolicy = policy
    },
    /** In the display's pixels, however finely the page was drawn. */
    async capturePage(area) {
      const { scaleFactor } = screen.getPrimaryDisplay()
      const { offscreen } = preferences
      const drawn = offscreen ? (Object(offscreen).deviceScaleFactor ?? 1) : scaleFactor
      const picture = nativeImage.createFromBuffer(await surface.capture(area, drawn))
      if (drawn === scaleFactor) return picture
      return picture.resize({ width: Math.ceil((picture.getSize().width * scaleFactor) / drawn) })
    },

    sendInputEvent: event => void input.send(event),
    insertText: text => page.send('Input.insertText', { text }),
    cut: () => edit('cut'),
    copy: () => edit('copy'),
    paste: () => edit('paste'),
    selectAll: () => edit('selectAll'),
    /** As in Electron, this also brings the window to the front. */
    focus() {
      const window = makers.windowOf(contents)
      window?.focus()
      if (window?.isFocused() && window.isVisible()) focusContents(contents)
    },
    isFocused: () => webContents.getFocusedWebContents() === contents,

    // There is no inspector to open.
    toggleDevTools() {},
    inspectElement() {},

    forcefullyCrashRenderer: () => page.order('Page.crash'),
    close(options) {
      if (options?.waitForBeforeUnload) void life.requestClose()
      else page.close()
    },
  }
  const contents = shellObject('webContents', members, {
    events,
    life: { isGone: life.isGone, outliving: ['id', 'isDestroyed'] },
  })
  decidePageRequests({ page, frames, navigations, session, contents })
  void followServiceWorkers(session, contextId())
  decidePageSockets({ page, frames, session, contents })
  downloads.addPage(contents, id => !!frames.byId(id))
  receivePageMessages({ page, frames, popups, contents, events })
  localStorage?.follow(page, contents)

  function prepare(order: Page['order']) {
    for (const domain of ['Page', 'Runtime', 'Debugger', 'Fetch']) order(`${domain}.enable`)
    order('Network.enable', { maxPostDataSize: 1 }) // or each upload would be copied into an event
    order('Page.setLifecycleEventsEnabled', { enabled: true })
    order('Page.setInterceptFileChooserDialog', { enabled: true })
    sayWhoBrowses(order, session.getUserAgent())
    installPageScripts(order, preferences)
    isPrepared = true
  }

  function adopt(next: WebPreferences = {}) {
    if (isPrepared) throw gap('adopting a page that runs already')
    refuseUnavailable(next)
    preferences = { ...next, session }
  }

  /** Electron focuses every document that arrives in the active window, even behind a view that is hidden. */
  function focusAfterNavigation() {
    if (preferences.focusOnNavigation !== false) focusInActiveWindow()
  }

  function focusInActiveWindow() {
    if (makers.windowOf(contents)?.isFocused()) contents.focus()
  }

  /** As in Electron, scripts wait while the page loads, and otherwise run at once. */
  const isStillLoading = () => !navigations.getUrl() || navigations.isLoadingMainFrame()
  const untilLoaded = () =>
    new Promise<void>(resolve => contents.once('did-stop-loading', () => resolve()))

  /** Does what a debugger asks for. On macOS another program then keeps the keyboard. */
  function comeToFront() {
    if (process.platform !== 'darwin' || webContents.getFocusedWebContents()) contents.focus()
  }

  function followSight() {
    const isWatched = isInSight || Boolean(preferences.offscreen)
    page.setDrawn(isWatched || !isThrottled)
    surface.setDrawn(isWatched || !isThrottled)
    setRareFrames(!isWatched && !isThrottled)
  }

  function edit(command: string) {
    page.order('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  function end() {
    frames.retireAll()
    navigations.giveUp()
    removeContents(contents)
  }

  const elements = createElements(page, frames, choosers)
  const setInSight = (isSeen: boolean) => {
    isInSight = isSeen
    followSight()
  }
  addContents(contents, { surface, input, elements, adopt, setInSight, ...life })
  contents.on('page-title-updated', (_event, text) => {
    title = text
  })
  contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) surface.giveSize()
  })
  contents.on('did-fail-provisional-load', (_event, _code, _text, _url, isMainFrame) => {
    if (isMainFrame) focusAfterNavigation()
  })
  contents.on('did-start-navigation', () => {
    // A page that comes back from a crash gets the focus when its load starts, whatever the client wants.
    if (hasCrashed) focusInActiveWindow()
    hasCrashed = false
  })
  contents.on('did-navigate', (_event, url) => {
    focusAfterNavigation()
    title = url.replace(/^https?:\/\//, '') // until the page sets a title
    life.repeatRequest()
    const factor = zoom.read(url)
    if (factor !== surface.getZoomFactor()) surface.setZoomFactor(factor)
  })
  contents.on('render-process-gone', (_event, details) => {
    hasCrashed = true
    tell(app, 'render-process-gone', contents, details)
  })
  tell(app, 'web-contents-created', contents)
  return contents
}

function refuseUnavailable({ contextIsolation, nodeIntegration }: WebPreferences) {
  if (contextIsolation === false) throw gap('contextIsolation: false')
  if (nodeIntegration) throw gap('nodeIntegration: true')
}

function sayWhoBrowses(order: Page['order'], userAgent: string) {
  order('Emulation.setUserAgentOverride', { userAgent, platform: NAVIGATOR_PLATFORM })
}
