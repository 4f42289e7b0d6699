/**
 * Finds pictures of the operated window: its capture source, from which the page may stream; thumbnails while no stream
 * is on screen; and on macOS screenshots where no source serves. A listing of sources cannot be cancelled and may take
 * long, so at most two run and only the newest lookup waits.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { DesktopCapturerSource } from 'electron'
import { steadyNow } from '../../lib/clock'
import { macTool } from '../../lib/system-tools'
import { DEFAULT_NAME, FRAME, SOURCE } from './channels'
import { MAX_HEIGHT, previewSize, WIDTH } from './geometry'
import type { PreviewView } from './preview-view'

const MAX_LISTINGS = 2
const SCREENSHOT_LIMIT_MS = 2000

/** One revision of what the page shows. The next revision is another object. */
export interface PreviewTarget {
  windowId: string
  revision: number
  state: 'unproven' | 'bound' | 'closed'
  /** The page has reported what it shows for this revision. */
  isDisplayed?: boolean
  /**
   * A real capture source's id, or "fallback:" with the window's id when none was found. Stills
   * are sent only once it is set.
   */
  sourceId?: string
  isVideoOnScreen?: boolean
  /**
   * Set by the first screenshot that worked, which spares further listings; a newly found source
   * clears it.
   */
  usesScreenshots?: boolean
}

export interface PicturesOptions {
  electron: Pick<typeof import('electron'), 'desktopCapturer' | 'nativeImage'>
  view: PreviewView
  /** Whether the target is still the one shown, and bound. */
  isCurrent: (target: PreviewTarget) => boolean
  report: (phase: string, code: string, elapsedMs?: number) => void
}

export function createPictures({ electron, view, isCurrent, report }: PicturesOptions) {
  // Holds what each running listing is for, so its size is the number running, and neither a
  // target nor the thumbnails are listed twice at once.
  const listings = new Set<PreviewTarget | 'thumbnail'>()
  let waiting: PreviewTarget | undefined
  let isTakingScreenshot = false

  return {
    /** Looks for the window's capture source, unless it has one. */
    lookUp(target: PreviewTarget) {
      // A target on a fallback may be looked up again, since its source can still turn up.
      if (!isCurrent(target) || listings.has(target) || (target.sourceId && !isFallback(target)))
        return
      waiting = target
      drain()
    },

    /** To be called once a second. */
    refresh(target: PreviewTarget) {
      if (!needsStills(target)) return
      if (isFallback(target) || target.usesScreenshots) void takeScreenshot(target)
      else if (listings.size < MAX_LISTINGS && !listings.has('thumbnail'))
        list('thumbnail', () => refreshThumbnail(target))
    },
  }

  // Runs when a lookup is asked for and whenever a listing ends. A waiting target that is no
  // longer current is dropped.
  function drain() {
    const target = waiting
    if (!target || listings.size >= MAX_LISTINGS) return
    waiting = undefined
    if (isCurrent(target)) list(target, () => findSource(target))
  }

  function list(purpose: PreviewTarget | 'thumbnail', work: () => Promise<void>) {
    listings.add(purpose)
    work()
      .catch(() => {}) // the next tick tries again
      .finally(() => {
        listings.delete(purpose)
        drain()
      })
  }

  function listSources(fetchWindowIcons = false) {
    return electron.desktopCapturer.getSources({
      types: ['window'],
      thumbnailSize: { width: WIDTH, height: MAX_HEIGHT },
      fetchWindowIcons,
    })
  }

  async function findSource(target: PreviewTarget) {
    const startedAt = steadyNow()
    const reportResult = (code: string) => report('capture', code, steadyNow() - startedAt)
    report('capture', 'source_lookup_started')
    try {
      // If the listing with icons fails, it is tried once without them, unless the target has
      // changed meanwhile. A second failure goes to the catch below.
      const sources = await listSources(true).catch(() => (isCurrent(target) ? listSources() : []))
      if (!isCurrent(target)) return
      const source = findWindowSource(sources, target.windowId)
      const hasPicture = source?.thumbnail.isEmpty() === false
      reportResult(source ? `thumbnail_${hasPicture ? 'available' : 'empty'}` : 'source_missing')
      if (source) offerSource(target, source, hasPicture)
      else fallBack(target)
      // Comes after the source was sent: a screenshot needs the target's id, and the page ignores
      // a frame whose id is not the one it shows.
      if (!hasPicture) void takeScreenshot(target)
    } catch {
      if (!isCurrent(target)) return
      reportResult('source_lookup_failed')
      fallBack(target)
    }
  }

  function offerSource(
    target: PreviewTarget,
    { id, name, thumbnail, appIcon }: DesktopCapturerSource,
    hasPicture: boolean,
  ) {
    target.sourceId = id
    target.usesScreenshots = false
    if (hasPicture) view.fitPicture(thumbnail.getSize())
    view.send(SOURCE, {
      id,
      name,
      icon: readIcon(appIcon),
      frame: hasPicture ? thumbnail.toDataURL() : null,
      revision: target.revision,
    })
  }

  // Gives the page an id without a stream, so that still pictures have something to belong to. A
  // target already on a fallback is not sent again, which would clear its card.
  function fallBack(target: PreviewTarget) {
    if (isFallback(target)) return
    target.sourceId = `fallback:${target.windowId}`
    target.isVideoOnScreen = false
    view.send(SOURCE, {
      id: target.sourceId,
      name: DEFAULT_NAME,
      icon: null,
      capture: false,
      revision: target.revision,
    })
  }

  async function refreshThumbnail(target: PreviewTarget) {
    const id = target.sourceId!
    const source = (await listSources()).find(listed => listed.id === id)
    // During the listing the video may have come on screen, or a lookup may have changed the
    // source; this picture would then be out of place.
    if (!needsStills(target) || target.sourceId !== id) return
    if (!source) fallBack(target)
    // After fallBack the target has a new id, which takeScreenshot reads for itself.
    if (!source || source.thumbnail.isEmpty()) return void takeScreenshot(target)
    view.fitPicture(source.thumbnail.getSize())
    view.send(FRAME, { id, frame: source.thumbnail.toDataURL(), revision: target.revision })
  }

  // One screenshot runs at a time, whatever its target. A request made meanwhile is dropped, not
  // queued, as refresh asks again.
  async function takeScreenshot(target: PreviewTarget) {
    if (process.platform !== 'darwin' || isTakingScreenshot || !needsStills(target)) return
    const id = target.sourceId!
    isTakingScreenshot = true
    try {
      const image = electron.nativeImage.createFromBuffer(await captureWindow(target.windowId))
      // The id is compared because a lookup may have found a real source while the screenshot was
      // taken.
      if (!needsStills(target) || target.sourceId !== id || image.isEmpty()) return
      // Shrinks the picture before it is encoded: 1240 by 800 has the scale min(0.25, 0.45) and
      // becomes 310 by 200.
      const frame = image.resize({ ...previewSize(image.getSize()), quality: 'good' }).toDataURL()
      view.fitPicture(image.getSize())
      target.usesScreenshots = true
      report('system_capture', 'frame_available')
      view.send(FRAME, { id, frame, revision: target.revision })
    } catch {
      if (isCurrent(target)) report('system_capture', 'capture_failed')
    } finally {
      isTakingScreenshot = false
    }
  }

  function needsStills(target: PreviewTarget): boolean {
    return isCurrent(target) && !!target.sourceId && !target.isVideoOnScreen
  }
}

/**
 * The id's first number must match in full: "window:42:0" belongs to window "42", "window:421:0"
 * does not.
 */
export function findWindowSource<Source extends { id: string }>(
  sources: Source[],
  windowId: string,
): Source | undefined {
  return sources.find(({ id }) => /^window:(\d+):\d+$/.exec(id)?.[1] === windowId)
}

function readIcon(icon: DesktopCapturerSource['appIcon'] | null): string | null {
  try {
    return icon && !icon.isEmpty() ? icon.toDataURL() : null
  } catch {
    return null // the window is shown without it
  }
}

function isFallback({ sourceId }: PreviewTarget): boolean {
  return !!sourceId?.startsWith('fallback:')
}

/**
 * Each shot gets a folder of its own, which is removed whether or not the capture worked.
 */
async function captureWindow(windowId: string): Promise<Buffer> {
  const folder = await fs.promises.mkdtemp(path.join(os.tmpdir(), 'orvo-cu-preview-'))
  const file = path.join(folder, 'window.png')
  try {
    // Without sound (-x) and without the window's shadow (-o). At the time limit the tool is
    // killed and the promise rejects, which frees the way for the next screenshot.
    await promisify(execFile)(macTool('screencapture'), ['-x', '-o', '-l', windowId, file], {
      timeout: SCREENSHOT_LIMIT_MS,
    })
    return await fs.promises.readFile(file)
  } finally {
    // A failed removal is swallowed, as it would otherwise replace the picture or the first error.
    await fs.promises.rm(folder, { recursive: true, force: true }).catch(() => {}) // the system clears it later
  }
}
