/** While files are dragged anywhere on the desktop, a small card offers to take them. It takes one drop for each showing. */
import path from 'node:path'
import type { Point } from 'electron'
import { errorMessage } from '../../../lib/coded-error'
import { type MessageHandlers, senderIf } from '../../../lib/message-handlers'
import { type AcceptedFileDrop, OS_DRAG_DROP } from '../channels'
import { normalizeExtension } from '../drag-message'
import { validateFileDropPaths } from '../dropped-paths'
import type { FileDropIntent } from '../launch-intent'
import { type CardWindow, type CardWindowOptions, createCardWindow } from './card-window'
import { CANCEL, EXPAND, SUBMIT, type Submission } from './channels'

/** The end of a drag can be reported before its drop reaches the page. */
const RECEIVER_SUBMIT_GRACE_MS = 500
const UNSUPPORTED = 'unsupported-or-config-unavailable'

export interface ReceiverOptions extends CardWindowOptions {
  handlers: MessageHandlers
  getCloudConfig: () => { enabled: boolean; allowedExtensions: string[] } | undefined
  onAccepted: (drop: AcceptedFileDrop) => Promise<void>
  reportDragOverlayShow: () => void
  /** Shows the card for any file, and keeps it after a drop. */
  debugAlwaysVisible: boolean
}

/** From a show to the next show or hide. */
interface Showing {
  point: Point
  armedPaths: string[]
  isExpanded: boolean
}

const refused = (code: string): Submission => ({ succ: false, error: { code } })

export function createFileDropReceiverController(options: ReceiverOptions) {
  const { debugAlwaysVisible, electron, handlers, log } = options
  let card: CardWindow | undefined
  let showing: Showing | undefined
  /** Exists from the drag's entering the card until its drop may no longer be submitted. */
  let eligibility: { showing: Showing; isSubmitting: boolean; grace?: NodeJS.Timeout } | undefined
  let exposureReported = false
  let activeDragSession: string | undefined
  let dismissedDragSession: string | undefined

  const cardPage = senderIf(({ contents }) => contents === card?.contents)
  const stops = [
    handlers.answer(SUBMIT, cardPage, refused('FORBIDDEN'), ({ paths }) => submit(paths)),
    handlers.listen(EXPAND, cardPage, expand),
    handlers.listen(CANCEL, cardPage, () => {
      dismissedDragSession = activeDragSession
      hide()
    }),
  ]

  return {
    show,
    hide,

    dispose() {
      for (const stop of stops) stop()
      clearEligibility()
      card?.destroy()
    },
  }

  function show({ paths = [], dragSession, extensions = [], cursor }: Partial<FileDropIntent>) {
    if (!debugAlwaysVisible && !passesTypeGate(paths.length ? extensionsOf(paths) : extensions))
      return log(`receiver suppressed reason=${UNSUPPORTED}`)
    if (dragSession && dragSession === dismissedDragSession)
      return log(`receiver suppressed dismissed session=${dragSession}`)
    if (dragSession !== activeDragSession) dismissedDragSession = undefined
    activeDragSession = dragSession
    showing = { point: pointOf(cursor), armedPaths: [...paths], isExpanded: false }
    clearEligibility()
    log(`receiver show requested paths=${paths.length}`)
    card ??= createCardWindow(options, { onReady: reveal, onClosed: forgetCard })
    card.place(showing.point)
    reveal()
  }

  function reveal() {
    if (!showing || !card?.isReady()) return
    // Once more: Windows rescales a window that has just moved to a display with another scale.
    card.place(showing.point)
    card.reveal()
    if (!exposureReported) options.reportDragOverlayShow()
    exposureReported = true
    log('receiver visible')
  }

  /** Hides the card. With a drag's name that drag has ended; without one it may go on. */
  function hide(dragSession?: string) {
    if (dragSession && dragSession !== activeDragSession)
      return log(`receiver ignore stale end session=${dragSession}`)
    showing = undefined
    exposureReported = false
    if (dragSession) activeDragSession = dismissedDragSession = undefined
    if (dragSession && eligibility)
      eligibility.grace = setTimeout(clearEligibility, RECEIVER_SUBMIT_GRACE_MS).unref()
    else clearEligibility()
    card?.fadeOut()
  }

  /** Doesn't raise the window again: it would cover the picture of the dragged files. */
  function expand() {
    if (!showing || showing.isExpanded) return
    showing.isExpanded = true
    eligibility = { showing, isSubmitting: false }
    card?.expand()
    log('receiver expanded')
  }

  async function submit(dropped: unknown): Promise<Submission> {
    const mine = eligibility
    if (!mine || mine.isSubmitting) return reject('DROP_ZONE_INACTIVE', 'inactive')
    mine.isSubmitting = true
    const hasPaths = Array.isArray(dropped) && dropped.length > 0
    const checked = await validateFileDropPaths(hasPaths ? dropped : showing?.armedPaths)
    mine.isSubmitting = false
    if (!checked.succ) return reject(checked.error.code)
    const { paths } = checked
    if (!passesTypeGate(extensionsOf(paths))) return reject('FILE_TYPE_NOT_SUPPORTED', UNSUPPORTED)

    // After each wait the card may already belong to the next drag, which must keep it.
    if (eligibility === mine) clearEligibility()
    try {
      await options.onAccepted({ paths, forceHome: true, source: OS_DRAG_DROP })
    } catch (error) {
      log(`accept failed: ${errorMessage(error)}`)
      return refused('DELIVERY_FAILED')
    }
    log(`receiver submit accepted count=${paths.length}`)
    if (!debugAlwaysVisible && showing === mine.showing) hide()
    return { succ: true, count: paths.length }
  }

  function reject(code: string, reason = code): Submission {
    log(`receiver submit rejected reason=${reason}`)
    return refused(code)
  }

  function clearEligibility() {
    clearTimeout(eligibility?.grace)
    eligibility = undefined
  }

  function forgetCard() {
    card = undefined
    exposureReported = false
  }

  /** One file of another type refuses the whole drag. */
  function passesTypeGate(extensions: string[]): boolean {
    const config = options.getCloudConfig()
    if (!config?.enabled || extensions.length === 0) return false
    return extensions.every(each => config.allowedExtensions.includes(normalizeExtension(each)))
  }

  function pointOf(cursor: FileDropIntent['cursor']): Point {
    if (!cursor) return electron.screen.getCursorScreenPoint()
    // Electron throws for a coordinate beyond 32 bits, and any program can send one.
    const [x, y] = [cursor.x, cursor.y].map(value => Math.max(-1e6, Math.min(value, 1e6)))
    const point = { x: x!, y: y! }
    return cursor.coordinateSpace === 'physical' ? electron.screen.screenToDipPoint(point) : point
  }
}

function extensionsOf(paths: string[]): string[] {
  return paths.map(file => path.win32.extname(file))
}
