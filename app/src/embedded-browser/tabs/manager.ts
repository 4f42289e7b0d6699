/**
 * The embedded browser's tabs: native views over the workspace page. A page reaches the tabs that it owns by their
 * browser ids; an agent reaches those of its session by their target ids.
 */
import { randomUUID } from 'node:crypto'
import type { BrowserWindow, WebContents, WebContentsView, WebPreferences } from 'electron'
import { type FrameOwner, isSameOwner } from '../../bridge/frame-owner'
import { errorMessage } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import type { Fields } from '../../lib/values'
import { keyboardOf } from '../../window/keyboard'
import { keepActiveWindow } from '../../window/system/active-window'
import { addView, setViewVisible } from '../../window/view-layers'
import {
  ACTOR_STATES,
  EMBEDDED_BROWSER_API_VERSION,
  EMBEDDED_BROWSER_PARTITION,
  type OpenAnswer,
  refusal,
  type TargetEventName,
} from '../channels'
import {
  CLOSING,
  createAgentCommands,
  isAct,
  isNavigation,
  type QuestionOptions,
  type Sent,
} from './agent-commands'
import { createAgentSessions, SESSION_ID_RE } from './agent-sessions'
import { createContainment, viewPreferences } from './containment'
import { type AgentDownloads, createDownloads, type DownloadNotices } from './downloads'
import { createFamily } from './family'
import { createTabLoading } from './loading'
import { limitMessageBoxes } from './message-boxes'
import { createNotifications, type NotificationOptions } from './notifications'
import { createObservers } from './observers'
import { createOwnerWatch, type IsGone, ownerIsLive, tellOwner } from './owners'
import { createPresentation, type Layout, UNPLACED } from './presentation'
import { createRecorderHost } from './recorder-host'
import {
  NOTHING_LOADED,
  normalizeBrowserUrl,
  type SentForm,
  stateFor,
  type Tab,
  type Target,
} from './tab'

const BROWSER_ID_RE = /^browser:[a-z0-9-]{1,96}$/i
const USER_AGENT_MARK = 'ORVODESK_IN_APP_BROWSER'

/** A page may open tabs without a click. With this many, its session gets no more of them. */
const MAX_TABS_WITH_POPUPS = 50

interface ManagerOptions extends NotificationOptions, QuestionOptions, DownloadNotices {
  createView: (options: { webPreferences: WebPreferences }) => WebContentsView
  syncAuthCookies: () => Promise<void>
  /** Null while another program has the keyboard. */
  getActiveWindow: () => BrowserWindow | null
  log: (line: string) => void
}

type OpenRequest = Layout & { browserId: string; sessionId?: string; initialUrl?: unknown }
type NewTab = Pick<
  Tab,
  'browserId' | 'sessionId' | 'openerTargetId' | 'owner' | 'pushesState' | 'requestedUrl'
>

export type EmbeddedBrowserManager = ReturnType<typeof createEmbeddedBrowserManager>

export function createEmbeddedBrowserManager(options: ManagerOptions) {
  const { createView, syncAuthCookies, log } = options
  /** By browser id, in the order of their creation. */
  const tabs = new Map<string, Tab>()
  const tabsByTarget = new Map<string, Tab>()
  const sessions = createAgentSessions(log)
  const owners = createOwnerWatch(release)
  const observers = createObservers<[TargetEventName, Target]>((_event, { type }) => {
    if (type) log('recorder lifecycle observer failed')
  })
  const recorder = createRecorderHost(host => observers.tell('closed', host))
  const notifications = createNotifications(tabs, options)
  const visibility = createObservers<[Tab]>(() => log('visibility observer failed'))
  const { present, applyLayout, syncVisibility } = createPresentation((tab, hasChanged) => {
    notifications.followTab(tab)
    if (hasChanged) visibility.tell(tab)
  })
  const { dialog } = options
  const loading = createTabLoading({ dialog, syncAuthCookies, syncVisibility, emitState, log })
  const commands = createAgentCommands(options)
  const downloads = createDownloads({
    tabOf: page => [...tabs.values()].find(tab => tab.webContents === page),
    openerOf: tab => tabsByTarget.get(tab.openerTargetId ?? ''),
    onDownload: loading.endWithoutPage,
    closeTab,
    presenter: options.presenter,
  })
  const { watchDownload } = downloads
  const containment = createContainment({ watchDownload, onPopup: openPopup, log })

  return {
    open,
    registerSession,
    navigate: (browserId: string, owner: FrameOwner, url: string) =>
      withOwned(browserId, owner, tab => loading.navigate(tab, url)),
    action: (browserId: string, owner: FrameOwner, name: unknown) =>
      withOwned(browserId, owner, tab => loading.action(tab, name)),
    layout: (browserId: string, owner: FrameOwner, layout: Layout) =>
      withOwned(browserId, owner, tab => applyLayout(tab, layout)),
    close: (browserId: string, owner: FrameOwner) => withOwned(browserId, owner, closeTab),

    /** For a window's top frame, which places the tabs of its child frames. */
    layoutFromWindow(browserId: string, contents: WebContents, layout: Layout): boolean {
      const tab = tabs.get(browserId)
      if (tab?.owner.contents !== contents) return false
      applyLayout(tab, layout)
      return true
    },

    /** A page that asks sees only a session of its own. */
    list(sessionId: string, asking?: FrameOwner) {
      const owner = sessions.ownerOf(sessionId)
      if (asking && !(owner && isSameOwner(owner, asking))) return []
      return tabsOf(sessionId).map(stateFor)
    },

    setNotification(owner: FrameOwner, input: Fields): Promise<boolean> {
      closeTabsIf(other => other.win === owner.win && !ownerIsLive(other))
      return notifications.setNotification(owner, input)
    },

    isSessionReady: sessions.isReady,
    prepareAuthCookies: syncAuthCookies,
    subscribeTargets: observers.subscribe,
    subscribeSessionRevocations: sessions.subscribeRevocations,
    createForSession,
    recordForTarget,

    /** Only tells the page that owns the session, which then decides how to show the tab. */
    activateTarget(targetId: string, sessionId: string): boolean {
      const target = recordForTarget(targetId, sessionId)
      if (target) emitTargetEvent(target, 'activated')
      return !!target
    },

    /** Where the user has clicked or typed, the page may refuse, and the agent with it. Any other tab closes at once. */
    async closeTarget(targetId: string, sessionId: string): Promise<boolean> {
      const tab = tabsByTarget.get(targetId)
      if (tab?.sessionId !== sessionId) return false
      const page = tab.webContents
      if (page.isCrashed() || !keyboardOf(tab.owner.win).hasTouched(page)) closeTab(tab)
      else
        await commands.run({ target: tab, method: CLOSING, params: {} }, async () =>
          page.close({ waitForBeforeUnload: true }),
        )
      return true
    },

    /** The recorder's background page counts as neither shown nor hidden. */
    isHidden: ({ targetId }: Target) => tabsByTarget.get(targetId)?.view.getVisible() === false,
    subscribeVisibility: visibility.subscribe,

    /** Returns how many targets have taken the state. */
    setActorState(sessionId: string, targetIds: string[], state: unknown): number {
      const actorState = ACTOR_STATES.find(known => known === state)
      if (!actorState) return 0
      const targets = targetIds.flatMap(targetId => recordForTarget(targetId, sessionId) ?? [])
      for (const target of targets) {
        target.actorState = actorState
        emitTargetEvent(target, 'updated')
      }
      return targets.length
    },

    /** For a command that gives the tab the keyboard by the way: the page or the program that had it gets it back. */
    keepKeyboard<Value>({ targetId }: Target, work: () => Promise<Value>): Promise<Value> {
      const tab = tabsByTarget.get(targetId)
      if (!tab) return work()
      const { keepDuring } = keyboardOf(tab.owner.win)
      return keepActiveWindow(options.getActiveWindow, () => keepDuring(work))
    },

    runCommand<Result>(command: Sent, send: () => Promise<Result>): Promise<Result> {
      const tab = tabsByTarget.get(command.target.targetId)
      if (tab && isNavigation(command.method)) tab.family.noteAct()
      if (tab && isAct(command)) keyboardOf(tab.owner.win).forgetActs(tab.webContents)
      return commands.run(command, send)
    },

    /** Leaves the target's downloads to its agent. Returns how to end that. */
    leaveDownloads({ targetId }: Target, wanted: AgentDownloads): () => void {
      const tab = tabsByTarget.get(targetId)
      if (!tab) return () => {} // the recorder downloads nothing
      downloads.leaveToAgent(tab, wanted)
      return () => downloads.leaveToUser(tab, wanted)
    },

    setRecorderHost: recorder.set,
    recorderHostForSession,
    recorderCapability() {
      const host = recorder.current()
      return host ? { ready: true, extensionId: host.extensionId } : { ready: false }
    },

    clearSessions,
    dispose() {
      clearSessions()
      recorder.clear()
      containment.dispose()
      downloads.dispose()
    },
  }

  function open(request: OpenRequest, owner: FrameOwner): OpenAnswer {
    const { browserId, sessionId } = request
    const url = normalizeBrowserUrl(request.initialUrl)
    if (!url || !BROWSER_ID_RE.test(browserId)) return refusal('INVALID_ARGUMENT')
    if (sessionId !== undefined && !SESSION_ID_RE.test(sessionId)) return refusal('INVALID_SESSION')
    // Electron tells nobody of a frame that is merely removed from its page.
    closeTabsIf(other => other.win === owner.win && !ownerIsLive(other))

    const pushesState = !sessionId
    const keyboard = keyboardOf(owner.win)
    const isAwaited = keyboard.noteOpening()
    const tab = tabs.get(browserId)
    if (!tab)
      return createTab({ browserId, sessionId, owner, pushesState, requestedUrl: url }, request, {
        isAwaited,
      })
    const isOtherSession = sessionId && tab.sessionId && tab.sessionId !== sessionId
    if (isOtherSession || !isSameOwner(tab.owner, owner)) return refusal('FORBIDDEN')
    tab.sessionId ??= sessionId
    tab.pushesState = pushesState
    keyboard.awaitView(tab.view, isAwaited)
    applyLayout(tab, request)
    if (tab.requestedUrl !== url) loading.navigate(tab, url)
    return opened(tab)
  }

  /** The tab stays hidden until the session's page places it. */
  function createForSession(
    sessionId: string,
    url: string,
    openerTargetId?: string,
    form?: SentForm,
  ): OpenAnswer {
    const owner = sessions.ownerOf(sessionId)
    if (!owner || !ownerIsLive(owner)) return refusal('SESSION_NOT_READY')
    const requestedUrl = normalizeBrowserUrl(url, { allowBlank: true })
    if (!requestedUrl) return refusal('INVALID_URL')
    const browserId = `browser:${randomUUID()}`
    const given = { browserId, sessionId, openerTargetId, owner, pushesState: false, requestedUrl }
    return createTab(given, { visible: false }, { form })
  }

  function openPopup(opener: Tab, url: string, form?: SentForm) {
    const { sessionId, targetId, owner, webContents } = opener
    const refuse = (reason: string) =>
      log(`pop-up refused browserId=${opener.browserId}: ${reason}`)
    if (sessionId && sessions.isReady(sessionId)) {
      if (!opener.family.mayOpenPopup())
        refuse('nobody has done anything there since the last ones')
      else if (tabsOf(sessionId).length < MAX_TABS_WITH_POPUPS)
        createForSession(sessionId, url, targetId, form)
      else refuse('its session has too many tabs')
    }
    // It takes the place of the page, and would get the words that he types there.
    else if (keyboardOf(owner.win).isTypingIn(webContents)) refuse('the user is typing')
    else loading.navigate(opener, url, { form, isByClient: false })
  }

  function createTab(
    given: NewTab,
    layout: Layout,
    { isAwaited = () => false, form }: { isAwaited?: () => boolean; form?: SentForm },
  ): OpenAnswer {
    const { win } = given.owner
    const view = makeView(win, { isForAgent: !!given.sessionId })
    if (!view) return refusal('NOT_READY')
    keyboardOf(win).awaitView(view, isAwaited)
    const tab: Tab = {
      ...given,
      ...NOTHING_LOADED,
      targetId: `target:${randomUUID()}`,
      family: tabsByTarget.get(given.openerTargetId ?? '')?.family ?? createFamily(),
      windowId: win.id,
      view,
      webContents: view.webContents,
      desiredVisible: layout.visible !== false,
      disposed: false,
    }
    tabs.set(tab.browserId, tab)
    tabsByTarget.set(tab.targetId, tab)
    containment.contain(tab)
    commands.followPage(tab)
    tab.family.followPage(tab.webContents)
    limitMessageBoxes(tab)
    tab.removeListeners = loading.followPage(tab)
    // A page can close itself, and so can an agent's command.
    tab.webContents.once('destroyed', () => closeTab(tab))
    owners.watch(tab.owner)
    present(tab, layout)
    const isByClient = !tab.openerTargetId
    loading.navigate(tab, tab.requestedUrl, { allowBlank: true, isByClient, form })
    emitTargetEvent(tab, 'created')
    return opened(tab)
  }

  function makeView(
    win: BrowserWindow,
    kind: Parameters<typeof viewPreferences>[0],
  ): WebContentsView | undefined {
    let view: WebContentsView | undefined
    try {
      view = createView({
        webPreferences: { ...viewPreferences(kind), partition: EMBEDDED_BROWSER_PARTITION },
      })
      view.webContents.setUserAgent(`${view.webContents.getUserAgent()} ${USER_AGENT_MARK}`)
      view.setVisible(false)
      // Once the view is in the window, Electron resizes its page only while it is shown.
      view.setBounds(UNPLACED)
      addView(win, view, 'content')
      return view
    } catch (error) {
      log(`view create failed: ${errorMessage(error)}`)
      quietly(() => view?.webContents.close())
    }
  }

  function closeTab(tab: Tab) {
    if (tab.disposed) return
    emitTargetEvent(tab, 'closed')
    tab.disposed = true
    tabs.delete(tab.browserId)
    tabsByTarget.delete(tab.targetId)
    tab.removeListeners?.()
    notifications.tabClosed(tab)
    quietly(() => {
      const { win } = tab.owner // it may be closing
      setViewVisible(win, tab.view, false)
      win.contentView.removeChildView(tab.view)
    })
    if (!tab.webContents.isDestroyed()) tab.webContents.close()
  }

  function registerSession(sessionId: string, owner: FrameOwner): boolean {
    if (!SESSION_ID_RE.test(sessionId)) return false
    const previous = sessions.ownerOf(sessionId)
    if (previous && !isSameOwner(previous, owner)) {
      sessions.revoke(sessionId)
      for (const tab of tabsOf(sessionId)) closeTab(tab)
    }
    sessions.register(sessionId, owner)
    owners.watch(owner)
    return true
  }

  function clearSessions() {
    release(() => true)
    owners.stopAll()
  }

  /** Tabs first, so that a session's page and agent still hear of them. */
  function release(isGone: IsGone) {
    closeTabsIf(isGone)
    sessions.revokeIf(isGone)
  }

  function closeTabsIf(isGone: IsGone) {
    for (const tab of tabs.values()) if (isGone(tab.owner)) closeTab(tab)
  }

  function withOwned(browserId: string, owner: FrameOwner, use: (tab: Tab) => unknown): boolean {
    const tab = tabs.get(browserId)
    return !!tab && isSameOwner(tab.owner, owner) && use(tab) !== false
  }

  function tabsOf(sessionId: string): Tab[] {
    return [...tabs.values()].filter(tab => tab.sessionId === sessionId)
  }

  function recordForTarget(targetId: string, sessionId: string): Target | undefined {
    if (targetId === recorder.current()?.targetId) return recorderHostForSession(sessionId)
    const tab = tabsByTarget.get(targetId)
    return tab?.sessionId === sessionId ? tab : undefined
  }

  function recorderHostForSession(sessionId: string): Target | undefined {
    return sessions.isReady(sessionId) ? recorder.current() : undefined
  }

  function emitState(tab: Tab) {
    if (tab.disposed) return
    if (tab.pushesState) tellOwner(tab.owner, stateFor(tab))
    emitTargetEvent(tab, 'updated')
  }

  function emitTargetEvent(target: Target, event: TargetEventName) {
    const tab = tabsByTarget.get(target.targetId)
    const owner = sessions.ownerOf(target.sessionId)
    if (tab && owner) tellOwner(owner, { ...stateFor(tab), event })
    observers.tell(event, target)
  }
}

function opened(tab: Tab): OpenAnswer {
  return { succ: true, apiVersion: EMBEDDED_BROWSER_API_VERSION, state: stateFor(tab) }
}
