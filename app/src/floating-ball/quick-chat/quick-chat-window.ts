/** Makes one quick-chat window: hidden, beside the ball or else under the cursor, with its helpers attached. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { BrowserWindow, Rectangle } from 'electron'
import { watchNavigations } from '../../window/navigation-watcher'
import { CHANNELS, TOKEN_ARGUMENT } from '../channels'
import type { QuickChatSurface } from '../records'
import { isAnonymousWorkUrl } from '../settings/anonymous-work'
import {
  type FloatingServices,
  floatingOptions,
  keepOnTop,
  LOCKED_DOWN_PAGE,
} from '../windows/floating-window'
import { cappedTo } from '../windows/geometry'
import { type PageRecords, pushToPage } from '../windows/page-records'
import { type CreateFileDropQueue, createEntryFileDrop } from './dropped-files'
import { invalidateImageHandoff, prepareAndPush } from './handoff-binding'
import { createLaunchContexts } from './launch-contexts'
import { frameArguments } from './page/frame-arguments'
import { createQuickChatConstraints, type NativeBounds } from './quick-chat-constraints'
import { frameOptions, type QuickChatFrame } from './quick-chat-frame'
import { type BallWithCards, boundsBesideBall, centredIn } from './quick-chat-geometry'
import { guardQuickChatNavigation } from './quick-chat-navigation'
import type { QuickChatRecord } from './quick-chat-record'
import { createQuickChatResize } from './quick-chat-resize'
import { surfaceOf } from './surface-address'

export interface QuickChatServices extends FloatingServices {
  osRelease: string
  createFileDropQueue: CreateFileDropQueue
  createNativeBounds(window: BrowserWindow): NativeBounds
  hideWindowsWindowBorder(window: BrowserWindow): unknown
  /** Called when the user asks for quick chat. The answer tells later whether he still waits for it. */
  noteOpening(): () => boolean
  onEntryWindowCreated?(window: BrowserWindow, surface: QuickChatSurface): unknown
}

/**
 * The two callbacks get the finished record, so the caller needs no lookup of its own.
 */
export interface QuickChatWindowRequest {
  url: string
  frame: QuickChatFrame
  records: PageRecords
  /** Undefined while the ball is not visible. */
  ball: BallWithCards | undefined
  onReady(record: QuickChatRecord): void
  onFailed(record: QuickChatRecord): void
}

/** The caller loads the page, once it has registered the window. */
export function createQuickChatWindow(
  services: QuickChatServices,
  request: QuickChatWindowRequest,
): QuickChatRecord {
  const { url, frame, ball } = request
  const { screen } = services.electron
  const quickChatSurface = surfaceOf(url)
  const token = randomUUID()
  // Without a visible ball, the display under the cursor is used.
  const { workArea } = ball?.display ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
  // On a display smaller than the frame's size the window opens smaller, and both ways of placing
  // it work with that capped size.
  const size = cappedTo(workArea, frame.size)
  // Centred in a work area of 1920 by 1040, a window of 360 by 540 lands at 780, 250.
  const bounds = ball ? boundsBesideBall(ball, size, frame.insets) : centredIn(workArea, size)
  const window = openWindow(services, {
    bounds,
    maxHeight: workArea.height,
    frame,
    quickChatSurface,
    token,
  })
  // Only this combination gets the native clamp and the border treatment. Elsewhere the
  // constraints work with logical bounds.
  const hasWindowsFrame = services.platform === 'win32' && frame.style === 'native'
  if (hasWindowsFrame) keepBorderHidden(window, services)

  // The same maximum, with the work area's height, goes to `openWindow` and to the constraints.
  // These compare later maxima with it and call `setMaximumSize` only on a difference, so the two
  // must agree.
  const { maxWidth } = frame.limits
  // Refers to `record`, which is assigned further down. That works because the function is only
  // handed over here; calling it before the assignment would throw.
  const endHandoff = () => invalidateImageHandoff(record, 'CONTEXT_INVALIDATED')
  const pageRecord = request.records.attach(window, {
    surface: 'entry',
    token,
    url,
    onPageGone: endHandoff,
    onFailed: () => request.onFailed(record),
  })
  // Adds the quick-chat fields to the attached record itself instead of copying it, so
  // `pageRecord` and `record` are one object and later changes show in both.
  const record: QuickChatRecord = Object.assign(pageRecord, {
    quickChatSurface,
    entrySource: 'unknown',
    openedAt: performance.now(),
    launchContexts: createLaunchContexts(context =>
      context.type === 'image_handoff'
        ? prepareAndPush(record)
        : pushToPage(record, CHANNELS.ENTRY_CONTEXT_CHANGED, context),
    ),
    isReady: false,
    anonymousBootstrap: quickChatSurface === 'floating_work' && isAnonymousWorkUrl(url),
    imageHandoff: null,
    imageOwner: null,
    fileDrop: createEntryFileDrop({ createQueue: services.createFileDropQueue }),
    resizer:
      frame.style === 'native' ? undefined : createQuickChatResize(window, screen, frame.limits),
    constraints: createQuickChatConstraints(window, screen, {
      maxWidth,
      initialMaximum: [maxWidth, workArea.height],
      nativeBounds: hasWindowsFrame ? services.createNativeBounds(window) : undefined,
      log: services.log,
    }),
  })

  record.fileDrop.attachWindow(window)
  // Runs once, when the window has closed, so that the drop helper ends with it.
  window.once('closed', record.fileDrop.dispose)
  // From here on the navigation guard and the readiness watch both hang on the page. They have to
  // be in place before the caller loads it, or the first navigation would go unseen.
  guardQuickChatNavigation(record)
  watchReadiness(record, services, request.onReady)
  if (quickChatSurface === 'floating_work') releasePublisherWithPage(record, services)
  keepOnTop(window, services)
  return record
}

function openWindow(
  { electron, platform, resolvePath, givePageArguments }: QuickChatServices,
  {
    bounds,
    maxHeight,
    frame,
    quickChatSurface,
    token,
  }: {
    bounds: Rectangle
    maxHeight: number
    frame: QuickChatFrame
    quickChatSurface: QuickChatSurface
    token: string
  },
): BrowserWindow {
  const isWork = quickChatSurface === 'floating_work'
  const preload = isWork ? 'work-chat.preload.js' : 'quick-answer.preload.js'
  // Later entries win over earlier ones: the frame's options override the general floating ones,
  // and bounds, limits and the maximum height come on top.
  const window = new electron.BrowserWindow({
    ...floatingOptions(platform),
    ...frameOptions(frame.style, electron.nativeTheme.shouldUseDarkColors),
    ...bounds,
    ...frame.limits,
    maxHeight,
    webPreferences: {
      ...LOCKED_DOWN_PAGE,
      // The main window's bridge script, which the work page gets too, reads local files.
      sandbox: !isWork,
      preload: resolvePath(path.join(__dirname, 'page', preload)),
    },
  })
  // The page side learns its token and frame from these arguments, so they are given before the
  // window is returned and its page loaded.
  givePageArguments(window, [`${TOKEN_ARGUMENT}=${token}`, ...frameArguments(frame, isWork)])
  return window
}

/** Windows 11 draws its coloured border again whenever a window is shown. */
function keepBorderHidden(window: BrowserWindow, { hideWindowsWindowBorder }: QuickChatServices) {
  hideWindowsWindowBorder(window)
  window.on('show', () => hideWindowsWindowBorder(window))
}

/**
 * Two signals can make the window ready, the first paint or a finished load, and whichever comes
 * first counts. `isReady` makes the other one do nothing, so `onReady` is called at most once for
 * a record.
 */
function watchReadiness(
  record: QuickChatRecord,
  { log }: QuickChatServices,
  onReady: QuickChatWindowRequest['onReady'],
) {
  const becomeReady = (source: string) => {
    // `requiresReload` is set when a load fails. Without this check, the paint of an error page
    // would make the window count as ready.
    if (record.window.isDestroyed() || record.isReady || record.requiresReload) return
    record.isReady = true
    log(`entry ready source=${source}`)
    onReady(record)
  }
  record.window.once('ready-to-show', () => becomeReady('first-paint'))
  watchNavigations(record.page, { loaded: () => becomeReady('page-loaded') })
}

/** The work page reports its tasks for the desktop pet, and can't take them back once it is gone. */
function releasePublisherWithPage(
  { window, page }: QuickChatRecord,
  { onPetPublisherGone }: QuickChatServices,
) {
  // Read while the page exists, because `release` runs when it is closing down or already gone.
  const { id } = page
  const release = () => onPetPublisherGone?.(id)
  // More than one of these can happen to the same page, such as a crash followed by closing.
  // `onPetPublisherGone` may therefore be called repeatedly with the same id.
  window.once('closed', release)
  page.on('render-process-gone', release)
  // A new document in the main frame ends the old one's reports as well, though the window and the
  // page's id stay the same. Navigations of inner frames don't count.
  watchNavigations(page, { replaced: ({ isMainFrame }) => isMainFrame && release() })
}
