/**
 * Takes what the preview frame reports, and hands it to the module that it concerns. The project's own code runs in that
 * frame and can send all that the preview sends: every message is checked against what the page shows and has asked for.
 */
import { parseVideoTranslation } from '../../shared/videoMoveGeometry'
import {
  VIDEO_PREVIEW_CHANNEL,
  type VideoPreviewReport,
  type VideoPreviewReports,
  type VideoUserAct,
} from '../../shared/videoPreviewMessages'
import { confirmedVideoPauseFrame } from '../../shared/videoTextIndex'
import type { Contents } from './contents'
import type { DirectDrags } from './direct-drag'
import type { InlineText } from './inline-text'
import type { LocalEditCommands } from './local-edit-commands'
import { hiddenIn, listNames, nameOf, quoted } from './local-edits'
import type { PictureGuard } from './picture-guard'
import type { ProjectChanges } from './project-changes'
import { readAnnotationPoint, readBox, readElementInfo, readRegion } from './region'
import { readLineHeights } from './selected-styles'
import type { SelectionOperations } from './selection'
import type { Session } from './session'
import {
  hasAnnotationCursor,
  hasUseForEscape,
  isAnnotating,
  isDrawing,
  isNoteOpen,
  openTextOf,
  totalFrames,
  type WorkspaceState,
} from './state'
import type { TextHistory } from './text-history'

const TEXT_HINT_MS = 1100
const READY_MS = 15_000
/** How long to wait for a picture. A film whose script never ends sends nothing, not even `load`. */
const FIRST_PICTURE_MS = 60_000
const PICTURE_MS = 20_000
const LONGEST_ERROR = 2000
const PREVIEW_FAILED = '视频预览加载失败，请刷新重试'
/** The film is stopped when the page has done nothing but handle its messages for this long. */
const LISTENING_MS = 5000
/** The film is stopped when its messages have held the page up for this long, not counting a quarter of each second. */
const HELD_UP_MS = 1000
const FLOODED = '视频画面不停地发送消息，预览已停止。请让 Agent 修改视频，改好后会自动显示'

type Receivers = {
  [Name in keyof VideoPreviewReports]?: (message: VideoPreviewReport<Name>) => void
}

export function createPreview(
  session: Session,
  { hasActed, lastKeyAt }: PictureGuard,
  { keepUndoneVersion }: TextHistory,
  { listMissing, postLocalDesigns }: LocalEditCommands,
  { takeTextDrag }: DirectDrags,
  { askWhenReady, loseTarget, takeSelection }: SelectionOperations,
  { loseContentSelection }: Contents,
  { takeInlineMessage, takeTypingTold }: InlineText,
  { changeHistory }: ProjectChanges,
) {
  const { cells, elements } = session
  let readyTimer: ReturnType<typeof setTimeout> | undefined
  /** The address that has answered; it may do so before all its files are loaded. */
  let readyUrl: string | undefined
  let pictureLimit = FIRST_PICTURE_MS
  /** How long the page has only handled messages. Starts anew with each timer, since a flooded page runs none. */
  let listened = { ms: 0, last: 0 }
  /** Whether the film has sent messages of its own since the last timer. Nobody reads them. */
  let isDisturbed = false
  let heldUpMs = 0
  let secondTimer: ReturnType<typeof setTimeout> | undefined
  /** The texts named in the notice about changes that aren't shown. While it stands, further ones are added to it. */
  let told: { names: string[]; notice?: string } = { names: [] }

  /** An error that the film itself has reported says more than this one. */
  const fail = () => session.set({ error: session.now.error || PREVIEW_FAILED })

  function seek(frame: number) {
    session.clearSelection()
    const last = Math.max(1, totalFrames(session.now.state?.project)) - 1
    session.showFrame(Math.min(Math.max(0, frame), last))
  }

  const isFrame = (value: unknown): value is number =>
    Number.isInteger(value) &&
    (value as number) >= 0 &&
    (value as number) < totalFrames(session.now.state?.project)

  /** Whether the user may point at things in the picture now. */
  const isInteractive = (now: WorkspaceState) => now.state !== undefined && isAnnotating(now)

  /** `onFrame` takes only reports on the frame that is shown, `onInteraction` only while the user may also edit. */
  const onFrame =
    <Message extends { frame?: unknown }>(take: (message: Message) => void) =>
    (message: Message) => {
      if (isFrame(message.frame) && message.frame === session.now.frame) take(message)
    }
  const onInteraction = <Message extends { frame?: unknown }>(take: (message: Message) => void) =>
    onFrame<Message>(message => {
      if (isInteractive(session.now)) take(message)
    })

  /** Of texts whose changes the picture doesn't show, as the film has changed under them. */
  function tellHidden(more: string[]) {
    const before = session.now.notice === told.notice ? told.names : []
    const names = [...new Set([...before, ...more])]
    const notice = `源内容已变化，未显示对${listNames(names)}的修改，请重新选择后修改`
    told = { names, notice }
    session.set({ notice })
  }

  const receivers: Receivers = {
    'inline-text': takeInlineMessage,
    'inline-end': takeInlineMessage,
    'inline-unavailable': takeInlineMessage,
    'typing-told': ({ requestId }) => takeTypingTold(requestId),

    'target-missing'({ requestId }) {
      const { sought } = session.now
      if (!sought?.id || requestId !== sought.id) return
      if (sought.task) loseTarget()
      else loseContentSelection()
    },

    ready() {
      clearTimeout(readyTimer)
      readyUrl = session.now.url
      postInteractionMode()
      session.post({ type: 'seek', frame: session.now.frame })
      postLocalDesigns()
      const hidden = hiddenIn(session.now)
      if (hidden.length) tellHidden(hidden.map(nameOf))
    },

    'edit-missing'({ sceneId, instance, text, isReworded }) {
      if (listMissing(sceneId, instance, isReworded === true)) tellHidden([quoted(String(text))])
    },

    error({ error }) {
      if (typeof error === 'string') session.set({ error: error.slice(0, LONGEST_ERROR) })
    },

    'pause-settled'(message) {
      const { state, frame: before } = session.now
      const total = totalFrames(state?.project)
      const frame = confirmedVideoPauseFrame(
        message,
        cells.pauseRequest,
        cells.requestedFrame,
        total,
      )
      if (frame === undefined) return
      cells.pauseRequest = undefined
      session.set({ frame, playing: false })
      if (frame !== before) session.post({ type: 'seek', frame })
    },

    'escape-selection': onFrame(() => {
      if (session.now.suspended || session.now.actionBusy) return
      if (!hasUseForEscape(session.now)) session.host.escape?.()
      session.clearSelection()
    }),

    'frame-ready': onFrame(({ frame, ready }) => {
      if (typeof ready !== 'boolean') return
      if (ready && cells.requestedFrame === frame) cells.requestedFrame = undefined
      session.set({ previewFrameReady: ready })
      if (!ready) return
      pictureLimit = PICTURE_MS
      if (session.now.error === PREVIEW_FAILED) session.set({ error: '' })
      askWhenReady(frame as number)
    }),

    playback({ frame, playing }) {
      if (!isFrame(frame) || typeof playing !== 'boolean') return
      if (!playing && cells.wasPlaying && cells.requestedFrame === undefined) session.set({ frame })
      cells.wasPlaying = playing
      const { now } = session
      const isStill = now.suspended || isDrawing(now) || now.actionBusy
      if (!playing || !isStill) session.set({ playing })
    },

    frame({ frame }) {
      if (!isFrame(frame)) return
      const { requestedFrame } = cells
      const isExpected =
        requestedFrame === undefined
          ? session.now.playing || frame === session.now.frame
          : frame === requestedFrame
      if (!isExpected) return
      cells.requestedFrame = undefined
      session.set({ frame })
    },

    history: onInteraction(({ direction }) => {
      if (direction !== 'undo' && direction !== 'redo') return
      keepUndoneVersion()
      changeHistory(direction)
    }),
    'text-drag': onInteraction(takeTextDrag),
    hover: onInteraction(takeHover),
    geometry: onInteraction(takeGeometry),
    select(message) {
      const { now } = session
      // The picture has opened this text already. What the user types there is kept also while the film can't be read.
      const isOpened = typeof message.inlineId === 'string'
      if (isInteractive(isOpened ? { ...now, refreshIssue: undefined } : now))
        return onFrame(takeSelection)(message)
      const text = openTextOf(now)
      // A click ends the typing in the picture, and one elsewhere leaves the open text.
      const isLeft = text && (text.inlineText !== undefined || !isOfSelected(message))
      // What waits for a text that was found has to ask for it again.
      const isClick = message.requestId === undefined
      if (isClick ? isLeft : message.requestId === now.sought?.id) session.leaveSelection()
      // The field of an open note takes the keyboard back, which the click has moved to the picture.
      else if (isNoteOpen(now)) session.set({ selectionVersion: now.selectionVersion + 1 })
    },
  }

  /** What the user must have done for a report to count. The film's own script can cause these reports too. */
  const neededAct: Partial<
    Record<
      keyof VideoPreviewReports,
      (message: {
        requestId?: unknown
        phase?: unknown
        inline?: unknown
      }) => VideoUserAct | undefined
    >
  > = {
    history: () => 'undo',
    'escape-selection': () => 'escape',
    select({ requestId, inline }) {
      if (requestId !== undefined) return // the page or a drag asked for it
      return inline === true ? 'dblclick' : 'click'
    },
    'text-drag': ({ phase }) => (phase === 'start' ? 'press' : undefined),
  }

  /**
   * Whether messages flood the page. Each counts for at most 100 ms, as something else may have held the page up. What the
   * user types causes messages too, which keep a slow computer busy: so this counts anew with each key. It doesn't with a
   * click, as he clicks into a picture that hangs.
   */
  function isFlood(): boolean {
    const now = Date.now()
    const before = lastKeyAt() < listened.last ? listened.ms : 0
    const ms = before + 1 + Math.min(now - listened.last, 100)
    listened = { ms, last: now }
    return ms > LISTENING_MS
  }

  const stopFilm = (error: string) => session.set({ url: '', previewFrameReady: false, error })

  /**
   * Large messages hold the page up before it can handle them. Only a late timer shows this, which may come before the
   * message itself: so what was late a second ago still counts.
   */
  function countSecond(late: number) {
    heldUpMs = Math.min(Math.max(0, heldUpMs + late - 250), HELD_UP_MS + 500)
    if (isDisturbed && heldUpMs > HELD_UP_MS) stopFilm(FLOODED)
    isDisturbed = false
    listened = { ms: 0, last: 0 }
    startSecond()
  }

  function startSecond() {
    const end = performance.now() + 1000
    secondTimer = setTimeout(() => countSecond(performance.now() - end), 1000)
  }

  function receive({ source, data }: MessageEvent) {
    const { url, state } = session.now
    isDisturbed ||= data === undefined
    if (url && isFlood()) return stopFilm(FLOODED)
    if (!url || !state || !source || source !== elements.frame.current?.contentWindow) return
    if (typeof data !== 'object' || data === null) return
    const { channel, revision, type } = data as VideoPreviewReport
    if (
      channel !== VIDEO_PREVIEW_CHANNEL ||
      revision !== state.revision ||
      !Object.hasOwn(receivers, type)
    )
      return
    const act = neededAct[type]?.(data)
    if (!act || hasActed(act)) session.batch(() => receivers[type]!(data))
    // The preview has begun an edit with a double click and waits for an answer, also when the edit is refused.
    const { inlineId: requestId } = data as VideoPreviewReport<'select'>
    if (typeof requestId === 'string' && session.now.selection?.inlineText !== requestId)
      session.post({ type: 'inline-stop', requestId })
  }

  /** Moves the marker's element directly: rendering the page at each movement of the pointer would be too slow. */
  function takeHover({ point, region, contentKind, info }: VideoPreviewReport<'hover'>) {
    const cursor = elements.annotationCursor.current
    if (cursor && hasAnnotationCursor(session.now)) {
      const place = readAnnotationPoint(point)
      cursor.hidden = !place
      if (place) {
        cursor.style.left = `${place.x * 100}%`
        cursor.style.top = `${place.y * 100}%`
      }
    }
    const next = session.now.playing ? undefined : readRegion(region)
    const { hover } = session.now
    const isSame =
      next &&
      hover &&
      (['x', 'y', 'width', 'height'] as const).every(key => next[key] === hover[key])
    session.set({
      hover: isSame ? hover : next,
      hoverText: contentKind === 'text',
      hoverInfo: readElementInfo(info),
    })
  }

  function isOfSelected(message: VideoPreviewReport<'geometry' | 'select'>) {
    const { element, target } = session.now.selection ?? {}
    const path = (message.target as { path?: unknown } | undefined)?.path
    return (
      (element && message.elementId === element.id) ||
      (target && Array.isArray(path) && path.join('/') === target.path.join('/'))
    )
  }

  function takeGeometry(message: VideoPreviewReport<'geometry'>) {
    if (!isOfSelected(message)) return
    const region = readRegion(message.region)
    const wholeRegion = readBox(message.wholeRegion) ?? region
    session.changeSelection({
      ...readLineHeights(message),
      ...(region && { region }),
      ...(wholeRegion && {
        wholeRegion,
        renderedTranslate: parseVideoTranslation(message.renderedTranslate),
      }),
    })
  }

  function postInteractionMode() {
    const { now } = session
    session.post({
      type: 'interaction-mode',
      annotation: isAnnotating(now),
      cursor: hasAnnotationCursor(now),
    })
  }

  return {
    seek,

    /** Frames also send `load` for a page that could not be loaded, so this waits for the preview's first report. */
    previewLoaded() {
      clearTimeout(readyTimer)
      if (readyUrl === session.now.url) return
      readyTimer = setTimeout(fail, READY_MS)
    },

    previewFailed: fail,

    watchPreview() {
      session.effect(
        () => [],
        () => {
          addEventListener('message', receive)
          startSecond()
          return () => {
            clearTimeout(secondTimer)
            removeEventListener('message', receive)
          }
        },
      )
      session.effect(
        ({ url }) => [url],
        () => () => clearTimeout(readyTimer),
      )
      session.effect(
        ({ url, frame, previewFrameReady, suspended }) => [
          url,
          frame,
          previewFrameReady,
          suspended,
        ],
        () => {
          const { url, previewFrameReady, suspended } = session.now
          if (!url || previewFrameReady || suspended) return
          const timer = setTimeout(fail, pictureLimit)
          return () => clearTimeout(timer)
        },
      )
      session.effect(
        now => [isAnnotating(now), hasAnnotationCursor(now)],
        () => {
          if (elements.annotationCursor.current) elements.annotationCursor.current.hidden = true
          postInteractionMode()
        },
      )
      session.effect(
        now => [now.hover, now.hoverText, canShowHint(now)],
        () => {
          session.set({ textHint: false })
          if (!canShowHint(session.now)) return
          const timer = setTimeout(() => session.set({ textHint: true }), TEXT_HINT_MS)
          return () => clearTimeout(timer)
        },
      )
    },
  }
}

const canShowHint = (now: WorkspaceState) =>
  Boolean(now.hover) &&
  now.hoverText &&
  !(now.selection || isDrawing(now) || now.playing || now.suspended)
