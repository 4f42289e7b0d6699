/** What every part of a video session uses: its state, its elements, the way to its preview, and what is selected. */
import { createRef } from 'react'
import type { VideoPrepared, VideoWriteCapabilities } from '../../shared/videoEdit'
import { VIDEO_PREVIEW_CHANNEL, type VideoPreviewRequest } from '../../shared/videoPreviewMessages'
import type { VideoHost, VideoRequests } from './host'
import {
  initialState,
  type Selection,
  type Sought,
  type TextSelection,
  type VideoAnnotationPoint,
} from './state'
import { createStore } from './store'

export interface SessionOptions {
  sessionId: string
  /** In the standalone host, requirements for the agent are copied, not sent. */
  transferMode?: 'copy'
  host: VideoHost
  /** Missing when the page was opened outside its hosts. */
  requests?: VideoRequests
}

/** Values that several modules share and that no component shows. */
interface Cells {
  /** A seek that the preview has not confirmed yet. */
  requestedFrame?: number
  /** The id of the newest request to pause, until the preview has confirmed it. */
  pauseRequest?: string
  /** Whether the preview played when it last told. */
  wasPlaying?: boolean
  directDrag?: DirectDrag
  /** Where a rectangle is being drawn from, in client pixels. */
  gesture?: VideoAnnotationPoint
  /** Notes that the host has prepared, for the next attempt to hand them over. */
  batch?: PreparedBatch
}

interface PreparedBatch {
  /** The notes as they were prepared. */
  key: string
  id: string
  results?: VideoPrepared[]
}

export interface DirectDrag {
  requestId: string
  /** In the page's client pixels, as `point`. */
  start: VideoAnnotationPoint
  point: VideoAnnotationPoint
  revision: string
  isReleased: boolean
  /** Set once the text is known to be movable. */
  isReady: boolean
  /** The text as it was selected, before it moved. */
  selection?: TextSelection
}

/** A text as the preview shows it at the open revision. */
export type SelectedText = Pick<
  TextSelection,
  'draftId' | 'writeTarget' | 'target' | 'region' | 'context' | 'initial' | 'isOnlyText'
> & { writeCapabilities?: VideoWriteCapabilities }

/** Elements of the page that operations measure or reach into. */
const createElements = () => ({
  root: createRef<HTMLElement>(),
  stage: createRef<HTMLDivElement>(),
  canvas: createRef<HTMLDivElement>(),
  frame: createRef<HTMLIFrameElement>(),
  indexFrame: createRef<HTMLIFrameElement>(),
  annotationCursor: createRef<HTMLSpanElement>(),
  selectionBox: createRef<HTMLDivElement>(),
  marker: createRef<HTMLSpanElement>(),
})

export type Session = ReturnType<typeof createSession>

export function createSession(options: SessionOptions) {
  const store = createStore(initialState())
  const cells: Cells = {}
  const elements = createElements()

  /** Asks something of the preview. The answers arrive in `preview.ts`. */
  function post(message: VideoPreviewRequest) {
    const { type } = message
    if (type === 'pause') cells.pauseRequest = crypto.randomUUID()
    if (type === 'play' || type === 'seek') cells.pauseRequest = undefined
    if (type === 'seek') {
      cells.requestedFrame = message.frame
      store.set({ previewFrameReady: false })
    }
    const target = elements.frame.current?.contentWindow
    if (!store.now.url || !target) return
    const requestId = type === 'pause' ? { requestId: cells.pauseRequest } : {}
    target.postMessage({ channel: VIDEO_PREVIEW_CHANNEL, ...message, ...requestId }, '*') // its origin is opaque
  }

  /** Shows the frame, and stops there. */
  function showFrame(frame: number) {
    store.set({ frame })
    post({ type: 'pause' })
    post({ type: 'seek', frame })
    store.set({ playing: false })
  }

  /** To be called only with what this kind of selection can have. */
  function changeSelection(changes: Partial<Selection>) {
    const { selection } = store.now
    if (selection) store.set({ selection: { ...selection, ...changes } as Selection })
  }

  /** Nothing is selected, pointed at, drawn or dragged any more. */
  function drop(sought?: Sought) {
    cells.directDrag = undefined
    cells.gesture = undefined
    store.set({
      selection: undefined,
      sought,
      hover: undefined,
      draftRegion: undefined,
      draggingText: false,
    })
  }

  return Object.assign(store, options, {
    cells,
    elements,
    post,
    showFrame,
    changeSelection,

    /** Drops the selection and everything that was open for it. */
    clearSelection(project = store.now.state?.project) {
      if (project) post({ type: 'parameters', project })
      post({ type: 'clear-selection' })
      store.batch(() => {
        drop()
        store.set({ textSettings: false })
      })
    },

    /**
     * For when the picture has no such object any more, as in a new version of the film. If the user has just asked to go on
     * with a change, its text is still looked for there.
     */
    leaveSelection() {
      const { sought } = store.now
      drop(sought?.task && sought.question && sought)
    },

    /** Opens a note of the list at its place. Another note may have been open, whose field then takes the focus again. */
    selectNote(selection: Selection) {
      const selectionVersion = store.now.selectionVersion + 1
      store.set({ selection, sought: undefined, selectionVersion })
    },

    showTextSettings(isExpanded: boolean) {
      if (isExpanded) changeSelection({ inlineText: undefined })
      store.set({ textSettings: isExpanded, ...(!isExpanded && { contentsOpen: false }) })
    },
  })
}
