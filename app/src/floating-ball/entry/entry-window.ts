/** Makes one quick-chat window: hidden, beside the ball or else under the cursor, with its helpers attached. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { BrowserWindow, Rectangle } from 'electron'
import { watchNavigations } from '../../window/navigation-watcher'
import { TOKEN_ARGUMENT } from '../channels'
import type { EntrySurface } from '../records'
import { isAnonymousWorkUrl } from '../settings/anonymous-work'
import {
  type FloatingServices,
  floatingOptions,
  keepOnTop,
  LOCKED_DOWN_PAGE,
} from '../windows/floating-window'
import type { BallPlacement } from '../windows/geometry'
import { cappedTo } from '../windows/geometry'
import type { PageRecords } from '../windows/page-records'
import { createEntryConstraints, type NativeBounds } from './entry-constraints'
import { type CreateFileDropQueue, createEntryFileDrop } from './entry-file-drop'
import { type EntryFrame, frameOptions } from './entry-frame'
import { centredIn, resolveEntryBounds } from './entry-geometry'
import { guardEntryNavigation } from './entry-navigation'
import type { EntryRecord } from './entry-record'
import { createEntryResize } from './entry-resize'
import { invalidateImageHandoff } from './handoff-binding'
import { frameArguments } from './page/frame-arguments'
import { surfaceOf } from './surface-address'

export interface EntryServices extends FloatingServices {
  osRelease: string
  createFileDropQueue: CreateFileDropQueue
  createEntryNativeBounds(window: BrowserWindow): NativeBounds
  hideWindowsWindowBorder(window: BrowserWindow): unknown
  onEntryWindowCreated?(window: BrowserWindow, surface: EntrySurface): unknown
}

/**
 * All that differs from one window to the next. The callbacks get the record, so the caller can
 * tell whether it is still the current one.
 */
export interface EntryWindowRequest {
  url: string
  frame: EntryFrame
  records: PageRecords
  /** Undefined while the ball is not visible. */
  ball: BallPlacement | undefined
  /**
   * Called after isReady is set, because the caller's show does nothing for a record that is not
   * ready.
   */
  onReady(record: EntryRecord): void
  onFailed(record: EntryRecord): void
}

/** The caller loads the page, once it has registered the window. */
export function createEntryWindow(
  services: EntryServices,
  request: EntryWindowRequest,
): EntryRecord {
  const { url, frame, ball } = request
  const { screen } = services.electron
  // Fixed for the life of the window: it decides the preload script and the sandbox, which can't
  // change after the window is made.
  const entrySurface = surfaceOf(url)
  // The page gets this token as a launch argument and its record gets it through attach. Both must
  // hold the same one.
  const token = randomUUID()
  // Without a visible ball the window goes to the display that the cursor is on or nearest to.
  const { workArea } = ball?.display ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
  // Capped before the position is worked out, since the position depends on the final size.
  const size = cappedTo(workArea, frame.size)
  const bounds = ball
    ? resolveEntryBounds(ball.bounds, ball.position, ball.display, size, frame.insets)
    : centredIn(workArea, size)
  const window = openWindow(services, {
    bounds,
    maxHeight: workArea.height,
    frame,
    entrySurface,
    token,
  })
  // A native frame elsewhere than on Windows needs neither the border call nor the native bounds
  // below.
  const hasWindowsFrame = services.platform === 'win32' && frame.style === 'native'
  if (hasWindowsFrame) keepBorderHidden(window, services)

  const { maxWidth } = frame.limits
  // Refers to the record declared below, so it must not run before that assignment; the same goes
  // for onFailed. A call made inside attach itself would throw.
  const endHandoff = () => invalidateImageHandoff(record, 'CONTEXT_INVALIDATED')
  const pageRecord = request.records.attach(window, {
    surface: 'entry',
    token,
    url,
    onPageGone: endHandoff,
    onFailed: () => request.onFailed(record),
  })
  // Object.assign adds the fields to the object that attach returned and returns that same object,
  // so whoever holds the page record sees them too, and comparisons by identity work.
  const record: EntryRecord = Object.assign(pageRecord, {
    entrySurface,
    entrySource: 'unknown',
    openedAt: Date.now(),
    launchContext: { ...services.onGetLaunchContext() },
    isReady: false,
    anonymousBootstrap: entrySurface === 'floating_work' && isAnonymousWorkUrl(url),
    imageHandoff: null,
    imageOwner: null,
    fileDrop: createEntryFileDrop({ createQueue: services.createFileDropQueue }),
    resizer: frame.style === 'native' ? undefined : createEntryResize(window, screen, frame.limits),
    constraints: createEntryConstraints(window, screen, {
      maxWidth,
      initialMaximum: [maxWidth, workArea.height],
      nativeBounds: hasWindowsFrame ? services.createEntryNativeBounds(window) : undefined,
      log: services.log,
    }),
  })

  // From here on the helpers need the complete record. All listeners are in place before the
  // caller loads the page, so no early event is missed.
  record.fileDrop.attachWindow(window)
  window.once('closed', record.fileDrop.dispose)
  guardEntryNavigation(record)
  watchReadiness(record, services, request.onReady)
  if (entrySurface === 'floating_work') releasePublisherWithPage(record, services)
  keepOnTop(window, services)
  return record
}

function openWindow(
  { electron, platform, resolvePath }: EntryServices,
  {
    bounds,
    maxHeight,
    frame,
    entrySurface,
    token,
  }: {
    bounds: Rectangle
    maxHeight: number
    frame: EntryFrame
    entrySurface: EntrySurface
    token: string
  },
): BrowserWindow {
  const isWork = entrySurface === 'floating_work'
  const preload = isWork ? 'work-entry.preload.js' : 'quick-answer.preload.js'
  // Later entries win: the bounds and limits override the general options, and maxHeight overrides
  // one in the frame's limits. On a work area 1040 high, the window can grow to 1040.
  return new electron.BrowserWindow({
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
      additionalArguments: [`${TOKEN_ARGUMENT}=${token}`, ...frameArguments(frame, isWork)],
    },
  })
}

/** Windows 11 draws its coloured line again whenever a window is shown. */
function keepBorderHidden(window: BrowserWindow, { hideWindowsWindowBorder }: EntryServices) {
  // Hidden once now as well, without waiting for the first show event.
  hideWindowsWindowBorder(window)
  window.on('show', () => hideWindowsWindowBorder(window))
}

/**
 * Two signals can make the window ready, the first paint and the finished load. Whichever comes
 * first wins, and the other finds isReady set and does nothing.
 */
function watchReadiness(
  record: EntryRecord,
  { log }: EntryServices,
  onReady: EntryWindowRequest['onReady'],
) {
  const becomeReady = (source: string) => {
    // A page that has to be loaded again must not count as ready, or its window could be shown
    // with that page in it.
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
  { window, page }: EntryRecord,
  { onPetPublisherGone }: EntryServices,
) {
  // Read while the page is alive, so that release need not touch a page that has been destroyed.
  const { id } = page
  // Can run more than once for one page, for example when its process goes and the window is
  // closed later, so the receiver has to bear repeats.
  const release = () => onPetPublisherGone?.(id)
  window.once('closed', release)
  page.on('render-process-gone', release)
  // A frame inside the page may navigate without ending the page that reports the tasks.
  watchNavigations(page, { replaced: ({ isMainFrame }) => isMainFrame && release() })
}
