/**
 * How a tab loads: a navigation that the client starts waits for the login cookies, and the page's own events say
 * when it can be shown or has failed. Links and agents' navigations are followed through the same events.
 */
import type { EventEmitter } from 'node:events'
import type { LoadURLOptions } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import { runInFrame, topFrame } from '../../lib/frames'
import { fieldsOf } from '../../lib/values'
import { watchDocument, watchNavigations } from '../../window/navigation-watcher'
import type { QuestionOptions } from './agent-commands'
import { BLANK_URL, isAtGeneration, normalizeBrowserUrl, type SentForm, type Tab } from './tab'

const ABORTED = -3
const FAILED = -2
const SCRIPT_LIMIT_MS = 5000
const MEDIA_TEST = `({
  url: location.href,
  isMedia: /^(video\\/|audio\\/|application\\/ogg$)/i.test(document.contentType) && !!document.querySelector('video, audio'),
})`

const SEND_BUTTON = 1
const SEND_AGAIN = {
  type: 'warning',
  title: '重新提交表单',
  message: '要再次提交表单吗？',
  detail: '此页面是提交表单后的结果。重新加载会再次提交，可能重复之前的操作，例如再次下单。',
  buttons: ['取消', '重新提交'],
  defaultId: 0,
  cancelId: 0,
  noLink: true,
} as const

interface LoadingOptions extends QuestionOptions {
  /** Resolves once the tabs' session holds the current login. */
  syncAuthCookies: () => Promise<void>
  syncVisibility: (tab: Tab) => void
  emitState: (tab: Tab) => void
  log: (line: string) => void
}

interface NavigateOptions {
  allowBlank?: boolean
  /** False for what a page has asked for by a pop-up. */
  isByClient?: boolean
  form?: SentForm
}

export function createTabLoading({
  dialog,
  syncAuthCookies,
  syncVisibility,
  emitState,
  log,
}: LoadingOptions) {
  const actions = new Map<unknown, (tab: Tab) => boolean>([
    ['back', tab => travel(tab, 'canGoBack', 'goBack')],
    ['forward', tab => travel(tab, 'canGoForward', 'goForward')],
    ['reload', reload],
    ['stop', stop],
  ])

  return {
    navigate,
    followPage,
    action: (tab: Tab, name: unknown) => actions.get(name)?.(tab) ?? false,

    endWithoutPage,
  }

  /** Returns at once; false for an address that a tab must not load. */
  function navigate(
    tab: Tab,
    address: unknown,
    { allowBlank = false, isByClient = true, form }: NavigateOptions = {},
  ): boolean {
    const url = normalizeBrowserUrl(address, { allowBlank })
    if (tab.disposed || !url) return false
    tab.requestedUrl = url
    begin(tab, { isByClient })
    tab.navigationPreparing = true
    void load(tab, url, form)
    return true
  }

  async function load(tab: Tab, url: string, form?: SentForm) {
    const generation = tab.navigationGeneration
    let starts = 0
    let stopCounting = () => {}
    try {
      // A blank page needs no login, and loaded late it would replace the page that an agent has opened meanwhile.
      await Promise.resolve().then(url === BLANK_URL ? undefined : syncAuthCookies)
      if (!isAtGeneration(tab, generation)) return
      tab.navigationPreparing = false
      stopCounting = watchNavigations(tab.webContents, {
        started({ isMainFrame }) {
          if (isMainFrame) starts++
        },
      })
      await tab.webContents.loadURL(url, form && postOptions(form))
    } catch (error) {
      if (!isAtGeneration(tab, generation)) return
      tab.navigationPreparing = false
      // The page has navigated elsewhere before it had loaded. The events of that navigation tell how it ends.
      if (starts > 1 && isNetError(error, 'ERR_ABORTED', ABORTED)) return
      await judgeFailure(tab, generation, error)
      if (isAtGeneration(tab, generation)) tab.failedUrl = '' // a redirect may lead elsewhere next time
    } finally {
      stopCounting()
    }
  }

  async function judgeFailure(tab: Tab, generation: number, error: unknown) {
    const isGeneric = isNetError(error, 'ERR_FAILED', FAILED)
    const isAborted = isNetError(error, 'ERR_ABORTED', ABORTED)
    if (isGeneric || isAborted) {
      // Electron rejects the load with either of the two if it turns into a download, or comes to nothing: the answer was
      // empty, or the old page has refused to go.
      if (tab.downloadGeneration === generation) return
      const hasNewPage = tab.readyNavigationGeneration === generation
      if (tab.pageReady && (isAborted || !hasNewPage)) return endWithoutPage(tab)
      if (hasNewPage && !tab.errorCode)
        if ((await playsMedia(tab)) || !isAtGeneration(tab, generation)) return
    }
    log(`load failed browserId=${tab.browserId}: ${errorMessage(error)}`)
    markFailed(tab)
  }

  /** Returns how to stop following. */
  function followPage(tab: Tab): () => void {
    const page: EventEmitter = tab.webContents
    const navigated = (url: string) => {
      rememberUrl(tab, url || tab.webContents.getURL())
      emitState(tab)
    }
    const handlers = {
      'did-start-loading': () => (tab.navigationPending ? emitState(tab) : begin(tab)),
      'did-stop-loading'() {
        tab.navigationPending = false
        tab.isLeftByClient = false
        const isDownload = tab.downloadGeneration === tab.navigationGeneration
        if (tab.pageReady || tab.errorCode || isDownload) emitState(tab)
        else markFailed(tab)
      },
      'did-navigate'(url: string) {
        tab.isLeftByClient = false
        tab.errorCode = '' // an agent may have repeated a failed load before its end, which is no new start
        navigated(url)
      },
      'did-navigate-in-page': (url: string, isMainFrame: boolean) => isMainFrame && navigated(url),
      'page-title-updated': () => emitState(tab),
      'dom-ready': () => markReady(tab),
      'did-finish-load': () => markReady(tab),
      'render-process-gone': () => markFailed(tab),
      'did-fail-load'(code: number, description = '', url: string, isMainFrame: boolean) {
        if (code === ABORTED || !isMainFrame) return
        tab.failedUrl = url
        log(`load failed browserId=${tab.browserId} code=${code} description=${description}`)
        markFailed(tab)
      },
    }
    const listeners = Object.entries(handlers).map(([name, handler]) => {
      const listener = (_event: unknown, ...details: unknown[]) => {
        if (!tab.navigationPreparing) Reflect.apply(handler, undefined, details)
      }
      page.on(name, listener)
      return { name, listener }
    })
    return () => {
      for (const { name, listener } of listeners) page.off(name, listener)
    }
  }

  function travel(tab: Tab, canGo: 'canGoBack' | 'canGoForward', go: 'goBack' | 'goForward') {
    const history = tab.webContents.navigationHistory
    if (!history[canGo]()) return false
    begin(tab, { isByClient: true })
    history[go]()
    return true
  }

  function reload(tab: Tab) {
    if (!tab.hasLoadedPage || tab.errorCode || tab.navigationPending)
      return navigate(tab, tab.failedUrl || tab.requestedUrl, { allowBlank: true })
    begin(tab, { isByClient: true })
    tab.webContents.reload()
    // Chromium shows a blank page again without a request.
    const isBlank = tab.webContents.getURL().startsWith(BLANK_URL)
    if (!isBlank && !tab.webContents.isWaitingForResponse()) void askToSendAgain(tab)
    return true
  }

  /** Electron doesn't reload what a form has brought: it waits for the answer to a question that it never shows. */
  async function askToSendAgain(tab: Tab) {
    endWithoutPage(tab)
    const { webContents: contents } = tab
    const frame = topFrame(contents)
    if (!frame) return
    const replaced = new AbortController()
    const stopWatching = watchDocument({ ...frame, contents }, () => replaced.abort())
    const question = { ...SEND_AGAIN, buttons: [...SEND_AGAIN.buttons], signal: replaced.signal }
    const { response } = await dialog.showMessageBox(tab.owner.win, question)
    stopWatching()
    if (response !== SEND_BUTTON || replaced.signal.aborted || tab.disposed) return
    begin(tab, { isByClient: true })
    await runInFrame(frame, 'location.reload()', { deadlineMs: SCRIPT_LIMIT_MS })
    // The page may have refused to go.
    if (!tab.disposed && tab.navigationPending && !contents.isLoading()) endWithoutPage(tab)
  }

  function stop(tab: Tab) {
    tab.navigationGeneration++
    tab.navigationPreparing = false
    tab.navigationPending = false
    tab.webContents.stop()
    if (tab.pageReady) emitState(tab)
    else markFailed(tab)
    return true
  }

  function begin(tab: Tab, { isByClient = false } = {}) {
    tab.navigationGeneration++
    tab.isLeftByClient = isByClient
    if (isByClient) tab.family.noteAct()
    // A wait for the cookies ends with its generation, or the page's events would be ignored for good.
    tab.navigationPreparing = false
    tab.readyNavigationGeneration = -1
    tab.downloadGeneration = -1
    tab.errorCode = ''
    tab.failedUrl = ''
    tab.navigationPending = true
    if (!tab.hasLoadedPage) tab.pageReady = false
    publish(tab)
  }

  function markReady(tab: Tab) {
    if (tab.errorCode) return // it is Chromium's error page that has loaded
    settleInitialNavigation(tab)
    tab.navigationPending = false
    tab.hasLoadedPage = true
    tab.pageReady = true
    tab.readyNavigationGeneration = tab.navigationGeneration
    publish(tab)
  }

  /**
   * The navigation has turned into a download, or came to nothing over a loaded page, which the tab goes on showing. Also
   * undoes the failure that the page may have reported just before the download began.
   */
  function endWithoutPage(tab: Tab) {
    tab.downloadGeneration = tab.navigationGeneration
    tab.navigationPending = false
    tab.errorCode = ''
    tab.pageReady = tab.hasLoadedPage
    if (tab.hasLoadedPage) rememberUrl(tab, tab.webContents.getURL())
    publish(tab)
  }

  function markFailed(tab: Tab) {
    if (tab.disposed) return
    settleInitialNavigation(tab)
    tab.navigationPending = false
    tab.errorCode = 'LOAD_FAILED'
    tab.pageReady = false
    publish(tab)
  }

  function publish(tab: Tab) {
    syncVisibility(tab)
    emitState(tab)
  }
}

/** The first real page starts the history: "back" never leads to the blank page that the tab was made with. */
function settleInitialNavigation(tab: Tab) {
  if (!tab.initialNavigationPending || tab.requestedUrl === BLANK_URL) return
  tab.webContents.navigationHistory.clear()
  tab.initialNavigationPending = false
}

function postOptions({ data, contentType, boundary, referrer }: SentForm): LoadURLOptions {
  const type = boundary ? `${contentType}; boundary=${boundary}` : contentType
  return { postData: data, extraHeaders: `content-type: ${type}`, httpReferrer: referrer }
}

function rememberUrl(tab: Tab, url: string) {
  tab.requestedUrl = normalizeBrowserUrl(url) ?? tab.requestedUrl
  tab.failedUrl = ''
}

/** Chromium rejects the load of a media file even while its own player shows it. */
async function playsMedia(tab: Tab): Promise<boolean> {
  const frame = topFrame(tab.webContents)
  const answer = frame && (await runInFrame(frame, MEDIA_TEST, { deadlineMs: SCRIPT_LIMIT_MS }))
  const { url, isMedia } = fieldsOf(answer)
  if (tab.disposed || tab.errorCode || isMedia !== true) return false
  return url === tab.requestedUrl && url === tab.webContents.getURL()
}

function isNetError(error: unknown, name: string, number: number): boolean {
  const { code, errno } = fieldsOf(error)
  return code === name || errno === number
}
