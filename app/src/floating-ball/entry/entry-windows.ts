/**
 * The quick-chat windows: one for each surface, of which one is current. A window is hidden and never closed, so that
 * the tasks in its page go on and it opens again at once.
 */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { quietly } from '../../lib/quietly'
import { CHANNELS } from '../channels'
import type {
  EntryDescriptor,
  HandoffCallbacks,
  HandoffContext,
  OpenEntryFlags,
} from '../contracts'
import {
  type EntrySurface,
  type EntryVisibilityState,
  type LaunchContext,
  OK,
  type Result,
  refusal,
} from '../records'
import { isAnonymousWorkUrl } from '../settings/anonymous-work'
import { isShown } from '../windows/floating-window'
import { type BallPlacement, cappedTo, doOverlap } from '../windows/geometry'
import { loadPage, type PageRecords, pushToPage } from '../windows/page-records'
import { createEntryFade } from './entry-fade'
import { entryFrame } from './entry-frame'
import { resolveEntryBounds } from './entry-geometry'
import type { EntryRecord } from './entry-record'
import { createEntryWindow, type EntryServices } from './entry-window'
import { bindImageHandoff, invalidateImageHandoff, isValidHandoff } from './handoff-binding'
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
/**
 * Used when no flag is set. It is compared by identity, and it is the one presentation that
 * isSuppressed can refuse.
 */
const STANDARD = { name: 'standard', source: 'floating_ball', outlastsBall: false } as const
type Presentation = (typeof PRESENTATIONS)[number] | typeof STANDARD

export interface EntrySurroundings {
  records: PageRecords
  isSuppressed(): boolean
  visibleBall(): BallPlacement | undefined
}

/**
 * The returned methods share three variables: the windows by surface, the current one and the
 * reason it is open. The function open chooses or makes a window, and show puts it on screen once
 * its page is ready, either at once for a reused window or later through onReady.
 */
export function createEntryWindows(
  services: EntryServices,
  { records, isSuppressed, visibleBall }: EntrySurroundings,
) {
  const { electron, platform } = services
  const frame = entryFrame(platform, services.osRelease)
  const fade = createEntryFade({
    platform,
    hasSystemFrame: frame.style === 'native',
    // Passed as a function, so the system setting can be read when it is needed and not just once
    // here.
    prefersReducedMotion: () =>
      electron.systemPreferences.getAnimationSettings().prefersReducedMotion,
  })
  const entries = new Map<EntrySurface, EntryRecord>()
  // Stays set after hide, so the same window can be brought back.
  let current: EntryRecord | undefined
  // Undefined means that no window is wanted. It is set while the page still loads, and hide
  // clears it, so a page that becomes ready after a hide stays off the screen.
  let presentation: Presentation | undefined

  return {
    open,
    hide,
    current: () => current,
    // This window may be hidden, or not the current one.
    work: () => entries.get('floating_work'),
    /** Also while its page is still loading. */
    isOpen: () => !!current && !!presentation,

    hideWithBall() {
      if (!presentation?.outlastsBall) hide()
    },

    openImageHandoff(
      context: HandoffContext,
      entry: EntryDescriptor,
      callbacks: HandoffCallbacks,
    ): Result<string> {
      // Checked before open, so a handoff that can't be bound leaves the present chat as it was.
      if (!isValidHandoff(context, entry, callbacks)) return refusal('UNAVAILABLE')
      const opened = open({ fromImageHandoff: true, entryOverride: entry })
      if (!opened.ok) return opened
      if (!current) return refusal('UNAVAILABLE')
      // Has to follow open, which may have replaced the window. Until then it isn't known which
      // record the handoff belongs to.
      bindImageHandoff(current, context, entry, callbacks)
      return { ok: true, value: context.requestId }
    },

    clearImageHandoff(requestId: string, { collapse = false, reason = '' } = {}): boolean {
      // Searched by owner and not by binding, because the owner outlives it. A request whose
      // binding has already ended is still found, and can still collapse its window.
      const record = [...entries.values()].find(
        ({ imageOwner }) => imageOwner && imageOwner.requestId === requestId,
      )
      if (!record) return false
      // With a reason, the page is told and the reason is passed on. Without one, the handoff ends
      // as COMPLETED and the page hears nothing.
      if (record.imageHandoff?.context.requestId === requestId)
        invalidateImageHandoff(record, reason || 'COMPLETED', {
          notify: false,
          notifyWeb: !!reason,
        })
      // Collapsing for a window that isn't current would hide the chat of another surface.
      if (collapse && record === current) hide()
      return true
    },

    revokeImageBinding(bindingKey: string): boolean {
      // An empty key matches no window, even one whose owner has an empty key.
      const record = [...entries.values()].find(
        ({ imageOwner }) => bindingKey && imageOwner?.bindingKey === bindingKey,
      )
      if (record) destroy(record)
      return !!record
    },

    endUntil(time: number) {
      // Goes by when the window was made, since reuse does not renew openedAt. With a time of
      // 1000, a window made at 1000 goes and one made at 1001 stays.
      for (const record of [...entries.values()]) if (record.openedAt <= time) destroy(record)
    },

    /** A work window that belongs to no account can stay. */
    destroyAll({ preserveAnonymousWork = false, preserveCompletedBootstrap = false } = {}) {
      // A window counts as anonymous by its present address or, if preserveCompletedBootstrap is
      // set, by having started that way, even when its page has moved on since.
      const work = entries.get('floating_work')
      const isAnonymous =
        work &&
        (isAnonymousWorkUrl(work.url) || (preserveCompletedBootstrap && work.anonymousBootstrap))
      const kept = preserveAnonymousWork && isAnonymous ? work : undefined
      for (const record of [...entries.values()]) if (record !== kept) destroy(record)
      // The kept window becomes current even if another one was. In that case it stays hidden,
      // because destroying the other has cleared the presentation.
      current = kept
      // Files that it has not taken yet were dropped for the last account.
      kept?.fileDrop.dispose()
      // Attached again after dispose, so the window that stays can take new drops.
      kept?.fileDrop.attachWindow(kept.window)
    },
  }

  function open(flags: OpenEntryFlags = {}): Result {
    // The order of the list decides when several flags are set: fromImageHandoff with fromShortcut
    // gives image-handoff.
    const wanted = PRESENTATIONS.find(({ flag }) => flags[flag]) ?? STANDARD
    if (wanted === STANDARD && isSuppressed()) return refusal('DISABLED')
    const baseUrl = flags.entryOverride?.url ?? services.entryUrl()
    if (!baseUrl) return refusal('UNAVAILABLE')
    const url =
      flags.entryOverride || flags.surfaceOverride === 'work'
        ? withWorkSurfaceFlag(baseUrl)
        : baseUrl

    const existing = entries.get(surfaceOf(url))
    // Destroying also removes the entry from the map, so the next lookup finds nothing and a new
    // window is made.
    if (existing && !canReuse(existing, url, flags.entryOverride)) destroy(existing)
    const reused = entries.get(surfaceOf(url))
    // Must come before current changes, because hide acts on the current window. Otherwise the
    // chat of the other surface would stay on screen.
    if (current !== reused) hide()
    current = reused
    // Only a new window loads this address, so a reused one skips the check.
    if (!reused && !isAllowedUrl(url)) return refusal('UNAVAILABLE')
    // Set after hide, which clears it, and before reuse or create, because show does nothing
    // without it.
    presentation = wanted
    if (reused) reuse(reused, wanted, flags)
    else create(url, wanted, flags)
    return OK
  }

  function create(
    url: string,
    { source }: Presentation,
    { launchContextOverride }: OpenEntryFlags,
  ) {
    const record = createEntryWindow(services, {
      url,
      frame,
      records,
      ball: visibleBall(),
      // The user may have moved to the other surface while this page loaded. Then it becomes ready
      // without being shown.
      onReady: ready => ready === current && show(),
      onFailed: failed => failed === current && hide(),
    })
    entries.set(record.entrySurface, record)
    current = record
    record.entrySource = source
    if (launchContextOverride) setLaunchContext(record, launchContextOverride)
    record.window.once('closed', () => forget(record))
    quietly(() => services.onEntryWindowCreated?.(record.window, record.entrySurface))
    // Comes last, so that whatever the load sets off finds the record registered, current and with
    // its launch context.
    loadPage(record)
  }

  function reuse(record: EntryRecord, { source }: Presentation, flags: OpenEntryFlags) {
    // A window already on screen keeps its place and its source, so it doesn't jump under the
    // user's hands.
    if (!record.window.isVisible()) {
      record.entrySource = source
      keepClearOfBall(record.window)
    }
    record.constraints.refresh()
    show()
    // The binding that openImageHandoff makes next concerns this window's context, so the ordinary
    // one must not be sent first.
    if (flags.fromImageHandoff) return
    const context = flags.launchContextOverride ?? { ...services.onGetLaunchContext() }
    // A plain shortcut only brings the page back. Told of its last screenshot again, it would handle that twice.
    const isNews =
      flags.launchContextOverride || !flags.fromShortcut || context.action || record.imageHandoff
    if (!isNews) return
    // Releasing the owner too matters for later: canReuse turns down a window that a handoff with
    // another key still owns.
    invalidateImageHandoff(record, 'SOURCE_GONE', { releaseOwner: true })
    setLaunchContext(record, context)
    pushToPage(record, CHANNELS.ENTRY_CONTEXT_CHANGED, context)
  }

  /** The user may have put the ball, or a pet, where the hidden chat lies, or on another display. */
  function keepClearOfBall(window: BrowserWindow) {
    const ball = visibleBall()
    if (!ball) return
    const bounds = window.getBounds()
    const isElsewhere = electron.screen.getDisplayMatching(bounds).id !== ball.display.id
    // On the ball's display, a chat that doesn't touch the ball stays where the user left it.
    // Lying on another display is enough to move it.
    if (!isElsewhere && !doOverlap(bounds, ball.bounds)) return
    // Starts from the window's present size, so a size the user chose is kept as far as the ball's
    // display has room for it.
    const size = cappedTo(ball.display.workArea, bounds)
    window.setBounds(
      resolveEntryBounds(ball.bounds, ball.position, ball.display, size, frame.insets),
    )
  }

  function show() {
    // A reused window may still be loading. This call then does nothing, and onReady calls again.
    if (!current?.isReady || current.requiresReload || !presentation) return
    // Asked again here, because suppression may have begun after open, while the page was loading.
    if (presentation === STANDARD && isSuppressed()) return
    const { window } = current
    // Taken before the window is shown, so that opening a chat already on screen only focuses it
    // and reports nothing twice.
    const wasHidden = !window.isVisible()
    if (wasHidden) fade.start(window)
    window.show()
    if (wasHidden && window.isVisible()) {
      pushVisibility(current, true)
      if (presentation?.name === 'file-drop')
        services.reportProductEvent({ page: 'drag_process_pop', action: 'show' })
    }
    window.focus()
  }

  /** Only the current window can be visible. */
  function hide() {
    // Cleared even if no window is on screen, which calls off an opening that is still loading.
    presentation = undefined
    if (current && isShown(current.window)) {
      current.resizer?.stop()
      current.window.hide()
      pushVisibility(current, false)
    }
    fade.stop()
  }

  function destroy(record: EntryRecord) {
    // Done before the window goes, so the closed event that follows finds the record already
    // forgotten.
    forget(record)
    record.window.destroy()
  }

  function forget(record: EntryRecord) {
    // Compared by identity: a late closed event of an old window must not remove its successor on
    // the same surface.
    if (entries.get(record.entrySurface) === record) entries.delete(record.entrySurface)
    if (current !== record) return
    current = presentation = undefined
    fade.stop()
  }
}

export function entryVisibilityState({
  window,
  url,
  entrySource,
}: EntryRecord): EntryVisibilityState {
  // The surface comes from the present address, which may differ from the entrySurface that the
  // window was made for.
  return { visible: isShown(window), surface: surfaceOf(url), entrySource }
}

/**
 * The caller states the visibility itself, and it overrides what isShown says at that moment.
 */
function pushVisibility(record: EntryRecord, visible: boolean) {
  pushToPage(record, CHANNELS.ENTRY_VISIBILITY_CHANGED, {
    ...entryVisibilityState(record),
    visible,
  })
}

/** Another path or query is no reason for a new window: the page is told what it was opened for. */
function canReuse(
  record: EntryRecord,
  url: string,
  handoffEntry: EntryDescriptor | undefined,
): boolean {
  if (record.requiresReload) return false
  if (handoffEntry) {
    // A window without an owner, or with an owner of the same key, may be used for the handoff.
    const isOwnedByAnother = record.imageOwner && record.imageOwner.bindingKey !== handoffEntry.key
    return !isOwnedByAnother && isExpectedImageInPageNavigation(url, record.url)
  }
  // The anonymous work page signs the user in and moves to their device by itself, with the draft that they typed.
  const isBootstrap =
    record.entrySurface === 'floating_work' &&
    (isAnonymousWorkUrl(record.url) || (record.anonymousBootstrap && isAnonymousWorkUrl(url)))
  // Compares origins alone, so a new query on the same host reuses the window, while another host
  // gets a new one.
  return isBootstrap || originOf(record.url) === originOf(url)
}

/** A voice request stays in charge of the page until something else is asked of it. */
function setLaunchContext(record: EntryRecord, context: LaunchContext) {
  record.launchContext = context
  // A plain open leaves the voice request in place, and so does one whose query is only blanks. An
  // open with the query "hello", or a context of another type, clears it.
  if (context.type === 'voice') record.voiceRequestId = context.voiceRequestId ?? null
  else if (context.type !== 'open' || context.action?.query?.trim()) record.voiceRequestId = null
}
