/**
 * The quick-chat windows: one for each surface, of which one is current. A window is hidden and never closed, so that
 * the tasks in its page go on and it opens again at once.
 */
import type { BrowserWindow, Event, Input } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { showsNotice } from '../../interception/notices'
import { quietly } from '../../lib/quietly'
import { CHANNELS } from '../channels'
import type { HandoffCallbacks, HandoffContext, OpenQuickChatFlags, WorkPage } from '../contracts'
import {
  type LaunchContext,
  OK,
  type QuickChatSurface,
  type QuickChatVisibility,
  type Result,
  refusal,
} from '../records'
import { isAnonymousWorkUrl } from '../settings/anonymous-work'
import { isShown } from '../windows/floating-window'
import { cappedTo, doOverlap } from '../windows/geometry'
import { loadPage, type PageRecords, pushToPage } from '../windows/page-records'
import { bindImageHandoff, invalidateImageHandoff, isValidHandoff } from './handoff-binding'
import { bringsNothing } from './launch-contexts'
import { createQuickChatFade } from './quick-chat-fade'
import { quickChatFrame } from './quick-chat-frame'
import { type BallWithCards, boundsBesideBall } from './quick-chat-geometry'
import type { QuickChatRecord } from './quick-chat-record'
import { createQuickChatWindow, type QuickChatServices } from './quick-chat-window'
import {
  isExpectedImageInPageNavigation,
  originOf,
  surfaceOf,
  withWorkSurfaceFlag,
} from './surface-address'

/** Why the window is open: what its page is told of that, and whether it stays when the ball is suppressed. */
const PRESENTATIONS = [
  { name: 'image-handoff', flag: 'fromImageHandoff', source: 'image_viewer', outlastsBall: true },
  { name: 'file-drop', flag: 'fromFileDrop', source: 'file_drop', outlastsBall: true },
  { name: 'screenshot', flag: 'fromScreenshot', source: 'screenshot', outlastsBall: false },
  { name: 'shortcut', flag: 'fromShortcut', source: 'shortcut', outlastsBall: true },
  { name: 'client-launch', flag: 'fromClientLaunch', source: 'unknown', outlastsBall: true },
] as const
const STANDARD = { name: 'standard', source: 'floating_ball', outlastsBall: false } as const
type Presentation = (typeof PRESENTATIONS)[number] | typeof STANDARD

/** If quick chat takes longer to appear, the user goes on in his document. */
const KEYS_HELD_MS = 5000

export interface QuickChatSurroundings {
  records: PageRecords
  isSuppressed(): boolean
  visibleBall(): BallWithCards | undefined
}

export function createQuickChatWindows(
  services: QuickChatServices,
  { records, isSuppressed, visibleBall }: QuickChatSurroundings,
) {
  const { electron, platform } = services
  const frame = quickChatFrame(platform, services.osRelease)
  const fade = createQuickChatFade({
    platform,
    hasSystemFrame: frame.style === 'native',
    prefersReducedMotion: () =>
      electron.systemPreferences.getAnimationSettings().prefersReducedMotion,
  })
  const quickChats = new Map<QuickChatSurface, QuickChatRecord>()
  let current: QuickChatRecord | undefined
  let presentation: Presentation | undefined
  /** Whether the user still waits for quick chat, which then gets the keyboard when it appears. */
  let isAwaited = () => false

  return {
    open,
    hide,
    dismiss() {
      if (current?.isReady) hide()
      else isAwaited = services.noteOpening()
    },
    current: () => current,
    work: () => quickChats.get('floating_work'),
    /** For a window that has just been shown on top of it. */
    stayOnTop() {
      if (isShown(current?.window)) current?.window.moveTop()
    },

    /** Also while its page is still loading. */
    isOpen: () => !!current && !!presentation,

    hideWithBall() {
      if (!presentation?.outlastsBall) hide()
    },

    openImageHandoff(
      context: HandoffContext,
      workPage: WorkPage,
      callbacks: HandoffCallbacks,
    ): Result<string> {
      if (!isValidHandoff(context, workPage, callbacks)) return refusal('UNAVAILABLE')
      const opened = open({ fromImageHandoff: true, workPage })
      if (!opened.ok) return opened
      if (!current) return refusal('UNAVAILABLE')
      bindImageHandoff(current, context, workPage, callbacks)
      return { ok: true, value: context.requestId }
    },

    clearImageHandoff(requestId: string, { collapse = false, reason = '' } = {}): boolean {
      const record = [...quickChats.values()].find(
        ({ imageOwner }) => imageOwner && imageOwner.requestId === requestId,
      )
      if (!record) return false
      if (record.imageHandoff?.context.requestId === requestId)
        invalidateImageHandoff(record, reason || 'COMPLETED', {
          notify: false,
          notifyWeb: !!reason,
        })
      if (collapse && record === current) hide()
      return true
    },

    revokeImageBinding(bindingKey: string): boolean {
      const record = [...quickChats.values()].find(
        ({ imageOwner }) => bindingKey && imageOwner?.bindingKey === bindingKey,
      )
      if (record) destroy(record)
      return !!record
    },

    endUntil(time: number) {
      for (const record of [...quickChats.values()]) if (record.openedAt <= time) destroy(record)
    },

    /** The flags spare a work chat that belongs to no account. */
    destroyAll({ preserveAnonymousWork = false, preserveCompletedBootstrap = false } = {}) {
      const work = quickChats.get('floating_work')
      const isAnonymous =
        work &&
        (isAnonymousWorkUrl(work.url) || (preserveCompletedBootstrap && work.anonymousBootstrap))
      const kept = preserveAnonymousWork && isAnonymous ? work : undefined
      for (const record of [...quickChats.values()]) if (record !== kept) destroy(record)
      current = kept
      // Files that it has not taken yet were dropped for the last account.
      kept?.fileDrop.dispose()
      kept?.fileDrop.attachWindow(kept.window)
    },
  }

  function open(flags: OpenQuickChatFlags = {}): Result {
    const wanted = PRESENTATIONS.find(({ flag }) => flags[flag]) ?? STANDARD
    if (wanted === STANDARD && isSuppressed()) return refusal('DISABLED')
    const baseUrl = flags.workPage?.url ?? services.quickChatUrl()
    if (!baseUrl) return refusal('UNAVAILABLE')
    const wasOpen = !!presentation
    const url =
      flags.workPage || flags.surfaceOverride === 'work' ? withWorkSurfaceFlag(baseUrl) : baseUrl

    // Words that are recognised late don't send him away from quick chat that he has opened meanwhile.
    if (!presentation || !isAwaited()) isAwaited = flags.isAwaited ?? services.noteOpening()
    const existing = quickChats.get(surfaceOf(url))
    if (existing && !canReuse(existing, url, flags.workPage)) destroy(existing)
    const reused = quickChats.get(surfaceOf(url))
    if (current !== reused) hide()
    current = reused
    if (!reused && !isAllowedUrl(url)) return refusal('UNAVAILABLE')
    presentation = wanted
    if (reused) reuse(reused, wanted, flags, wasOpen)
    else create(url, wanted, flags)
    if (flags.fromShortcut) holdKeys()
    return OK
  }

  /** The first time, its page loads for a second. What the user types meanwhile is not for the document he was in. */
  function holdKeys() {
    const page = electron.webContents.getFocusedWebContents()
    if (!page || !current || current.window.isFocused()) return
    const since = performance.now()
    const hold = (event: Event, { type }: Input) => {
      if (!presentation || !isAwaited() || performance.now() - since > KEYS_HELD_MS) release()
      else if (type === 'keyDown') event.preventDefault()
    }
    const release = () => page.off('before-input-event', hold)
    page.on('before-input-event', hold)
    current.window.once('focus', release)
  }

  function create(url: string, { source }: Presentation, flags: OpenQuickChatFlags) {
    const record = createQuickChatWindow(services, {
      url,
      frame,
      records,
      ball: visibleBall(),
      onReady: ready => ready === current && show(),
      onFailed: failed => failed === current && hide(),
    })
    quickChats.set(record.quickChatSurface, record)
    current = record
    record.entrySource = source
    const context = contextOf(flags)
    if (context) hand(record, context)
    record.window.once('closed', () => forget(record))
    quietly(() => services.onEntryWindowCreated?.(record.window, record.quickChatSurface))
    loadPage(record)
  }

  function reuse(
    record: QuickChatRecord,
    { source }: Presentation,
    flags: OpenQuickChatFlags,
    wasOpen: boolean,
  ) {
    if (!record.window.isVisible()) {
      record.entrySource = source
      keepClearOfBall(record.window)
    }
    record.constraints.refresh()
    show()
    if (flags.keepsContext) return
    const context = contextOf(flags)
    // A plain shortcut only brings the page back. Told of its last screenshot again, it would handle that twice.
    const isNews =
      flags.launchContextOverride || !flags.fromShortcut || context?.action || record.imageHandoff
    if (!isNews) return
    // What the page has yet to hear of comes first, unless the user has closed quick chat since.
    if (!wasOpen || !record.launchContexts.areWaiting()) {
      invalidateImageHandoff(record, 'SOURCE_GONE', { releaseOwner: true })
      record.launchContexts.clear()
      // A voice request stays in charge of the page until something else is asked of it.
      if (!context || !bringsNothing(context)) record.voiceRequestId = null
    }
    if (context) hand(record, context)
  }

  /** An image from another program is bound to the window once that is open. */
  function contextOf(flags: OpenQuickChatFlags): LaunchContext | undefined {
    if (flags.fromImageHandoff) return
    return flags.launchContextOverride ?? { ...services.onGetLaunchContext() }
  }

  /** The user may have put the ball where the hidden chat lies, or on another display, and a pet may have got cards. */
  function keepClearOfBall(window: BrowserWindow) {
    const ball = visibleBall()
    if (!ball) return
    const bounds = window.getBounds()
    const isElsewhere = electron.screen.getDisplayMatching(bounds).id !== ball.display.id
    if (!isElsewhere && ![ball.bounds, ...ball.cards].some(taken => doOverlap(bounds, taken)))
      return
    const size = cappedTo(ball.display.workArea, bounds)
    window.setBounds(boundsBesideBall(ball, size, frame.insets))
  }

  function show() {
    if (!current?.isReady || current.requiresReload || !presentation) return
    if (presentation === STANDARD && isSuppressed()) return
    const { window } = current
    const wasHidden = !window.isVisible()
    if (wasHidden) fade.start(window)
    // Not `show`, which would make it active before anybody could see which program has the keyboard.
    window.showInactive()
    if (wasHidden && window.isVisible()) {
      pushVisibility(current, true)
      if (presentation?.name === 'file-drop')
        services.reportProductEvent({ page: 'drag_process_pop', action: 'show' })
    }
    // The page may have loaded for seconds, and the user may work elsewhere by now.
    if (isAwaited()) window.focus()
  }

  /** Only the current window can be visible. */
  function hide() {
    presentation = undefined
    if (current && isShown(current.window)) {
      current.resizer?.stop()
      current.window.hide()
      pushVisibility(current, false)
    }
    fade.stop()
  }

  function destroy(record: QuickChatRecord) {
    forget(record)
    record.window.destroy()
  }

  function forget(record: QuickChatRecord) {
    if (quickChats.get(record.quickChatSurface) === record)
      quickChats.delete(record.quickChatSurface)
    if (current !== record) return
    current = presentation = undefined
    fade.stop()
  }
}

export function quickChatVisibility({
  window,
  url,
  entrySource,
}: QuickChatRecord): QuickChatVisibility {
  return { visible: isShown(window), surface: surfaceOf(url), entrySource }
}

function pushVisibility(record: QuickChatRecord, visible: boolean) {
  pushToPage(record, CHANNELS.ENTRY_VISIBILITY_CHANGED, {
    ...quickChatVisibility(record),
    visible,
  })
}

/** Another path or query needs no new window: a message tells the page what it was opened for. */
function canReuse(record: QuickChatRecord, url: string, workPage: WorkPage | undefined): boolean {
  if (record.requiresReload) return false
  if (showsNotice(record.page) && !record.launchContexts.haveListener()) return false
  if (workPage) {
    const isOwnedByAnother = record.imageOwner && record.imageOwner.bindingKey !== workPage.key
    return !isOwnedByAnother && isExpectedImageInPageNavigation(url, record.url)
  }
  // The anonymous work page signs the user in and moves to their device by itself, with the draft that they typed.
  const isBootstrap =
    record.quickChatSurface === 'floating_work' &&
    (isAnonymousWorkUrl(record.url) || (record.anonymousBootstrap && isAnonymousWorkUrl(url)))
  return isBootstrap || originOf(record.url) === originOf(url)
}

function hand(record: QuickChatRecord, context: LaunchContext) {
  if (context.type === 'voice') record.voiceRequestId = context.voiceRequestId ?? null
  record.launchContexts.add(context)
}
